/**
 * Requests to those services on this computer that answer nobody without their token. A service gets a new token at
 * each of its starts, also at those that the window knows nothing of; then its first request is sent twice.
 */
import type { BackendServiceName } from '../../common/types/services.ts'

const tokens = new Map<BackendServiceName, string>()

type PutToken = (headers: Headers, token: string) => void

const beside: PutToken = (headers, token) => {
  if (token) headers.set('X-ZMBX-Auth', token)
  else headers.delete('X-ZMBX-Auth')
}
const asBearer: PutToken = (headers, token) => {
  if (token) headers.set('Authorization', `Bearer ${token}`)
}

/** Takes and answers what `fetch` does. The body must be one that can be sent again. */
export const zmbxFetch = fetchFrom('ai-backend')
export const qwen3TtsFetch = fetchFrom('qwen3-tts-backend')
export const comfyFetch = fetchFrom('comfyui-backend', asBearer)

/** Before a service is started again: saves its next request the detour. */
export function invalidateBackendAuthToken(service: BackendServiceName): void {
  tokens.delete(service)
}

function fetchFrom(service: BackendServiceName, put = beside) {
  const withToken = (options: RequestInit, token: string): RequestInit => {
    const headers = new Headers(options.headers)
    put(headers, token)
    return { ...options, headers }
  }
  return async (address: string | URL, options: RequestInit = {}): Promise<Response> => {
    const response = await fetch(address, withToken(options, await loadToken(service)))
    if (response.status !== 401) return response
    invalidateBackendAuthToken(service)
    const fresh = await loadToken(service)
    return fresh ? fetch(address, withToken(options, fresh)) : response
  }
}

/** Empty while the service has none. */
async function loadToken(service: BackendServiceName): Promise<string> {
  const known = tokens.get(service)
  if (known) return known
  const token = await hostApi.getBackendAuthToken(service)
  if (token) tokens.set(service, token)
  return token
}
