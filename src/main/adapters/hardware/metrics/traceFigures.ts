/** The figures of a model call as traces carry them. */
import type { ComputeWindowStats } from '../../../../common/types/compute.ts'

/** Attributes of a span; those of the GPU only for a model that ran on this computer. */
export function computeAttributes(stats: ComputeWindowStats, includeGpu: boolean): Record<string, number | string> {
  return {
    ...rounded({
      'zmbx.host.mem_used_mib': stats.hostMemLastMiB,
      'zmbx.host.mem_peak_mib': stats.hostMemPeakMiB,
      'zmbx.host.mem_total_mib': stats.hostMemTotalMiB,
    }),
    ...(includeGpu && {
      ...(stats.gpuName && { 'zmbx.gpu.name': stats.gpuName }),
      ...rounded({
        'zmbx.gpu.util_pct': stats.gpuUtilLastPct,
        'zmbx.gpu.util_peak_pct': stats.gpuUtilPeakPct,
        'zmbx.gpu.mem_used_mib': stats.gpuMemLastMiB,
        'zmbx.gpu.mem_peak_mib': stats.gpuMemPeakMiB,
        'zmbx.gpu.mem_total_mib': stats.gpuMemTotalMiB,
      }),
    }),
  }
}

export function computeMetadata(stats: ComputeWindowStats, includeGpu: boolean): Record<string, number> {
  return rounded({
    hostMemPeakMib: stats.hostMemPeakMiB,
    ...(includeGpu && { gpuUtilPeak: stats.gpuUtilPeakPct, gpuMemPeakMib: stats.gpuMemPeakMiB }),
  })
}

/** To one decimal; what isn't known is left out. */
function rounded(figures: Record<string, number | undefined>): Record<string, number> {
  return Object.fromEntries(
    Object.entries(figures).flatMap(([name, value]) =>
      value === undefined ? [] : [[name, Math.round(value * 10) / 10]],
    ),
  )
}
