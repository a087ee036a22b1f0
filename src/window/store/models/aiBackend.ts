/** The service that finds, sizes, checks and downloads models. */
import { codedTextOf, type CodedText } from '../../../common/lib/codedTextOf.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { zmbxFetch } from '../../lib/loopbackFetch.ts'
import { useBackendServices } from '../backendServices.ts'

/**
 * Starts the service when it has ended, or waits for it while it still starts. Whatever else listens on this computer
 * must never be handed a hub token, so there is no address to fall back to.
 */
async function addressOf(path: string): Promise<string> {
  const services = useBackendServices()
  let service = services.find('ai-backend')
  if (service && service.status !== 'running') {
    await services.startService('ai-backend')
    // It may have another address now.
    await services.hydrateFromMain()
    service = services.find('ai-backend')
  }
  if (service?.status !== 'running') {
    const coded: CodedText = { code: 'server/core-stopped' }
    throw Object.assign(new Error('ZMBX Backend not running'), { coded })
  }
  return service.baseUrl + path
}

export async function getFromAiBackend(path: string, options?: RequestInit): Promise<Response> {
  return zmbxFetch(await addressOf(path), options)
}

export async function postToAiBackend(
  path: string,
  body: unknown,
  { headers, signal }: { headers?: Record<string, string>; signal?: AbortSignal } = {},
): Promise<Response> {
  return zmbxFetch(await addressOf(path), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    signal,
  })
}

/** The service uses it at the hub. */
export function bearer(hubToken: string | undefined): Record<string, string> {
  return hubToken ? { Authorization: `Bearer ${hubToken}` } : {}
}

/** The named member of an answer. An answer without it says what went wrong, and fails with that. */
export async function readMember(response: Response, name: string): Promise<unknown> {
  const answer: unknown = await response.json()
  if (isRecord(answer) && answer[name] !== undefined) return answer[name]
  const reason = isRecord(answer) && typeof answer.message === 'string' ? answer.message : `HTTP ${response.status}`
  throw Object.assign(new Error(reason), { coded: codedTextOf(answer) })
}
