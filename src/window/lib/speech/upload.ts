/**
 * Sends a form of any size. What the window asks the network for is shown to the main process first, in one message with
 * its whole body; with a long recording everything else would wait behind it for minutes. So the main process gets a large one
 * in pieces, and sends it. It also sends what leaves this computer: few servers take a key from a page.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { isLoopbackUrl } from '../../../common/lib/isLoopbackUrl.ts'

interface FormRequest {
  headers?: Record<string, string>
  body: FormData
  signal?: AbortSignal
}

/** In bytes. */
const PIECE = 2 * 1024 * 1024

/** Fails as `fetch` does. */
export async function upload(url: string, request: FormRequest): Promise<Response> {
  const { headers, body, signal } = request
  if (sizeOf(body) <= PIECE && isLoopbackUrl(url)) return fetch(url, { method: 'POST', ...request })
  const encoded = new Response(body)
  const type = encoded.headers.get('content-type') ?? ''
  const content = await encoded.blob()
  // Packing a long recording takes a while, in which the user may have stopped it.
  signal?.throwIfAborted()

  const id = crypto.randomUUID()
  const stop = () => void hostApi.uploads.stop(id)
  signal?.addEventListener('abort', stop)
  let isAnswered = false
  const answer = hostApi.uploads
    .start(id, { url, headers: { ...headers, 'content-type': type }, size: content.size })
    .finally(() => {
      isAnswered = true
    })
  try {
    // A server may answer before it has read everything.
    await Promise.race([answer, sendPieces(id, content, () => isAnswered)])
    const { body: text, ...init } = await answer
    return new Response(text, init)
  } catch (cause) {
    signal?.throwIfAborted()
    throw new TypeError(extractMessage(cause), { cause })
  } finally {
    signal?.removeEventListener('abort', stop)
  }
}

async function sendPieces(id: string, content: Blob, isOver: () => boolean): Promise<void> {
  for (let at = 0; at < content.size && !isOver(); at += PIECE) {
    const piece = new Uint8Array(await content.slice(at, at + PIECE).arrayBuffer())
    // That nobody takes it any more is told by the answer.
    await hostApi.uploads.add(id, piece).catch(() => {})
  }
}

function sizeOf(form: FormData): number {
  return [...form.values()].reduce((size, value) => size + (typeof value === 'string' ? value.length : value.size), 0)
}
