/**
 * An OpenAI-compatible endpoint that answers byte for byte what a test writes: for headers, keys and everything that a
 * proper server never sends. The fake llama-server speaks the protocol by itself.
 */
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

interface EndpointRequest {
  method: string
  path: string
  headers: IncomingHttpHeaders
  body: string
}

export interface ModelEndpoint {
  url: string
  requests: EndpointRequest[]
  stop(): Promise<void>
}

type Answer = (response: ServerResponse, request: EndpointRequest) => unknown

export async function startModelEndpoint(answer: Answer): Promise<ModelEndpoint> {
  const requests: EndpointRequest[] = []
  const server = createServer(async (message, response) => {
    let body = ''
    for await (const piece of message.setEncoding('utf8')) body += piece
    const request = { method: message.method ?? '', path: message.url ?? '', headers: message.headers, body }
    requests.push(request)
    await answer(response, request)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    async stop() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

/** One event of a streamed answer. */
export function chunk(delta: object, finishReason: string | null = null): string {
  return `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: finishReason }] })}\n\n`
}

/** A whole answer of that text. */
export function streamed(text: string): string {
  return `${chunk({ content: text })}${chunk({}, 'stop')}data: [DONE]\n\n`
}
