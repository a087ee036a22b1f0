/** The chat backends as the window names and explains them. Code that walks them uses the order of `llmBackendTypes`. */
import { LOCAL_LLM_SERVICES, type LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import { HYBRID_CLOUD_NAME } from '../../../common/lib/chat/openAiApi.ts'
import type { LlmBackend } from '../../../common/types/models.ts'
import type { BackendServiceName } from '../../../common/types/services.ts'
import type { MessageKey } from '../../lib/texts.ts'

/** The service behind each backend; a cloud provider has none. */
export const backendToService: Partial<Record<LlmBackend, BackendServiceName>> = LOCAL_LLM_SERVICES

export function isLocalBackend(backend: LlmBackend): backend is LocalLlmBackend {
  return backend !== 'cloud'
}

/** As downloads and the check for models on disk name them. */
export const backendToZmbxBackendName = { karvex: 'karvex', llamaCPP: 'llama_cpp' } as const satisfies Record<
  LocalLlmBackend,
  string
>

/** Cloud models have no folder; their favourites are kept under this key. */
export const CLOUD_MODEL_PATH_KEY = 'cloud'

export const textInferenceBackendDisplayName: Record<LlmBackend, string> = {
  llamaCPP: 'llamaCPP - GGUF',
  karvex: 'Karvex',
  cloud: HYBRID_CLOUD_NAME,
}

export const textInferenceBackendDescription: Record<LlmBackend, MessageKey> = {
  llamaCPP: 'CHAT_BACKEND_ABOUT_LLAMACPP',
  karvex: 'CHAT_BACKEND_ABOUT_KARVEX',
  cloud: 'STATUS_BAR_BACKEND_CLOUD',
}
