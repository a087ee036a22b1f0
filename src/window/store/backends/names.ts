/** The window's order of the backend services; set-up lists its components in it. */
import type { BackendServiceName } from '../../../common/types/services.ts'

export const allBackendServiceNames = [
  'ai-backend',
  'home-agent-backend',
  'qwen3-tts-backend',
  'whisper-backend',
  'llamacpp-backend',
  'karvex-backend',
  'comfyui-backend',
  'sdcpp-backend',
] as const satisfies BackendServiceName[]

/**
 * All that llama.cpp and Karvex run are the models that questions have loaded. They end them themselves when a new build
 * takes its place, so whoever stopped them for an installation would only cut an answer off.
 */
export function stopsForInstallation(name: BackendServiceName): boolean {
  return name !== 'llamacpp-backend' && name !== 'karvex-backend'
}

/** One entry for each backend service; the cast says no more than the list above. */
export function perBackend<Value>(value: (name: BackendServiceName) => Value): Record<BackendServiceName, Value> {
  return Object.fromEntries(allBackendServiceNames.map((name) => [name, value(name)])) as Record<
    BackendServiceName,
    Value
  >
}
