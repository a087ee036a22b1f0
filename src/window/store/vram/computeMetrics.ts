/**
 * The newest sample of what the machine does, pushed by the main process for as long as the window is open. Samples come
 * rarely while nobody is there, so whoever comes back asks for a new one.
 */
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { pickPrimaryGpu } from '../../../common/lib/compute/figures.ts'
import type { ComputeSnapshot, GpuSample } from '../../../common/types/compute.ts'

/** A few samples have failed to come. */
const OLD_MS = 10_000

export const useComputeMetrics = defineStore('computeMetrics', () => {
  const latest = shallowRef<ComputeSnapshot | null>(null)

  function applySnapshot(snapshot: ComputeSnapshot): void {
    latest.value = snapshot
  }

  /** The GPU that a device's name stands for; one that names none of them (a processor) gets the main GPU. */
  function gpuFor(deviceName?: string | null): GpuSample | undefined {
    return pickPrimaryGpu(latest.value?.gpus ?? [], deviceName ?? undefined)
  }

  let askedAt = 0
  function look(): void {
    askedAt = Date.now()
    hostApi.getComputeMetrics().then(
      (snapshot) => void (snapshot && applySnapshot(snapshot)),
      (error: unknown) => console.warn('[compute] No figures yet:', error),
    )
  }

  hostApi.onComputeMetricsUpdate(applySnapshot)
  look()
  const lookAgain = () => Date.now() - Math.max(askedAt, latest.value?.ts ?? 0) > OLD_MS && look()
  for (const type of ['pointermove', 'keydown', 'focus']) addEventListener(type, lookAgain)

  return { latest, applySnapshot, gpuFor }
})
