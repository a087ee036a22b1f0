/**
 * The one way out to cloud providers. A request is pinned to the provider's own address, gets the stored key here, and
 * never follows a redirect: a key can't reach another host, whatever a provider answers or a caller asks for.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { failure } from '../../../common/lib/codedTexts.ts'
import { appLoggerInstance as log } from '../../observability/appLogger.ts'
import { fetchRemote, type TextRequest } from './httpClients.ts'

export interface CloudUpstreamRequest {
  providerId: string
  baseUrl: string
  /** `x-api-key`, `api-key`, or anything else for a bearer token. */
  authStyle: string
  /** Absolute, or a path below the base, such as `/v1/models`. */
  url: string
  init?: TextRequest
  /** The key for the server at that address. */
  getKey(providerId: string, baseUrl: string): string | null | Promise<string | null>
}

const SOURCE = 'cloud-upstream'
const KEY_HEADERS = ['authorization', 'x-api-key', 'api-key']

/** Answers whatever the provider says, failures included. */
export async function fetchCloudUpstream(request: CloudUpstreamRequest): Promise<Response> {
  const { providerId, authStyle, init } = request
  const url = resolveUpstream(request.baseUrl, request.url)
  if (!url) {
    log.warn(`rejected upstream for provider ${providerId}`, SOURCE)
    throw failure('server/address-refused')
  }
  const headers = new Headers(init?.headers)
  for (const name of KEY_HEADERS) headers.delete(name)
  const key = await request.getKey(providerId, request.baseUrl)
  if (key) addKey(headers, authStyle, key)

  const method = init?.method ?? 'GET'
  const line = `${method} ${url.origin}${url.pathname}`
  log.info(`${line} (auth=${key ? authStyle || 'bearer' : 'no'})`, SOURCE)
  try {
    const response = await fetchRemote(url.href, { ...init, method, headers })
    if (!response.ok) log.warn(`${line} answered ${response.status}`, SOURCE)
    return response
  } catch (error) {
    if (!init?.signal?.aborted) log.warn(`${line} failed: ${extractMessage(error)}`, SOURCE)
    throw error
  }
}

/** Some providers quote the key in their failures, which are shown and may be logged. */
export function withoutKey(text: string, key: string | null): string {
  return key ? text.replaceAll(key, '***') : text
}

/** The address to request, or nothing when it isn't the provider's. */
function resolveUpstream(baseUrl: string, target: string): URL | undefined {
  if (/[\s\\]/.test(baseUrl) || !URL.canParse(baseUrl)) return undefined
  const base = new URL(baseUrl)
  if (!['http:', 'https:'].includes(base.protocol)) return undefined
  if (base.username || base.password || /[?#]/.test(baseUrl)) return undefined

  const basePath = base.pathname.replace(/\/+$/, '').replace(/\/v1$/, '')
  const absolute = target.startsWith('/') ? `${base.origin}${basePath}${target}` : target
  if (!URL.canParse(absolute)) return undefined
  const url = new URL(absolute)
  const isBelowBase = url.origin === base.origin && url.pathname.startsWith(`${basePath}/`)
  const hasCredentials = url.username !== '' || url.password !== ''
  return isBelowBase && !hasCredentials && !/\/\/|[\\@]/.test(url.pathname) ? url : undefined
}

function addKey(headers: Headers, authStyle: string, key: string) {
  // The failure of an unfit header quotes its value.
  if (!/^[\x20-\x7e]+$/.test(key)) throw failure('answer/key-unfit')
  if (authStyle === 'x-api-key' || authStyle === 'api-key') headers.set(authStyle, key)
  else headers.set('authorization', `Bearer ${key}`)
}
