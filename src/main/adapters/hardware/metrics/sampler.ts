/**
 * Samples the machine's memory and GPUs for as long as the application runs. The latest four minutes are kept: chat answers
 * and traces ask what happened since they began. One collection runs at a time; a slow tool makes samples rarer, never more.
 * While nothing works and nobody looks, once a minute is enough: each look at a GPU keeps it from sleeping.
 */
import { freemem, totalmem } from 'node:os'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { integrateGpuEnergyWh, summarizeWindow } from '../../../../common/lib/compute/summaries.ts'
import { bytesToMiB } from '../../../../common/lib/vram/units.ts'
import type {
  ComputeSnapshot,
  ComputeSource,
  ComputeWindowStats,
  GpuSample,
  ProbeReport,
} from '../../../../common/types/compute.ts'
import { appLoggerInstance } from '../../../observability/appLogger.ts'
import { omitSmiUtilization, overlaySmiOntoWddm } from './gpuCounters.ts'
import { createProbes, type CommandRunner } from './probes.ts'
import { createSystemCommands } from './systemCommands.ts'
import { createWindowsCounters } from './windowsCounters.ts'
import { loadWindowsGpuApi } from './windowsGpuApi.ts'

export interface ComputeMetricsOptions {
  intervalMs?: number
  vexmonPath?: string | null
  /** The rest is replaced in tests. */
  platform?: NodeJS.Platform
  commands?: CommandRunner
  now?(): number
  collectWddm?(): GpuSample[] | Promise<GpuSample[]>
  log?: typeof applicationLog
}

/** Whether a turn or a run is under way, whose figures will be asked for. */
export type IsWorking = () => boolean

const MAX_SAMPLES = 120
const DEFAULT_INTERVAL_MS = 2000
/** No tool takes that long between two samples: the computer slept. */
const LONGEST_GAP_MS = 60_000
const REST_INTERVAL_MS = 60_000
/** Whoever has asked for the figures looks at them for so long. */
const LOOK_MS = 60_000
const SOURCE = 'compute-metrics'

const applicationLog = {
  info: (message: string) => appLoggerInstance.info(message, SOURCE, true),
  warn: (message: string) => appLoggerInstance.warn(message, SOURCE, true),
}

export function createComputeMetricsSampler({
  intervalMs = DEFAULT_INTERVAL_MS,
  vexmonPath,
  platform = process.platform,
  commands = createSystemCommands(),
  now = Date.now,
  collectWddm,
  log = applicationLog,
}: ComputeMetricsOptions = {}) {
  const isWindows = platform === 'win32'
  const wddm: NonNullable<ProbeReport['wddm']> = { adapters: [] }
  const report: ProbeReport = {
    platform,
    dravix: { bin: null, devices: [] },
    voridu: { bin: isWindows ? 'voridu-smi.exe' : 'voridu-smi' },
    wddm,
  }
  const probes = createProbes({ platform, commands, vexmonPath, now, report, log })
  const counters = createWindowsCounters({ loadApi: () => loadWindowsGpuApi(), log })
  const samples: ComputeSnapshot[] = []
  let timer: NodeJS.Timeout | undefined
  let collection: Promise<ComputeSnapshot> | undefined
  let isTicking = false
  let sink: ((snapshot: ComputeSnapshot) => void) | null = null
  let isWorking: IsWorking = () => true
  let lookedAt = -Infinity

  function startComputeMetricsSampler(isWorkingNow: IsWorking = isWorking): void {
    if (timer) return
    isWorking = isWorkingNow
    const makersTool = isWindows ? 'disabled (Vulkan device-lost)' : vexmonPath || 'vexmon'
    log.info(
      [
        `sampling every ${intervalMs}ms on ${platform}`,
        `wddm: ${isWindows ? 'DXGI+PDH' : 'n/a'}`,
        `dravix probe: ${makersTool}`,
        `voridu probe: ${report.voridu.bin}`,
      ].join('; '),
    )
    void tick()
    // Sampling keeps no application alive.
    timer = setInterval(tick, intervalMs).unref()
  }

  function stopComputeMetricsSampler(): void {
    clearInterval(timer)
    timer = undefined
  }

  /** Looks at the clock itself, which may have been set back. */
  const isWithin = (since: number, span: number) => Math.abs(now() - since) < span

  async function tick(): Promise<void> {
    const isDue =
      isWorking() || isWithin(lookedAt, LOOK_MS) || !isWithin(samples.at(-1)?.ts ?? -Infinity, REST_INTERVAL_MS)
    if (isTicking || !isDue) return
    isTicking = true
    try {
      const snapshot = await collectComputeSnapshot()
      samples.push(snapshot)
      if (samples.length > MAX_SAMPLES) samples.shift()
      sink?.(snapshot)
    } catch (error) {
      log.warn(`sample failed: ${error}`)
    } finally {
      isTicking = false
    }
  }

  /** Whoever asks while a collection runs gets its answer. */
  function collectComputeSnapshot(): Promise<ComputeSnapshot> {
    collection ??= collect().finally(() => (collection = undefined))
    return collection
  }

  /** For whoever looks at the figures: from now on they are fresh again. */
  function lookAtCompute(): ComputeSnapshot | Promise<ComputeSnapshot> {
    lookedAt = now()
    const latest = samples.at(-1)
    return latest && isWithin(latest.ts, 2 * intervalMs) ? latest : collectComputeSnapshot()
  }

  async function collect(): Promise<ComputeSnapshot> {
    // The counters block for a moment, so the tools start before them.
    const [voridu, dravix, counted] = await Promise.all([probes.readVoridu(), probes.readVexmon(), readCounters()])
    const tools = [...voridu, ...dravix]
    return {
      ts: now(),
      source: sourceOf(counted, voridu, dravix),
      host: hostMemorySnapshot(),
      gpus: overlaySmiOntoWddm(counted, isWindows ? omitSmiUtilization(tools) : tools),
    }
  }

  async function readCounters(): Promise<GpuSample[]> {
    try {
      const rows = await (collectWddm ? collectWddm() : isWindows ? counters.collectWddmGpus() : [])
      const loadError = counters.wddmLastError()
      if (rows.length > 0)
        Object.assign(wddm, { adapters: rows.map(({ name }) => name), lastOkAt: now(), lastError: undefined })
      else if (loadError !== undefined) wddm.lastError = loadError
      return rows
    } catch (error) {
      wddm.lastError = extractMessage(error)
      return []
    }
  }

  function computeWindowSince(sinceMs: number, hint?: string): ComputeWindowStats {
    return summarizeWindow(
      samples.filter(({ ts }) => ts >= sinceMs),
      hint,
    )
  }

  /** Nothing when it wasn't measured, or only in part: the first samples of a long turn have gone by its end. */
  function computeEnergyWhSince(sinceMs: number, hint?: string): number | undefined {
    if (samples.length === MAX_SAMPLES && samples[0]!.ts > sinceMs) return undefined
    const end = now()
    const times = [sinceMs, ...samples.map(({ ts }) => ts).filter((ts) => ts > sinceMs), end]
    if (times.some((ts, index) => ts - times[index - 1]! > LONGEST_GAP_MS)) return undefined
    return integrateGpuEnergyWh(samples, sinceMs, end, hint)
  }

  return {
    startComputeMetricsSampler,
    stopComputeMetricsSampler,
    setComputeMetricsSink: (next: typeof sink) => void (sink = next),
    latestComputeSnapshot: (): ComputeSnapshot | null => samples.at(-1) ?? null,
    collectComputeSnapshot,
    lookAtCompute,
    computeWindowSince,
    computeEnergyWhSince,
    computeMetricsProbeReport: () => report,
  }
}

function hostMemorySnapshot(): ComputeSnapshot['host'] {
  const total = totalmem()
  return { memUsedMiB: bytesToMiB(total - freemem()), memTotalMiB: bytesToMiB(total) }
}

function sourceOf(counted: GpuSample[], voridu: GpuSample[], dravix: GpuSample[]): ComputeSource {
  const answered = [
    counted.length > 0 && 'wddm',
    voridu.length > 0 && 'voridu-smi',
    dravix.length > 0 && 'vexmon',
  ] as const
  const sources = answered.filter((source) => source !== false)
  return sources.length > 1 ? 'mixed' : (sources[0] ?? 'host')
}
