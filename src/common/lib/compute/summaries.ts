/** What a GPU did over a while, from the samples of that time. */
import type { ComputeSnapshot, ComputeWindowStats, GpuSample } from '../../types/compute.ts'
import { pickPrimaryGpu } from './figures.ts'

const WATT_MILLISECONDS_PER_WATT_HOUR = 3_600_000

/** Peaks and last values; the GPU is chosen anew in each sample. */
export function summarizeWindow(window: readonly ComputeSnapshot[], hint?: string): ComputeWindowStats {
  if (window.length === 0) return { sampleCount: 0 }
  const gpus = window.flatMap((snapshot) => pickPrimaryGpu(snapshot.gpus, hint) ?? [])
  const lastGpu = gpus.at(-1)
  const lastHost = window.at(-1)!.host
  return {
    sampleCount: window.length,
    gpuName: lastGpu?.name,
    gpuUtilPeakPct: peak(gpus.map(({ utilPct }) => utilPct)),
    gpuUtilLastPct: lastGpu?.utilPct,
    gpuMemPeakMiB: peak(gpus.map(({ memUsedMiB }) => memUsedMiB)),
    gpuMemLastMiB: lastGpu?.memUsedMiB,
    gpuMemTotalMiB: lastGpu?.memTotalMiB,
    hostMemPeakMiB: peak(window.map(({ host }) => host.memUsedMiB)),
    hostMemLastMiB: lastHost.memUsedMiB,
    hostMemTotalMiB: lastHost.memTotalMiB,
  }
}

function peak(figures: (number | undefined)[]): number | undefined {
  const known = figures.filter((figure) => figure !== undefined)
  return known.length > 0 ? Math.max(...known) : undefined
}

/**
 * The energy that a GPU drew between two times, in watt-hours. A reading counts until the next sample; time without a reading
 * is left out, and nothing measured is no answer, not 0.
 */
export function integrateGpuEnergyWh(
  snapshots: readonly ComputeSnapshot[],
  startMs: number,
  endMs: number,
  gpuHint?: string,
): number | undefined {
  const samples = snapshots.filter(({ ts }) => ts <= endMs).toSorted((one, other) => one.ts - other.ts)
  let energy = 0
  let measured = 0
  samples.forEach(({ ts, gpus }, index) => {
    const watts = powerOf(pickPrimaryGpu(gpus, gpuHint))
    const from = Math.max(ts, startMs)
    const duration = (samples[index + 1]?.ts ?? endMs) - from
    if (watts === undefined || duration <= 0) return
    energy += watts * duration
    measured += duration
  })
  return measured > 0 ? energy / WATT_MILLISECONDS_PER_WATT_HOUR : undefined
}

function powerOf(gpu: GpuSample | undefined): number | undefined {
  const watts = gpu?.powerW
  return watts !== undefined && Number.isFinite(watts) && watts >= 0 ? watts : undefined
}
