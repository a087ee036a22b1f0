/** What the machine is and does, and what a model would need of it. None of these rows rejects. */
import type { ComputeSnapshot, ProbeReport } from '../../common/types/compute.ts'
import type { OemInfo } from '../../common/types/hardware.ts'
import type { LlamaCppVramInputs } from '../../common/types/models.ts'
import type { hardwareRows } from '../../common/types/rows/hardware.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface HardwareDeps {
  /** The live record. */
  settings: Pick<LocalSettings, 'oemVendorOverride'>
  detectOem(override: string | null): Promise<OemInfo>
  latestComputeSnapshot(): ComputeSnapshot | null
  collectComputeSnapshot(): Promise<ComputeSnapshot>
  computeMetricsProbeReport(): ProbeReport
  /** Nothing when the model isn't on this computer. */
  readLocalVramInputs(modelName: string): Promise<LlamaCppVramInputs | undefined>
  /** Nothing when the hub doesn't say enough. */
  readRemoteVramInputs(model: { name: string; mmproj?: string }): Promise<LlamaCppVramInputs | undefined>
  warn(message: string): void
}

export function buildHardwareRegistry(deps: HardwareDeps): InvokeHandlers<typeof hardwareRows> {
  return {
    detectOem: () => deps.detectOem(deps.settings.oemVendorOverride),
    getComputeMetrics: () => deps.latestComputeSnapshot() ?? deps.collectComputeSnapshot(),
    getComputeMetricsDiagnostics: () => deps.computeMetricsProbeReport(),
    async getLlamaCppVramInputs(_context, name, mmproj) {
      try {
        return (await deps.readLocalVramInputs(name)) ?? (await deps.readRemoteVramInputs({ name, mmproj })) ?? null
      } catch (error) {
        deps.warn(`Could not read VRAM inputs for ${name}: ${error}`)
        return null
      }
    },
  }
}
