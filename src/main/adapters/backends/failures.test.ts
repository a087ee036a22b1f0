import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { lastWords } from '../../../common/lib/setup/lastWords.ts'
import type { ErrorDetails } from '../../../common/types/services.ts'
import { spawnProcessAsync } from '../install/processes/osProcessHelper.ts'
import {
  adviceFromError,
  APPLICATION_CONTROL_USER_MESSAGE,
  createApplicationControlWatch,
  isApplicationControlBlock,
  withApplicationControlHint,
} from './applicationControl.ts'
import { createEnhancedErrorDetails, withNextStep } from './errorDetails.ts'
import { installHijacks, patchFile } from './hijacks.ts'
import { StartupOutput } from './startupOutput.ts'

test.each<[string, string | undefined, Pick<ErrorDetails, 'command' | 'exitCode'>]>([
  [
    'Failed to download it: 404 Not Found',
    'download operation',
    { command: 'Download from download operation', exitCode: 404 },
  ],
  ['fetch failed', undefined, { command: 'Network request' }],
  ['powershell ended with exit code 5', undefined, { command: 'PowerShell command', exitCode: 5 }],
  ['ENOENT: no such file', 'x', { command: 'File operation: x', exitCode: 2 }],
  ['EACCES after EPERM', undefined, { command: 'File system operation', exitCode: 13 }],
  ['Checksum mismatch: /x/portable-git.7z.exe', 'x', { command: 'Git operation: x' }],
  ['something else', undefined, { command: 'Unknown operation' }],
])('classifies "%s"', (message, context, expected) => {
  const { command, exitCode, stderr, stdout } = createEnhancedErrorDetails(new Error(message), context)
  expect({ command, ...(exitCode !== undefined && { exitCode }), stderr }).toEqual({ ...expected, stderr: message })
  expect(stdout!.split('\n').length).toBeLessThanOrEqual(6)
})

test('a failed command is told with its output, anything else by its text', async () => {
  const blocked = 'echo "blocked: os error 4551" >&2; exit 1'
  const error = await spawnProcessAsync('sh', ['-c', blocked]).catch((failure: unknown) => failure)
  expect(createEnhancedErrorDetails(error)).toMatchObject({
    command: `sh -c ${blocked}`,
    exitCode: 1,
    stderr: 'blocked: os error 4551\n',
    hint: APPLICATION_CONTROL_USER_MESSAGE,
  })
  expect(createEnhancedErrorDetails('no way')).toMatchObject({ command: 'Unknown operation', stderr: 'no way' })
})

test('a library that Windows misses comes with the package that brings it', () => {
  const words = 'OSError: [WinError 126] Das angegebene Modul wurde nicht gefunden. Error loading "c10.dll"'
  expect(createEnhancedErrorDetails(new Error(words)).hint).toContain(
    'Install the Microsoft Visual C++ Redistributable',
  )
})

test.each([
  [{ text: 'An Application Control policy has blocked this file. (os error 4551)' }, true],
  [{ text: 'CreateProcess failed: ERROR_VIRUS_INFECTED' }, true],
  [{ text: 'spawn UNKNOWN', code: 'UNKNOWN', syscall: 'spawn', platform: 'win32' as const }, true],
  [{ text: 'spawn UNKNOWN', code: 'UNKNOWN', syscall: 'spawn', platform: 'linux' as const }, false],
  [{ text: 'listening on port 4551' }, false],
  [{}, false],
])('recognises what Windows blocked: %o', (evidence, blocked) => {
  expect(isApplicationControlBlock(evidence)).toBe(blocked)
})

test.each([
  ['runs', 'It was refused.'],
  ['has ended', 'RuntimeError: Found no driver'],
])('a start that failed says why, also by a program that %s', async (state, reason) => {
  const log = { info: () => {}, warn: () => {}, error: () => {} }
  const output = new StartupOutput('server', log)
  const rest = state === 'runs' ? 'setInterval(() => {}, 60_000)' : ''
  const child = spawn(process.execPath, [
    '-e',
    `console.error('RuntimeError: Found no driver\\nStarting server');${rest}`,
  ])
  output.follow(child)
  await (state === 'runs' ? once(child.stderr, 'data') : once(child, 'close'))
  output.noteError(new Error('It was refused.'))
  child.kill()
  expect(lastWords(output.failureDetails('It was refused.'))).toBe(reason)
})

test.each([
  ['Failed to download uv.tar.gz from http://host: fetch failed', 'install/no-connection'],
  ['error: Failed to fetch: `https://host/simple/`\n  Caused by: dns error', 'install/no-connection'],
  ["ENOSPC: no space left on device, write '/a'", 'install/disk-full'],
  ['failed to copy file: No space left on device (os error 28)', 'install/disk-full'],
  ['Failed to download uv.tar.gz from http://host: Not Found', undefined],
  ["ModuleNotFoundError: No module named 'torch'", undefined],
])('a failed installation says what the user can do: %s', (stderr, code) => {
  expect(withNextStep({ stderr }).codedHint?.code).toBe(code)
})

test('a hint is given once and kept', () => {
  expect(adviceFromError(new Error('fails'), 'os error 4551')).toEqual({
    hint: APPLICATION_CONTROL_USER_MESSAGE,
    codedHint: { code: 'program/blocked' },
  })
  expect(withApplicationControlHint({ stderr: 'os error 4551' }).hint).toBe(APPLICATION_CONTROL_USER_MESSAGE)
  expect(withApplicationControlHint({ stderr: 'os error 4551', hint: 'mine' }).hint).toBe('mine')
  const watch = createApplicationControlWatch()
  watch.noteText('fine')
  expect(watch.advice()).toEqual({})
  watch.noteText('os error 4551')
  watch.noteText('fine')
  expect(watch.advice().hint).toBe(APPLICATION_CONTROL_USER_MESSAGE)
})

test('lines are put behind the marker, indented like it', async () => {
  const file = join(temporaryFolder(), 'a.py')
  await writeFile(file, 'def f():\r\n    marker = 1\r\n    marker = 2')
  await patchFile(file, 'marker', ['one()', 'two()'])
  expect(await readFile(file, 'utf8')).toBe('def f():\n    marker = 1\n    one()\n    two()\n    marker = 2')
  await expect(patchFile(file, 'nowhere', ['x'])).rejects.toThrow(`Failed to find line to patch in ${file}`)
})

test('a shim whose checkout failed is cloned again, never used', async () => {
  const root = temporaryFolder()
  const source = { repository: 'https://host/shim', commit: 'abc' }
  const log = { info: () => {}, warn: () => {}, error: () => {} }
  let checkout = async (): Promise<string> => {
    throw new Error('no such commit')
  }
  const run = vi.fn(async ([command, , target]: string[]) => {
    if (command !== 'clone') return checkout()
    await mkdir(target!, { recursive: true })
    await writeFile(join(target!, '__init__.py'), '')
    await writeFile(join(target!, 'hijacks.py'), 'device_supports_fp64 = torch.xpu.has_fp64_dtype()')
    return ''
  })
  await expect(installHijacks(root, { run }, log, source)).rejects.toThrow('no such commit')
  checkout = async () => ''
  await installHijacks(root, { run }, log, source)
  expect(await readFile(join(root, 'hijacks', 'torquex_to_cuda', 'hijacks.py'), 'utf8')).toContain(
    'allow_fp16_bf16_reduction_math_sdp(True)',
  )
  await installHijacks(root, { run }, log, source)
  expect(run).toHaveBeenCalledTimes(4)
})
