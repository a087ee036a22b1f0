/** Compute figures, and what is known about the machine. */
import type { ComputeSnapshot, ProbeReport } from '../compute.ts'
import type { OemInfo } from '../hardware.ts'
import type { LlamaCppVramInputs } from '../models.ts'
import { invoke, push, withOptions, type IpcRow } from '../rows.ts'

/**
 * Ties each channel name to its argument tuple and its result, and `satisfies` checks the rows
 * without widening their keys. A `ComputeSnapshot` arrives by asking, where null must be handled,
 * or by push, where it is never null.
 */
export const hardwareRows = {
  getComputeMetrics: invoke<[], ComputeSnapshot | null>(),
  getLlamaCppVramInputs: invoke<[modelName: string, mmprojName?: string], LlamaCppVramInputs | null>(),
  getComputeMetricsDiagnostics: invoke<[], ProbeReport>(),
  detectOem: invoke<[], OemInfo>(),
  computeMetricsUpdate: withOptions(push<ComputeSnapshot>(), { member: 'onComputeMetricsUpdate', raw: true }),
} satisfies Record<string, IpcRow>
