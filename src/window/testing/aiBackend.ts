/**
 * The model service as the window meets it. Lookups answer what the test says; a download stays open for the test to
 * write to.
 */
import { flushPromises } from '@vue/test-utils'
import { vi } from 'vitest'
import type { DownloadModelParam } from '../../common/types/media.ts'

export interface FakeAiBackend {
  /** Where they went and what was sent, in order. */
  requests: { address: string; path: string; body: unknown; headers: Record<string, string> }[]
  pathsAsked(): string[]
  /** Writes records to the download that runs. */
  say(...records: object[]): Promise<void>
  /** Writes raw bytes. */
  write(bytes: Uint8Array): void
  /** The service breaks the download off. */
  end(): void
}

/** Lookups send a list, the others a record with one. */
type Sent = DownloadModelParam[] & { data: DownloadModelParam[] }
type Answers = Record<string, (body: Sent) => unknown>

/** Takes the place of `fetch`. An answer may be a whole `Response`; a path without one answers 404. */
export function fakeAiBackend(answers: Answers = {}): FakeAiBackend {
  const requests: FakeAiBackend['requests'] = []
  let stream: ReadableStreamDefaultController<Uint8Array> | undefined

  function openDownload(signal: AbortSignal | null | undefined): Response {
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        stream = controller
        signal?.addEventListener('abort', () => controller.error(signal.reason))
      },
    })
    return new Response(body)
  }

  vi.stubGlobal('fetch', async (address: string | URL, { body, headers, signal }: RequestInit = {}) => {
    signal?.throwIfAborted()
    const { pathname } = new URL(address)
    const sent = typeof body === 'string' ? JSON.parse(body) : undefined
    const named = [...new Headers(headers)].map(([name, value]) => [name.toLowerCase(), value])
    requests.push({ address: String(address), path: pathname, body: sent, headers: Object.fromEntries(named) })
    if (pathname === '/api/downloadModel' && !answers[pathname]) return openDownload(signal)
    const answer = answers[pathname]?.(sent)
    if (answer instanceof Response) return answer
    return answer === undefined
      ? new Response('{}', { status: pathname === '/api/stopDownloadModel' ? 200 : 404 })
      : Response.json(answer)
  })

  const write = (bytes: Uint8Array) => stream?.enqueue(bytes)
  return {
    requests,
    pathsAsked: () => requests.map(({ path }) => path),
    write,
    async say(...records) {
      for (const record of records) write(new TextEncoder().encode(`data:${JSON.stringify(record)}\0`))
      await flushPromises()
    },
    end: () => stream?.close(),
  }
}
