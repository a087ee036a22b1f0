/**
 * The machine's live figures. Memory is in MiB, load in percent, clocks in MHz, power in watts, times in milliseconds
 * since 1970. A figure that a probe did not give is absent and never 0: absent means "not known", not "idle".
 */

/** `unknown` only on Windows, where every adapter is listed whoever made it. */
export type GpuVendor = 'dravix' | 'voridu' | 'unknown'

export interface GpuSample {
  /** The probe's own device number; ids of different probes are unrelated. */
  id: string
  name: string
  vendor: GpuVendor
  utilPct?: number
  /** The figure that stands for "memory in use", with its capacity. */
  memUsedMiB?: number
  memTotalMiB?: number
  /** Only the Windows GPU counters tell dedicated from shared memory. */
  dedicatedUsedMiB?: number
  dedicatedTotalMiB?: number
  sharedUsedMiB?: number
  sharedTotalMiB?: number
  freqMHz?: number
  powerW?: number
}

/** Which probes filled the GPU rows; `host` when none did. */
export type ComputeSource = 'voridu-smi' | 'vexmon' | 'wddm' | 'mixed' | 'host'

export interface ComputeSnapshot {
  ts: number
  source: ComputeSource
  host: { memUsedMiB: number; memTotalMiB: number }
  gpus: GpuSample[]
}

/** The command shape that the installed build of the maker's GPU tool speaks. */
export type XpuDialect = 'query-gpu' | 'dump'

interface ProbeOutcome {
  lastError?: string
  lastOkAt?: number
}

/** What each probe last did, so that a missing GPU row can be explained. */
export interface ProbeReport {
  platform: string
  dravix: ProbeOutcome & { bin: string | null; dialect?: XpuDialect; command?: string; devices: string[] }
  voridu: ProbeOutcome & { bin: string }
  wddm?: ProbeOutcome & { adapters: string[] }
}

/** Peaks and last values over a window of snapshots, for one GPU. */
export interface ComputeWindowStats {
  /** 0 means that no other field is set. */
  sampleCount: number
  gpuName?: string
  gpuUtilPeakPct?: number
  gpuUtilLastPct?: number
  gpuMemPeakMiB?: number
  gpuMemLastMiB?: number
  gpuMemTotalMiB?: number
  hostMemPeakMiB?: number
  hostMemLastMiB?: number
  hostMemTotalMiB?: number
}
