/**
 * What the local language-model server is at this moment. It is relaunched often, and then may listen on another port,
 * so nothing here is remembered: ask again for every request. The service registry hands in the look-up; importing the
 * registry would load every backend into whoever only wants an address.
 */
import { LOCAL_LLM_SERVICES, type LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import type { ApiServiceInformation, BackendServiceName } from '../../../common/types/services.ts'
import { redact } from '../../observability/redact.ts'

export interface LlmServiceShape {
  get_info(): ApiServiceInformation
  /** The arguments of the running server; nothing while none runs. */
  llmServerArgs?(): string[] | undefined
}
export type ServiceLookup = (name: BackendServiceName) => LlmServiceShape | undefined

export interface LlmServerSnapshot {
  backendVersion?: string
  device?: string
  deviceName?: string
  serverArgs?: string
}

let lookup: ServiceLookup | undefined

export function setLlmServiceLookup(newLookup: ServiceLookup): void {
  lookup = newLookup
}

/** Without the "/v1" of llama.cpp; the model server's address ends in its own "/v3". */
export function llmServerBaseUrl(backend: LocalLlmBackend): string | undefined {
  return lookup?.(LOCAL_LLM_SERVICES[backend])?.get_info().baseUrl || undefined
}

export function llmServerMtpArmed(backend: LocalLlmBackend): boolean {
  return lookup?.(LOCAL_LLM_SERVICES[backend])?.get_info().ksrvMtpArmed === true
}

export function llmServerSnapshot(backend: LocalLlmBackend): LlmServerSnapshot {
  const service = lookup?.(LOCAL_LLM_SERVICES[backend])
  if (!service) return {}
  const { installedVersion, devices } = service.get_info()
  const device = devices.find(({ selected }) => selected)
  const serverArgs = service.llmServerArgs?.()?.join(' ')
  return {
    ...(installedVersion?.version && { backendVersion: installedVersion.version }),
    ...(device?.id && { device: device.id }),
    ...(device?.name && { deviceName: device.name }),
    ...(serverArgs && { serverArgs: redact(serverArgs) }),
  }
}
