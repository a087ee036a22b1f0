/**
 * The unit tests of the main process, the shell, the services and the set-up on Windows, as far as wine is one. Where it
 * can't be had, the run fails.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { availableParallelism, homedir } from 'node:os'
import { join } from 'node:path'
import { excluded } from '../tests/windows/excluded.ts'
import { passSignals } from './passSignals.mjs'
import { readTestReport, tellResults } from './testReport.ts'

const drive = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'zembrix-windows', 'wine', 'drive_c')
const report = join(drive, 'results.json')
const windows = join(import.meta.dirname, '..', 'tests', 'windows', 'run')

const SET_UP = 'scripts/installPackages.test.ts'
/** On two processors all of them take a quarter of an hour: there only those run that have most to do with the system. */
const places =
  availableParallelism() < 4
    ? ['src/shell', 'src/main/adapters', 'src/main/kernel', 'src/main/models', 'src/main/persist', SET_UP]
    : ['src/main', 'src/shell', 'tests/services', SET_UP]
const REPORTERS = ['--reporter=default', '--reporter=scripts/testReport.ts', '--outputFile=C:/results.json']
/** Starting a program takes long there, and of some hundred one isn't started at all: "spawn UNKNOWN". */
const PATIENCE = ['--testTimeout=90000', '--retry=1']

if ((await run('prepare')) === 0) {
  rmSync(report, { force: true })
  const code = await run('test', ...places, ...withoutExcluded(), ...REPORTERS)
  tellResults(readTestReport(report, code))
} else {
  tellResults({ passed: 0, failures: ["Windows can't be had"], unsteady: [] })
}

function withoutExcluded(): string[] {
  const lists = Object.values(excluded)
  const names = lists.flatMap(({ tests = [] }) => tests).map((name) => name.replace(/\W/g, '.'))
  const files = lists.flatMap(({ files: paths = [] }) => paths).map((path) => `--exclude=${path}`)
  return [...files, `--testNamePattern=^(?!.*(${names.join('|')}))`, ...PATIENCE]
}

async function run(...args: string[]): Promise<number> {
  const child = spawn(windows, args, { stdio: 'inherit' })
  passSignals(child)
  const [code] = await once(child, 'exit')
  return code ?? 1
}
