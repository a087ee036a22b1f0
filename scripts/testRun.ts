/**
 * What the two runs of tests share. The last line of each counts its tests. Nothing of a run remains, also when it is
 * broken off: its temporary files lie in one folder, and its programs are ended before that goes.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { readTestReport, tellResults, type TestResults } from './testReport.ts'

const root = join(import.meta.dirname, '..')

export function startTestRun() {
  const temporary = mkdtempSync(join(tmpdir(), 'zembrix-test-'))
  const running = new Set<ChildProcess>()
  let isBrokenOff = false
  const results: TestResults = { passed: 0, failures: [], unsteady: [] }

  process.on('exit', () => rmSync(temporary, { recursive: true, force: true, maxRetries: 5 }))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void breakOff())

  /** Runs a script that fails when something is wrong. */
  async function check(name: string, ...command: string[]): Promise<void> {
    const { code, output } = await run(command, false)
    if (output) console.log(output)
    note(name, code === 0, output)
  }

  function note(name: string, isWell: boolean, output = ''): void {
    console.log(`${isWell ? '✓' : '✗'} ${name}`)
    if (isWell) results.passed += 1
    else results.failures.push([name, ...output.split('\n').slice(-20)].join('\n    '))
  }

  /** Runs the tests of these projects in vitest.config.ts. */
  async function tests(...projects: string[]): Promise<void> {
    const report = join(temporary, `${projects.join('-')}.json`)
    const { code } = await run(
      [
        join('node_modules', 'vitest', 'vitest.mjs'),
        'run',
        ...projects.flatMap((name) => ['--project', name]),
        '--retry=1',
        '--reporter=default',
        '--reporter=scripts/testReport.ts',
        `--outputFile=${report}`,
      ],
      true,
    )
    const { passed, failures, unsteady } = readTestReport(report, code)
    results.passed += passed
    results.failures.push(...failures)
    results.unsteady.push(...unsteady)
  }

  function run(command: string[], show: boolean): Promise<{ code: number; output: string }> {
    return new Promise((resolve) => {
      const child = spawn(process.execPath, command, {
        cwd: root,
        env: { ...process.env, TMPDIR: temporary, TEMP: temporary, TMP: temporary },
        // Together with all that it starts, it can then be ended as one group.
        detached: process.platform !== 'win32',
        stdio: ['ignore', show ? 'inherit' : 'pipe', show ? 'inherit' : 'pipe'],
      })
      running.add(child)
      let output = ''
      child.stdout?.on('data', (data) => {
        output += data
      })
      child.stderr?.on('data', (data) => {
        output += data
      })
      child.on('close', (code) => {
        if (isBrokenOff) return
        running.delete(child)
        resolve({ code: code ?? 1, output: output.trim() })
      })
    })
  }

  async function breakOff() {
    if (isBrokenOff) return
    isBrokenOff = true
    const groups = [...running]
    const patience = performance.now() + 10_000
    groups.forEach((child) => signalGroup(child, 'SIGTERM'))
    while (groups.some((child) => signalGroup(child, 0)) && performance.now() < patience) await delay(50)
    groups.forEach((child) => signalGroup(child, 'SIGKILL'))
    process.exit(1)
  }

  return { check, note, tests, finish: () => tellResults(results) }
}

/** False when nothing of the group runs any more. */
function signalGroup(child: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  if (process.platform === 'win32') return child.exitCode === null && child.kill(signal)
  try {
    return process.kill(-child.pid!, signal)
  } catch {
    return false
  }
}
