/**
 * Writes the answer to a request into a file. A network that goes away in the middle costs only the wait: the download goes on
 * where it broke off, or begins anew where the server can't do that.
 */
import { open, type FileHandle } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'

export interface DownloadWatch {
  signal?: AbortSignal
  /** Called as the file grows; the total is unknown when the server doesn't tell it. */
  onProgress?(received: number, total: number | undefined): void
  pause?(ms: number): Promise<unknown>
}

/** Before the tries while nothing comes: at first none, half a minute altogether. */
const PAUSES_MS = [0, 1000, 2000, 4000, 8000, 16_000]
/** A connection over a network that has gone looks as if it were only slow. */
const LONGEST_SILENCE_MS = 30_000

/** `url` is what was asked for: where it led to may be valid for a moment only. */
export async function saveResponse(
  url: string,
  first: Response,
  target: string,
  { signal, onProgress, pause = (ms) => delay(ms, undefined, { signal }) }: DownloadWatch = {},
): Promise<void> {
  const length = first.headers.get('content-length')
  const total = length === null ? undefined : Number(length)
  const version = first.headers.get('etag') ?? first.headers.get('last-modified')
  const file = await open(target, 'w')
  let received = 0

  /** Answers why it broke off; nothing at the end. */
  async function receive(response: Response): Promise<unknown> {
    try {
      for await (const piece of piecesOf(response)) {
        await writeAll(file, piece, received)
        received += piece.length
        onProgress?.(received, total)
      }
    } catch (error) {
      // So the web client calls what happens to a connection; a full disk has another name.
      if (signal?.aborted || !(error instanceof TypeError)) throw error
      return error
    }
    return total === undefined || received >= total
      ? undefined
      : new Error(`download truncated (${received} of ${total} bytes)`)
  }

  async function goOn(): Promise<Response> {
    const range = { range: `bytes=${received}-`, ...(version && { 'if-range': version }) }
    const response = await fetch(url, { cache: 'no-store', headers: received > 0 ? range : {}, signal })
    if (first.url.startsWith('https:') && !response.url.startsWith('https:'))
      throw new Error(`${url} is no longer safe`)
    const isRest = response.headers.get('content-range')?.startsWith(`bytes ${received}-`)
    if (response.status === 200 || (response.status === 206 && isRest)) {
      if (response.status === 200) received = 0
      return response
    }
    await response.body?.cancel()
    throw new Error(response.statusText || `status ${response.status}`)
  }

  try {
    let reason = await receive(first)
    for (let tries = 0; reason;) {
      if (tries === PAUSES_MS.length) throw reason
      await pause(PAUSES_MS[tries]!)
      tries += 1
      const before = received
      try {
        reason = await receive(await goOn())
      } catch (error) {
        if (signal?.aborted || !(error instanceof TypeError)) throw error
        reason = error
      }
      if (received > before) tries = 0
    }
    await file.truncate(received)
  } finally {
    await file.close()
  }
}

async function* piecesOf(response: Response): AsyncGenerator<Uint8Array> {
  const reader = response.body!.getReader()
  let isSilent = false
  const timer = setTimeout(() => {
    isSilent = true
    void reader.cancel().catch(() => undefined)
  }, LONGEST_SILENCE_MS)
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (isSilent) throw new TypeError('The server has fallen silent')
      if (done) return
      timer.refresh()
      yield value
    }
  } finally {
    clearTimeout(timer)
    void reader.cancel().catch(() => undefined)
  }
}

async function writeAll(file: FileHandle, piece: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < piece.length;) {
    const { bytesWritten } = await file.write(piece, done, piece.length - done, position + done)
    done += bytesWritten
  }
}
