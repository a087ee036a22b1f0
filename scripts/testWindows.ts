/**
 * The unit tests of the main process, the shell and the services on Windows, as far as wine is one. Where it can't be had,
 * the run fails.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, rmSync } from 'node:fs'
import { availableParallelism, homedir } from 'node:os'
import { join } from 'node:path'
import { excluded } from '../tests/windows/excluded.ts'
import { passSignals } from './passSignals.mjs'

const drive = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'zembrix-windows', 'wine', 'drive_c')
const report = join(drive, 'results.json')
const windows = join(import.meta.dirname, '..', 'tests', 'windows', 'run')

/** On two processors all of them take a quarter of an hour: there only those run that have most to do with the system. */
const places =
  availableParallelism() < 4
    ? ['src/shell', 'src/main/adapters', 'src/main/kernel', 'src/main/models', 'src/main/persist']
    : ['src/main', 'src/shell', 'tests/services']
const REPORTERS = ['--reporter=default', '--reporter=json', '--outputFile.json=C:/results.json']
/** Starting a program takes long there. */
const PATIENCE = '--testTimeout=90000'

let passed = 0
let failed = 0
if ((await run('prepare')) === 0) {
  rmSync(report, { force: true })
  const code = await run('test', ...places, ...withoutExcluded(), ...REPORTERS)
  const { numPassedTests, numFailedTests } = readReport()
  passed = numPassedTests
  failed = code === 0 ? numFailedTests : Math.max(numFailedTests, 1)
} else {
  console.log("✗ Windows can't be had")
  failed = 1
}
console.log(`${passed} passed, ${failed} failed`)
process.exitCode = failed > 0 ? 1 : 0

function withoutExcluded(): string[] {
  const lists = Object.values(excluded)
  const names = lists.flatMap(({ tests = [] }) => tests).map((name) => name.replace(/\W/g, '.'))
  const files = lists.flatMap(({ files: paths = [] }) => paths).map((path) => `--exclude=${path}`)
  return [...files, `--testNamePattern=^(?!.*(${names.join('|')}))`, PATIENCE]
}

async function run(...args: string[]): Promise<number> {
  const child = spawn(windows, args, { stdio: 'inherit' })
  passSignals(child)
  const [code] = await once(child, 'exit')
  return code ?? 1
}

function readReport(): { numPassedTests: number; numFailedTests: number } {
  try {
    return JSON.parse(readFileSync(report, 'utf8'))
  } catch {
    return { numPassedTests: 0, numFailedTests: 1 }
  }
}
