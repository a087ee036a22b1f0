/**
 * Requests to language models. A long prompt keeps a server silent for many minutes; Node's own client gives such a
 * connection up after five. Here nothing ends one but the server, the network or the turn's signal.
 */
import type { Agent, Dispatcher } from 'undici'
import { failure } from '../../../common/lib/codedTexts.ts'
import { readProxyFromEnv } from '../../../shell/requests/environmentProxy.ts'
import { serverKeyFor } from '../../kernel/loopback/serverKeys.ts'

type Client = Awaited<ReturnType<typeof loadClient>>

/** What models are asked is always text. */
export type TextRequest = Pick<RequestInit, 'method' | 'headers' | 'signal'> & { body?: string }

/** For what is too large to lie here as a whole. */
type StreamedRequest = Omit<TextRequest, 'body'> & { body: ReadableStream<Uint8Array> }

/** In bytes; what a server says about a failure is a few lines. */
const LONGEST_FAILURE = 1024 * 1024

const patience = { headersTimeout: 0, bodyTimeout: 0 }

let direct: Agent | undefined
let throughProxy: Dispatcher | undefined

/** To a server on this computer; one of ours gets its key. */
export async function fetchLocal(url: string, request: TextRequest): Promise<Response> {
  const headers = new Headers(request.headers)
  // The Home Agent's service has a header of its own for that, and passes this one on to the server that is named there.
  const key = serverKeyFor(headers.get('X-Upstream-Url') ?? url)
  if (key) headers.set('authorization', `Bearer ${key}`)
  const { Agent } = await loadClient()
  // Local servers come and go, so no connection is kept for a second request: it might belong to one that has ended.
  direct ??= new Agent({ ...patience, pipelining: 0 })
  return send(url, { ...request, headers }, direct)
}

/** To any other server, through the proxy that the environment names. */
export async function fetchRemote(url: string, request: TextRequest | StreamedRequest): Promise<Response> {
  throughProxy ??= makeProxyAgent(await loadClient())
  return send(url, request, throughProxy)
}

/** With the first request: loading it would hold up the start by as much as opening the window takes. */
function loadClient() {
  return import('undici')
}

function makeProxyAgent({ Agent, EnvHttpProxyAgent }: Client): Dispatcher {
  const proxy = readProxyFromEnv(process.env)
  if (!proxy) return new Agent(patience)
  const noProxy = [proxy.bypass, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(',')
  return new EnvHttpProxyAgent({ ...patience, httpProxy: proxy.server, httpsProxy: proxy.server, noProxy })
}

/** No redirect is followed: a request may carry a key or a token, and a conversation. */
async function send(url: string, request: TextRequest | StreamedRequest, dispatcher: Dispatcher): Promise<Response> {
  const { fetch } = await loadClient()
  const headers = Object.fromEntries(new Headers(request.headers))
  const answer = await fetch(url, { ...request, headers, redirect: 'error', duplex: 'half', dispatcher }).catch(
    (error) => {
      throw request.signal?.aborted ? error : unreachable(new URL(url).origin, error)
    },
  )
  // Node's own class, which everybody else here knows.
  return new Response(answer.ok || !answer.body ? answer.body : answer.body.pipeThrough(firstPart()), {
    status: answer.status,
    statusText: answer.statusText,
    headers: Object.fromEntries(answer.headers),
  })
}

/** Whoever reports a failure reads all of it, and one without end would fill the memory. */
function firstPart(): TransformStream<Uint8Array, Uint8Array> {
  let left = LONGEST_FAILURE
  return new TransformStream({
    transform(piece, controller) {
      controller.enqueue(piece.subarray(0, left))
      left -= piece.length
      if (left <= 0) controller.terminate()
    },
  })
}

/** Says what couldn't be reached, and why; the client's own message is only "fetch failed". */
function unreachable(server: string, error: unknown): unknown {
  const cause = error instanceof TypeError ? error.cause : undefined
  if (!(cause instanceof Error)) return error
  if (cause.message === 'unexpected redirect') {
    return failure('server/redirects', { server }, { cause })
  }
  const reason = cause.message || ('code' in cause && String(cause.code)) || 'no connection'
  return failure('server/unreachable', { server, reason }, { cause })
}
