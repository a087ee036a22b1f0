import { chmodSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { elevatedPowershellArgs, elevatedScriptBody, runElevatedBatch } from './elevated/elevatedBatch.ts'
import {
  buildElevationCommand,
  buildRegistryScript,
  runElevatedRegistryChanges,
  type RegistryValueChange,
} from './elevated/elevatedRegistry.ts'
import {
  getMissingPackages,
  hasAptGet,
  parseAptMissingPackages,
  resolvePackageList,
  runPkexecInstall,
  waitForTerminalInstall,
} from './linuxPackages.ts'
import { ProcessError, type ProcessResult } from './processes/osProcessHelper.ts'

const result: ProcessResult = { stdout: '', stderr: '', exitCode: 0, command: '', args: [], duration: 0, timestamp: '' }
const endsWith = (exitCode: number) => async () => {
  throw new ProcessError({ ...result, exitCode })
}
const log = { info: () => {}, warn: () => {} }

test('many elevated commands need one prompt, and their file is gone afterwards', async () => {
  expect([elevatedScriptBody(['a', ' ', 'b']), elevatedScriptBody(['', ' '])]).toEqual([
    '@echo off\r\nchcp 65001 >nul\r\na\r\nb',
    undefined,
  ])
  expect(elevatedPowershellArgs("C:\\O'N\\a.cmd", 'C:\\x').at(-1)).toContain(
    "-FilePath 'C:\\O''N\\a.cmd' -WorkingDirectory 'C:\\x' -Verb RunAs",
  )

  let file = ''
  const run = vi.fn(async (_: string, args: string[]) => {
    file = /-FilePath '([^']+)'/.exec(args.at(-1)!)![1]!
    expect([readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual([
      '@echo off\r\nchcp 65001 >nul\r\nsc.exe stop x',
      0o600,
    ])
    return result
  })
  await runElevatedBatch(['sc.exe stop x'], '/', { name: 'x', log, run })
  expect(() => statSync(file)).toThrow('ENOENT')
  await runElevatedBatch([' '], '/', { name: 'x', log, run })
  expect(run).toHaveBeenCalledOnce()
  await expect(runElevatedBatch(['a'], '/', { name: 'x', log, run: endsWith(1) })).rejects.toThrow(
    /^Failed to run elevated batch:/,
  )
})

describe('machine registry', () => {
  const key = 'HKLM\\SOFTWARE\\Zembrix'
  const changes: RegistryValueChange[] = [
    { action: 'set', name: 'passcode', type: 'REG_SZ', data: 'pbkdf2$1$a=$b=' },
    { action: 'delete', name: 'reset' },
    { action: 'set', name: 'enabled', type: 'REG_DWORD', data: 1 },
  ]

  test('writes in order and stops at the first failure', () => {
    expect(buildRegistryScript(key, changes)).toBe(
      [
        `& reg.exe add '${key}' /v 'passcode' /t REG_SZ /d 'pbkdf2$1$a=$b=' /f /reg:64 | Out-Null; if ($LASTEXITCODE -ne 0) { exit 1 }`,
        `& reg.exe query '${key}' /v 'reset' /reg:64 *> $null; if ($LASTEXITCODE -eq 0) { & reg.exe delete '${key}' /v 'reset' /f /reg:64 | Out-Null; if ($LASTEXITCODE -ne 0) { exit 1 } }`,
        `& reg.exe add '${key}' /v 'enabled' /t REG_DWORD /d 1 /f /reg:64 | Out-Null; if ($LASTEXITCODE -ne 0) { exit 1 }`,
        'exit 0',
      ].join('\n'),
    )
  })

  test('an empty text is written as one', () => {
    const empty: RegistryValueChange = { action: 'set', name: 'a', type: 'REG_SZ', data: '' }
    expect(buildRegistryScript(key, [empty])).toContain(`/t REG_SZ /d '""' /f`)
  })

  test('puts the previous values back when asked to', () => {
    expect(buildRegistryScript(key, changes.slice(2), [{ action: 'delete', name: 'enabled' }])).toBe(
      [
        'function Restore-Previous {',
        `  & reg.exe delete '${key}' /v 'enabled' /f /reg:64 *> $null`,
        '}',
        `& reg.exe add '${key}' /v 'enabled' /t REG_DWORD /d 1 /f /reg:64 | Out-Null; if ($LASTEXITCODE -ne 0) { Restore-Previous; exit 1 }`,
        'exit 0',
      ].join('\n'),
    )
  })

  test.each<[string, string, RegistryValueChange]>([
    ['a quote in a text', key, { action: 'set', name: 'a', type: 'REG_SZ', data: "'; evil" }],
    ['a blank in a text', key, { action: 'set', name: 'a', type: 'REG_SZ', data: 'a b' }],
    ['a quote in a name', key, { action: 'delete', name: "a'" }],
    ['a line break after a name', key, { action: 'delete', name: 'a\n' }],
    ['another hive', 'HKCU\\x', { action: 'delete', name: 'a' }],
    ['a negative number', key, { action: 'set', name: 'a', type: 'REG_DWORD', data: -1 }],
    ['a fraction', key, { action: 'set', name: 'a', type: 'REG_DWORD', data: 0.5 }],
  ])('refuses %s before any prompt', async (_, where, change) => {
    const run = vi.fn()
    expect(await runElevatedRegistryChanges(where, [change], [], run)).toMatchObject({
      ok: false,
      cancelled: false,
      error: expect.stringContaining('Refusing') as string,
    })
    expect(run).not.toHaveBeenCalled()
  })

  test('tells a declined prompt from a failed write', async () => {
    const outcome = (run: () => Promise<ProcessResult>) => runElevatedRegistryChanges(key, changes, [], run)
    expect([await outcome(async () => result), await outcome(endsWith(1223)), await outcome(endsWith(1))]).toEqual([
      { ok: true },
      { ok: false, cancelled: true, error: 'Administrator approval was cancelled' },
      { ok: false, cancelled: false, error: 'Elevated registry write failed (exit code 1)' },
    ])
    const command = buildElevationCommand('exit 0')
    expect(Buffer.from(/'-EncodedCommand','(.+?)'/.exec(command)![1]!, 'base64').toString('utf16le')).toBe('exit 0')
    expect(command).toMatch(/catch \{ exit 1223 \}; exit \$p\.ExitCode$/)
  })
})

describe('Linux packages', () => {
  let tools: string
  /** Only these programs are found, so that no test ever installs anything. */
  const provide = (name: string, script: string) => {
    writeFileSync(join(tools, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(tools, name), 0o755)
  }
  beforeEach(() => {
    tools = temporaryFolder()
    vi.stubEnv('PATH', tools)
    provide('sh', 'exec /bin/sh "$@"')
  })
  afterEach(() => void vi.unstubAllEnvs())

  test('finds what is missing, under the name that this release uses', async () => {
    provide('dpkg-query', 'case "$3" in a) printf installed;; old) printf config-files;; *) exit 1;; esac')
    provide('apt-cache', 'case "$2" in libgl2|libgl3|a) ;; *) exit 100;; esac')
    expect(await getMissingPackages(['new', 'a', 'old'])).toEqual(['new', 'old'])
    expect(await resolvePackageList([['libgl1', 'libgl2', 'libgl3'], ['unknown']], ['always'])).toEqual([
      'always',
      'libgl2',
    ])
    expect(await hasAptGet()).toBe(false)
  })

  test('installs behind the password prompt, and tells what apt said', async () => {
    expect(await runPkexecInstall(['a'])).toMatchObject({
      success: false,
      output: expect.stringContaining('ENOENT') as string,
    })
    provide('pkexec', 'echo "$3"; echo "E: Unable to locate package b" >&2; exit 100')
    expect(await runPkexecInstall(['a', 'b'], 'apt-get update')).toEqual({
      success: false,
      output:
        'export DEBIAN_FRONTEND=noninteractive\napt-get update\napt-get install -y a b\n\nE: Unable to locate package b',
    })
  })

  test('a terminal counts once it has closed', async () => {
    expect(await waitForTerminalInstall(['a'])).toBe(false)
    provide('x-terminal-emulator', 'exit 3')
    expect(await waitForTerminalInstall(['a'])).toBe(true)
  })

  test('reads the packages that apt does not have', () => {
    expect(
      parseAptMissingPackages(
        "E: Unable to locate package b\r\nPackage c is not available\nE: Package 'x' has no installation candidate\nPackage b has no installation candidate\n",
      ),
    ).toEqual(['b'])
  })
})
