/** What the machine is and does, and what a model would need of it. None of these rows rejects. */
import type { hardwareRows } from '../../common/types/rows/hardware.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { Hardware } from '../adapters/hardware/hardware.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface HardwareDeps extends Pick<
  Hardware,
  'detectOem' | 'lookAtCompute' | 'computeMetricsProbeReport' | 'readLocalVramInputs' | 'readRemoteVramInputs'
> {
  /** The machine's settings as they are now, changed in place. */
  settings: Pick<LocalSettings, 'oemVendorOverride'>
  warn(message: string): void
}

export function buildHardwareRegistry(deps: HardwareDeps): InvokeHandlers<typeof hardwareRows> {
  return {
    detectOem: () => deps.detectOem(deps.settings.oemVendorOverride),
    getComputeMetrics: () => deps.lookAtCompute(),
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
