/** The model hub as readers of GGUF heads see it: files of many gigabytes of which only the front is more than zeros. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

export interface HubFile {
  size: number
  front?: Uint8Array
  /** Lies behind a link, as large files do. */
  linked?: boolean
  /** Sends the whole file whatever was asked. */
  ignoresRanges?: boolean
  status?: number
}

interface GgufHub {
  endpoint: string
  /** "GET /path 0-1023", "HEAD /path", in order. */
  requests: string[]
  /** Bytes of bodies that left the server. */
  sent(): number
  authorizations: Set<string | undefined>
}

/** Files by "owner/repository/path"; it ends with the test. */
export async function startGgufHub(files: Record<string, HubFile>): Promise<GgufHub> {
  const requests: string[] = []
  const authorizations = new Set<string | undefined>()
  let sent = 0

  function answer(request: IncomingMessage, response: ServerResponse) {
    const path = decodeURIComponent(request.url!)
    const range = /^bytes=(\d+)-(\d+)$/.exec(request.headers.range ?? '')
    const file = files[path.replace('/blob/', '/').replace('/resolve/main/', '/').slice(1)]
    if (!path.startsWith('/blob/')) {
      requests.push([request.method, path, ...(range ? [`${range[1]}-${range[2]}`] : [])].join(' '))
      authorizations.add(request.headers.authorization)
    }
    if (!file || file.status) return void response.writeHead(file?.status ?? 404).end()
    if (file.linked && !path.startsWith('/blob/')) {
      const location = `/blob${path.replace('/resolve/main/', '/')}`
      return void response.writeHead(302, { location, 'x-linked-size': file.size }).end()
    }
    if (request.method === 'HEAD') {
      // The address of stored content is signed for its download alone.
      return void response.writeHead(file.linked ? 403 : 200, { 'content-length': file.linked ? 0 : file.size }).end()
    }
    if (file.ignoresRanges || !range) return sendWhole(response, file.size)
    const [first, last] = [Number(range[1]), Math.min(Number(range[2]), file.size - 1)]
    const body = Buffer.alloc(last - first + 1)
    body.set((file.front ?? new Uint8Array()).subarray(first, last + 1))
    sent += body.length
    response
      .writeHead(206, { 'content-range': `bytes ${first}-${last}/${file.size}`, 'content-length': body.length })
      .end(body)
  }

  /** As fast as the other side takes it, and no further than it wants. */
  function sendWhole(response: ServerResponse, size: number) {
    response.writeHead(200, { 'content-length': size })
    const piece = Buffer.alloc(65536)
    const more = () => {
      while (!response.destroyed && sent < size) {
        sent += piece.length
        if (!response.write(piece)) return void response.once('drain', more)
      }
    }
    more()
  }

  const server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const { port } = server.address() as AddressInfo
  return { endpoint: `http://127.0.0.1:${port}`, requests, sent: () => sent, authorizations }
}
