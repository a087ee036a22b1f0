import type { LlmBackend } from '../../common/types/models.ts'
import type { BackendServiceName } from '../../common/types/services.ts'

/** The service behind each chat backend; a cloud provider has none. */
export const backendToService: Partial<Record<LlmBackend, BackendServiceName>> = {
  llamaCPP: 'llamacpp-backend',
  karvex: 'karvex-backend',
}
