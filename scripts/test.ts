/**
 * Everything that must hold before a change lands: types, lint, unit tests, then the end-to-end tests in the real
 * browser, then every benchmark once. The last line counts them; types, lint and the benchmarks count as one test each.
 * Nothing of a run remains, also when it is broken off: its temporary files lie in one folder, and its programs are
 * ended before that goes.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { buildIfChanged } from './buildIfChanged.ts'
import { installRequirements, numpy, xServer } from './requirements.ts'

interface Outcome {
  passed: number
  failed: number
}

const root = join(import.meta.dirname, '..')
const temporary = mkdtempSync(join(tmpdir(), 'zembrix-test-'))
const tool = (name: string, file: string) => join(root, 'node_modules', name, file)
const running = new Set<ChildProcess>()
let isBrokenOff = false

process.on('exit', () => rmSync(temporary, { recursive: true, force: true, maxRetries: 5 }))
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void breakOff())

await installRequirements([xServer, numpy])
await buildIfChanged()

const outcomes: Outcome[] = await Promise.all([
  check('Types of the main process', tool('typescript', 'bin/tsc'), '-p', 'tsconfig.json'),
  check('Types of the window', tool('vue-tsc', 'bin/vue-tsc.js'), '-p', 'tsconfig.window.json'),
  check('Types of the end-to-end tests', tool('typescript', 'bin/tsc'), '-p', 'tsconfig.e2e.json'),
  check('Lint', join('scripts', 'lint.ts')),
])
outcomes.push(await tests('unit', '--project', 'main', '--project', 'window'))
outcomes.push(await tests('end-to-end', '--project', 'e2e'))
outcomes.push(await check('Benchmarks, in their short form', join('scripts', 'bench.ts'), '--short'))

const passed = outcomes.reduce((sum, outcome) => sum + outcome.passed, 0)
const failed = outcomes.reduce((sum, outcome) => sum + outcome.failed, 0)
console.log(`${passed} passed, ${failed} failed`)
process.exitCode = failed > 0 ? 1 : 0

async function check(name: string, ...command: string[]): Promise<Outcome> {
  const { code, output } = await run(command, false)
  if (output) console.log(output)
  console.log(`${code === 0 ? '✓' : '✗'} ${name}`)
  return code === 0 ? { passed: 1, failed: 0 } : { passed: 0, failed: 1 }
}

async function tests(name: string, ...projects: string[]): Promise<Outcome> {
  const report = join(temporary, `${name}.json`)
  const { code } = await run(
    [
      tool('vitest', 'vitest.mjs'),
      'run',
      ...projects,
      '--reporter=default',
      '--reporter=json',
      `--outputFile.json=${report}`,
    ],
    true,
  )
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'))
    return { passed: numPassedTests, failed: code === 0 ? numFailedTests : Math.max(numFailedTests, 1) }
  } catch {
    return { passed: 0, failed: 1 }
  }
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

/** False when nothing of the group runs any more. */
function signalGroup(child: ChildProcess, signal: NodeJS.Signals | 0): boolean {
  if (process.platform === 'win32') return child.exitCode === null && child.kill(signal)
  try {
    return process.kill(-child.pid!, signal)
  } catch {
    return false
  }
}
