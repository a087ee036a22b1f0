/** Services that stay stopped after their installation until a feature needs them: running, they hold GPU memory. */
import type { BackendServiceName } from '../../types/services.ts'

export const ON_DEMAND_BACKENDS: readonly BackendServiceName[] = ['qwen3-tts-backend', 'whisper-backend']

export function isOnDemandBackend(service: string): boolean {
  return ON_DEMAND_BACKENDS.some((name) => name === service)
}
