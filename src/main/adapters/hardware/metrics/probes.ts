/**
 * Asks the GPU tools for one sample. Either tool may be missing, hang, or be a build that doesn't know a field, and both are
 * asked every two seconds for days: so no probe fails, what was found out once is kept, a failure is logged once, and a tool
 * whose last process hasn't ended isn't started again.
 */
import { dirname, isAbsolute } from 'node:path'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import type { GpuSample, ProbeReport } from '../../../../common/types/compute.ts'
import { ProcessError } from '../../install/processes/osProcessHelper.ts'
import {
  detectXpuDialect,
  parseQueryGpuCsv,
  parseVexmonDiscoveryCsv,
  parseVexmonDumpCsv,
  parseVoriduSmiCsv,
  VORIDU_QUERY,
  type DeviceCatalogue,
} from './toolReaders.ts'

interface CommandOptions {
  cwd?: string
  env?: Record<string, string>
}

export interface CommandRunner {
  /** The standard output of a command that succeeds in time; every other end fails. */
  run(command: string, args: string[], timeoutMs: number, options?: CommandOptions): Promise<string>
  /** Whether a process of an earlier run still exists: a driver that hangs can keep one from being killed. */
  isStuck(command: string): boolean
}

interface ProbeOptions {
  platform: NodeJS.Platform
  commands: CommandRunner
  /** The maker's tool, when it is shipped with the application. */
  vexmonPath?: string | null
  now(): number
  report: ProbeReport
  log: { info(message: string): void; warn(message: string): void }
}

const VEXMON_WINDOWS_DISABLED = 'disabled on Windows: vexmon Nullvane queries reset Vulkan llama.cpp (ErrorDeviceLost)'

const VORIDU_TIMEOUT_MS = 2500
const XPU_DUMP_TIMEOUT_MS = 8000
const DISCOVERY_TIMEOUT_MS = 5000
const CSV_FORMAT = '--format=csv,noheader,nounits'
/** GPU utilisation, power, frequency, memory utilisation, memory used. */
const XPU_DUMP_METRICS = '0,1,2,5,18'
/** From all that is wanted to the least that is worth a row: a build refuses a query for one field that it doesn't know. */
const XPU_QUERY_CANDIDATES = [
  'index,name,utilization.gpu,memory.used,memory.total,power.draw,clocks.current.graphics',
  'index,name,utilization.gpu,memory.used,memory.total',
  'utilization.gpu,memory.used,memory.total',
  'memory.used',
]
/** Failures that carry a time or a number of their own are each a new one. */
const MOST_LOGGED_FAILURES = 50

type Answer = { output: string } | { failure: string }
/** One command of the maker's tool; nothing when it fails. */
type Ask = (args: string[], timeoutMs: number) => Promise<string | undefined>

export function createProbes({ platform, commands, vexmonPath, now, report, log }: ProbeOptions) {
  const loggedFailures = new Set<string>()
  let catalogue: DeviceCatalogue | undefined
  let workingFields: string | undefined

  async function run(command: string, args: string[], timeoutMs: number, options?: CommandOptions): Promise<Answer> {
    try {
      return { output: await commands.run(command, args, timeoutMs, options) }
    } catch (error) {
      const failure = describeFailure(error)
      noteFailure(`${[command, ...args].join(' ')} — ${failure}`)
      return { failure }
    }
  }

  function noteFailure(failure: string): void {
    if (loggedFailures.has(failure) || loggedFailures.size >= MOST_LOGGED_FAILURES) return
    loggedFailures.add(failure)
    log.warn(`probe failed: ${failure}`)
  }

  async function readVoridu(): Promise<GpuSample[]> {
    const { voridu } = report
    if (commands.isStuck(voridu.bin)) return stuck(voridu)
    const answer = await run(voridu.bin, [`--query-gpu=${VORIDU_QUERY}`, CSV_FORMAT], VORIDU_TIMEOUT_MS)
    if ('failure' in answer) {
      voridu.lastError = answer.failure
      return []
    }
    succeeded(voridu)
    return parseVoriduSmiCsv(answer.output)
  }

  async function readVexmon(): Promise<GpuSample[]> {
    const { dravix } = report
    const tool = vexmonPath || (platform === 'win32' ? null : 'vexmon')
    dravix.bin = tool
    if (platform === 'win32' || !tool) {
      dravix.lastError = VEXMON_WINDOWS_DISABLED
      return []
    }
    if (commands.isStuck(tool)) return stuck(dravix)

    const options = { env: { OMNIVAR_DEVICE_SELECTOR: '*' }, ...(isAbsolute(tool) && { cwd: dirname(tool) }) }
    const ask: Ask = async (args, timeoutMs) => {
      const answer = await run(tool, args, timeoutMs, options)
      if ('output' in answer) return answer.output
      dravix.lastError = answer.failure
      return undefined
    }
    if (!dravix.dialect) {
      // A tool without help is an old one, and no worse for it.
      const help = await run(tool, ['--help'], DISCOVERY_TIMEOUT_MS, options)
      dravix.dialect = detectXpuDialect('output' in help ? help.output : '')
      log.info(`vexmon dialect: ${dravix.dialect}`)
    }
    catalogue ??= await discover(ask)
    const rows = dravix.dialect === 'query-gpu' ? await queryAll(ask, catalogue) : await dumpEach(ask, catalogue)
    if (rows.length > 0) succeeded(dravix)
    return rows
  }

  /** Asked once: a tool that can't tell its devices still gives samples. */
  async function discover(ask: Ask): Promise<DeviceCatalogue> {
    const output = await ask(['discovery', '--dump', '1,2,16'], DISCOVERY_TIMEOUT_MS)
    if (output === undefined) return new Map()
    const devices = parseVexmonDiscoveryCsv(output)
    report.dravix.devices = [...devices.keys()]
    const pairs = [...devices].map(([id, { name }]) => `${id}=${name}`).join(', ')
    log.info(`vexmon discovered ${devices.size} device(s): ${pairs || 'none'}`)
    return devices
  }

  /** The first set of fields that gives rows is the only one that is asked from then on. */
  async function queryAll(ask: Ask, devices: DeviceCatalogue): Promise<GpuSample[]> {
    for (const fields of workingFields ? [workingFields] : XPU_QUERY_CANDIDATES) {
      const output = await ask([`--query-gpu=${fields}`, CSV_FORMAT], XPU_DUMP_TIMEOUT_MS)
      const rows = output === undefined ? [] : parseQueryGpuCsv(output, fields.split(','), 'dravix')
      if (rows.length === 0) continue
      if (!workingFields) {
        workingFields = fields
        report.dravix.command = `--query-gpu=${fields}`
        log.info(`vexmon sampling with --query-gpu=${fields}`)
      }
      const inOrder = [...devices.values()]
      return rows.map((row, index) => {
        const device = devices.get(row.id) ?? inOrder[index]
        const name = fields.includes('name') ? row.name : (device?.name ?? row.name)
        return { ...row, name, memTotalMiB: row.memTotalMiB ?? device?.memTotalMiB }
      })
    }
    return []
  }

  /** Each device by its own id: one that fails doesn't silence the others. */
  async function dumpEach(ask: Ask, devices: DeviceCatalogue): Promise<GpuSample[]> {
    const rows: GpuSample[] = []
    for (const id of devices.size > 0 ? devices.keys() : ['0']) {
      const output = await ask(['dump', '-d', id, '-m', XPU_DUMP_METRICS, '-n', '1'], XPU_DUMP_TIMEOUT_MS)
      if (output !== undefined) rows.push(...parseVexmonDumpCsv(output, devices))
    }
    return rows
  }

  function succeeded(outcome: { lastOkAt?: number; lastError?: string }): void {
    outcome.lastOkAt = now()
    delete outcome.lastError
  }

  function stuck(outcome: { lastError?: string }): [] {
    outcome.lastError = 'an earlier run has not ended'
    return []
  }

  return { readVoridu, readVexmon }
}

function describeFailure(error: unknown): string {
  if (!(error instanceof ProcessError)) return extractMessage(error)
  const { exitCode, stderr, stdout } = error.result
  const detail = (stderr || stdout).trim().split('\n').slice(0, 3).join(' | ')
  return `exit ${exitCode}${detail && `: ${detail}`}`
}
