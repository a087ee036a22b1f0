/** The newest sample of what the machine does, pushed by the main process for as long as the window is open. */
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { pickPrimaryGpu } from '../../../common/lib/compute/figures.ts'
import type { ComputeSnapshot, GpuSample } from '../../../common/types/compute.ts'

export const useComputeMetrics = defineStore('computeMetrics', () => {
  const latest = shallowRef<ComputeSnapshot | null>(null)

  function applySnapshot(snapshot: ComputeSnapshot): void {
    latest.value = snapshot
  }

  /** The GPU that a device's name stands for; one that names none of them (a processor) gets the main GPU. */
  function gpuFor(deviceName?: string | null): GpuSample | undefined {
    return pickPrimaryGpu(latest.value?.gpus ?? [], deviceName ?? undefined)
  }

  hostApi.onComputeMetricsUpdate(applySnapshot)
  hostApi.getComputeMetrics().then(
    (snapshot) => void (snapshot && applySnapshot(snapshot)),
    (error: unknown) => console.warn('[compute] No figures yet:', error),
  )

  return { latest, applySnapshot, gpuFor }
})
