/**
 * One speech server that speaks as all of them do: it answers `/audio/speech` with a hum and `/audio/transcriptions` in
 * every form that such servers have. As many of them it allows no header of the application's own when the browser asks.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { hum } from './sound.ts'

interface SpeechRequest {
  path: string
  authorization?: string
  /** The JSON of a speech request, or the form's fields; of a file its size. */
  fields: Record<string, unknown>
}

/** How the next request is answered; after it, as usual. */
type SpeechBehaviour =
  | 'verbose'
  | 'plain'
  | 'html'
  | 'no-text'
  /** Refuses once, with a reason. */
  | 'refuse'
  /** Answers only when `release` has been called. */
  | 'stall'

export interface SpeechServer {
  /** Ends in `/v1`. */
  url: string
  requests: SpeechRequest[]
  next(behaviour: SpeechBehaviour): void
  /** Until 'stall' has its request. One that is cancelled before it is here would leave 'stall' to the next. */
  stalled(): Promise<void>
  release(): void
  stop(): void
}

const TRANSCRIPT = 'What can you see from the lighthouse?'

export async function startSpeechServer({ seconds = 2 } = {}): Promise<SpeechServer> {
  const requests: SpeechRequest[] = []
  let behaviour: SpeechBehaviour | undefined
  /** Anew for each 'stall': it may be lifted before the request is there. */
  let gate = Promise.withResolvers<void>()
  let arrival = Promise.withResolvers<void>()

  const server = createServer(async (request, response) => {
    if (request.method === 'OPTIONS') return response.writeHead(405).end()
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk as Buffer)
    const body = Buffer.concat(chunks)
    const path = request.url ?? ''
    const isSpeech = path.endsWith('/audio/speech')
    const fields = isSpeech
      ? (JSON.parse(body.toString()) as Record<string, unknown>)
      : await readForm(body, request.headers['content-type'])
    requests.push({ path, authorization: request.headers.authorization, fields })
    const how = behaviour
    behaviour = undefined
    const answer = (status: number, type: string, content: string | Uint8Array) =>
      response.writeHead(status, { 'Content-Type': type }).end(content)
    const json = (content: unknown, status = 200) => answer(status, 'application/json', JSON.stringify(content))

    if (how === 'stall') {
      arrival.resolve()
      await gate.promise
    }
    if (how === 'refuse') json({ error: { message: 'The model is loading' } }, 503)
    else if (how === 'html') answer(200, 'text/html', '<html><body>Sign in to continue</body></html>')
    else if (isSpeech) answer(200, 'audio/wav', hum({ seconds }))
    else if (how === 'plain') answer(200, 'text/plain; charset=utf-8', `${TRANSCRIPT}\n`)
    else if (how === 'no-text') json({ segments: [] })
    else if (how === 'verbose')
      json({ task: 'transcribe', language: 'en', text: ` ${TRANSCRIPT}\n`, segments: [{ id: 0, text: TRANSCRIPT }] })
    else json({ text: TRANSCRIPT })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    next(how) {
      behaviour = how
      gate = Promise.withResolvers()
      arrival = Promise.withResolvers()
    },
    stalled: () => arrival.promise,
    release: () => gate.resolve(),
    stop() {
      server.closeAllConnections()
      server.close()
    },
  }
}

async function readForm(body: Buffer, type = ''): Promise<Record<string, unknown>> {
  const form = await new Response(new Uint8Array(body), { headers: { 'Content-Type': type } }).formData()
  return Object.fromEntries([...form].map(([name, value]) => [name, typeof value === 'string' ? value : value.size]))
}
