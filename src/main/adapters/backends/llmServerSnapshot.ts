/**
 * What the local language-model server is at this moment. It is relaunched often, and then may listen on another port,
 * so nothing here is remembered: ask again for every request.
 */
import { LOCAL_LLM_SERVICES, type LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import type { ApiServiceInformation, BackendServiceName, LoadedModel } from '../../../common/types/services.ts'
import { redact } from '../../observability/redact.ts'

interface LlmServiceShape {
  get_info(): ApiServiceInformation
  /** The arguments of the running server; nothing while none runs. */
  llmServerArgs?(): string[] | undefined
}
type ServiceLookup = (name: BackendServiceName) => LlmServiceShape | undefined

interface LlmServerSnapshot {
  backendVersion?: string
  device?: string
  deviceName?: string
  serverArgs?: string
}

export function createLlmServerLookups(find: ServiceLookup) {
  const service = (backend: LocalLlmBackend) => find(LOCAL_LLM_SERVICES[backend])
  return {
    /** Without the "/v1" of llama.cpp; the model server's address ends in its own "/v3". */
    llmServerBaseUrl: (backend: LocalLlmBackend) => service(backend)?.get_info().baseUrl || undefined,
    llmServerMtpArmed(backend: LocalLlmBackend): boolean {
      const info = service(backend)?.get_info()
      return info?.serviceName === 'karvex-backend' && info.ksrvMtpArmed
    },
    /** What the server has told of a model; nothing before it was loaded. */
    loadedModel(backend: LocalLlmBackend, model: string): LoadedModel | undefined {
      const info = service(backend)?.get_info()
      return info?.serviceName === 'llamacpp-backend' ? info.loadedModels?.[model] : undefined
    },
    llmServerSnapshot(backend: LocalLlmBackend): LlmServerSnapshot {
      const server = service(backend)
      if (!server) return {}
      const { installedVersion, devices } = server.get_info()
      const device = devices.find(({ selected }) => selected)
      const serverArgs = server.llmServerArgs?.()?.join(' ')
      return {
        ...(installedVersion?.version && { backendVersion: installedVersion.version }),
        ...(device?.id && { device: device.id }),
        ...(device?.name && { deviceName: device.name }),
        ...(serverArgs && { serverArgs: redact(serverArgs) }),
      }
    },
  }
}
