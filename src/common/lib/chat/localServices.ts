import type { LlmBackend } from '../../types/models.ts'
import type { BackendServiceName } from '../../types/services.ts'

export type LocalLlmBackend = Exclude<LlmBackend, 'cloud'>

/** The services that run language models on this computer, by the backend that settings and turns name. */
export const LOCAL_LLM_SERVICES = {
  llamaCPP: 'llamacpp-backend',
  karvex: 'karvex-backend',
} as const satisfies Record<LocalLlmBackend, BackendServiceName>
