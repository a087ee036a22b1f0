/** Which backend service makes embeddings, and where its server listens: asked anew each time, since servers move. */
import { LOCAL_LLM_SERVICES, type LocalLlmBackend } from '../../common/lib/chat/localServices.ts'
import { createPatientSearch } from './patientSearch.ts'

export interface EmbeddingHost {
  readonly baseUrl: string
  ensureEmbeddingServerReady?(embeddingModel: string): Promise<void>
  /** null while that server is down, or serves another model than the one that is named. */
  getEmbeddingServerUrl?(embeddingModel?: string): string | null
}

export type FindEmbeddingHost = (serviceId: string) => EmbeddingHost | undefined

export function createEmbeddingServers(getService: FindEmbeddingHost) {
  return {
    searchPatiently: createPatientSearch(),

    /* For chat turns */

    async ensureEmbeddingServerReady(serviceId: string, embeddingModel: string): Promise<void> {
      const service = getService(serviceId)
      if (!service?.ensureEmbeddingServerReady) {
        throw new Error(`Service ${serviceId} does not support a standalone embedding server`)
      }
      await service.ensureEmbeddingServerReady(embeddingModel)
    },

    getEmbeddingServerUrl(serviceId: string, embeddingModel?: string): string | null | undefined {
      const service = getService(serviceId)
      return service?.getEmbeddingServerUrl ? service.getEmbeddingServerUrl(embeddingModel) : service?.baseUrl
    },

    /** For agents. Never answers the address of a language model. */
    async ensureEmbeddingServer(backend: LocalLlmBackend, embeddingModel: string): Promise<string> {
      const service = getService(LOCAL_LLM_SERVICES[backend])
      if (!service?.ensureEmbeddingServerReady) {
        throw new Error(`The embedding backend for '${backend}' is not installed.`)
      }
      await service.ensureEmbeddingServerReady(embeddingModel)
      const url = service.getEmbeddingServerUrl?.(embeddingModel)
      if (!url) throw new Error('The embedding server did not come up.')
      return url
    },
  }
}
