/** The chat backends as the window names and explains them. Code that walks them uses the order of `llmBackendTypes`. */
import { HYBRID_CLOUD_NAME } from '../../../common/lib/chat/openAiApi.ts'
import type { LlmBackend } from '../../../common/types/models.ts'

export { backendToService } from '../../lib/chatBackends.ts'
export { HYBRID_CLOUD_NAME }

/** Backends that run on this computer. */
export type LocalBackend = Exclude<LlmBackend, 'cloud'>

export function isLocalBackend(backend: LlmBackend): backend is LocalBackend {
  return backend !== 'cloud'
}

/** As downloads and the check for models on disk name them. */
export const backendToZmbxBackendName = { karvex: 'karvex', llamaCPP: 'llama_cpp' } as const satisfies Record<LocalBackend, string>

/** Cloud models have no folder; their favourites are kept under this key. */
export const CLOUD_MODEL_PATH_KEY = 'cloud'

export const textInferenceBackendDisplayName: Record<LlmBackend, string> = {
  llamaCPP: 'llamaCPP - GGUF',
  karvex: 'Karvex',
  cloud: HYBRID_CLOUD_NAME,
}

export const textInferenceBackendDescription: Record<LlmBackend, string> = {
  llamaCPP: 'Utilizes Llama.cpp for lightweight and portable AI solutions. Ideal for low-resource environments.',
  karvex: 'Optimized for Dravix hardware with Karvex framework. Provides efficient and fast AI processing.',
  cloud:
    'Adds remote OpenAI-compatible endpoints alongside the local engines — hosted, cloud or another machine on your LAN — ' +
    'and uses them as if they were local.',
}

export const textInferenceBackendTags: Record<LlmBackend, string[]> = {
  llamaCPP: ['Lightweight', 'Portable'],
  karvex: ['Dravix', 'Optimized', 'Fast'],
  cloud: ['Remote', 'LAN', 'OpenAI-compatible'],
}
