/**
 * Serves the pages of one folder on this machine, so that an agent can open what it has built under an address. Each page
 * gets the play-test probe on its way out; the file stays as it was written. What lies elsewhere isn't served, whatever a
 * path says and wherever a link leads. Nothing is kept: a reload always shows the newest version.
 *
 * Whoever uses this computer can reach the port, also those who may not read the folder. So the server has a secret name,
 * and answers to no other. It also keeps out sites that give their own name this computer's address.
 */
import { randomBytes } from 'node:crypto'
import { open, readFile, realpath, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, extname, join, resolve } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { pathInside } from '../../kernel/files/folderPaths.ts'
import { injectProbe } from './probe.ts'
import { PROBE_PATH, PROBE_SCRIPT } from './probeScript.ts'

export interface PreviewServer {
  /** With its slash at the end. */
  baseUrl: string
  close(): void
}

/** Browsers and others find whatever ends in "localhost" on this computer. */
const ADDRESS = /^http:\/\/preview-[0-9a-f]{32}\.localhost(?::\d+)?(?=\/|$)/i
const TEXT = 'text/plain; charset=utf-8'
const SCRIPT = 'text/javascript; charset=utf-8'
const CONTENT_TYPES: Record<string, string | undefined> = {
  '.html': 'text/html; charset=utf-8',
  '.htm': 'text/html; charset=utf-8',
  '.js': SCRIPT,
  '.mjs': SCRIPT,
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.wasm': 'application/wasm',
  '.txt': TEXT,
  '.mp4': 'video/mp4',
  '.glb': 'model/gltf-binary',
}

/**
 * For the name of a file, and for an address of this server or an earlier one, which an agent may have kept in mind.
 * Nothing for addresses elsewhere.
 */
export function pathOnPreviewServer(url: string): string | undefined {
  const path = url.replace(ADDRESS, '')
  return /^[a-z][a-z0-9+.-]*:/i.test(path) ? undefined : `./${path.replace(/^\/+/, '')}`
}

/** Rejects when it can't listen. `warn` hears of files that can't be read. */
export async function startPreviewServer(folder: string, warn: (message: string) => void): Promise<PreviewServer> {
  const root = await realpath(folder)
  // An import at the top would load Node's whole HTTP client, which takes 30 ms of every start.
  const { createServer } = process.getBuiltinModule('node:http')
  const name = `preview-${randomBytes(16).toString('hex')}.localhost`
  const server = createServer((request, response) => {
    answer(request, response).catch(() => {
      if (response.headersSent) response.destroy()
      else refuse(response, 500, 'Internal Server Error')
    })
  })

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url = '/', headers } = request
    if (headers.host?.replace(/:\d+$/, '') !== name) return refuse(response, 403, 'Forbidden')
    if (method !== 'GET' && method !== 'HEAD') return refuse(response, 405, 'Method Not Allowed')
    const path = decodeURIComponent(url.replace(/[?#].*$/s, ''))
    if (path === PROBE_PATH) return send(response, SCRIPT, PROBE_SCRIPT)
    const named = resolve(root, `.${path}`)
    if (named !== root && !pathInside(root, named)) return refuse(response, 403, 'Forbidden')
    const file = await findFile(named)
    if (!file) {
      // Browsers ask for it by themselves, and an agent would try to mend what stands in the console.
      return path === '/favicon.ico' ? void response.writeHead(204).end() : refuse(response, 404, 'Not Found')
    }
    if (!pathInside(root, await realpath(file))) return refuse(response, 403, 'Forbidden')
    const type = CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
    try {
      if (type === CONTENT_TYPES['.html']) send(response, type, injectProbe(await readFile(file, 'utf8')))
      else await sendFile(response, type, file)
    } catch (error) {
      // The browser has gone on to another page.
      if (response.destroyed && hasErrorCode(error, 'ERR_STREAM_PREMATURE_CLOSE')) return
      warn(`preview server cannot read ${file}: ${error}`)
      if (response.headersSent) return void response.destroy()
      const reason = type === CONTENT_TYPES['.html'] ? '' : ` (${codeOf(error) ?? 'read failed'})`
      refuse(response, 500, `Cannot read ${basename(file)}${reason}`, { 'Content-Type': TEXT })
    }
  }

  await new Promise<void>((started, failed) => {
    server.once('error', failed)
    server.listen(0, '127.0.0.1', started)
  })
  server.on('error', (error) => warn(`preview server: ${error}`))
  const { port } = server.address() as AddressInfo
  return {
    baseUrl: `http://${name}:${port}/`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

/** Of a folder its first page. Pipes and devices would never end. */
async function findFile(path: string): Promise<string | undefined> {
  for (const candidate of [path, join(path, 'index.html')]) {
    const found = await stat(candidate).catch(() => undefined)
    if (found?.isFile()) return candidate
    if (!found?.isDirectory()) return undefined
  }
  return undefined
}

function send(response: ServerResponse, type: string, text: string): void {
  const body = Buffer.from(text)
  response.writeHead(200, headersOf(type, body.length)).end(response.req.method === 'HEAD' ? undefined : body)
}

/** Size and content are those of one opened file: an agent may write it anew at any moment. */
async function sendFile(response: ServerResponse, type: string, path: string): Promise<void> {
  if (response.req.method === 'HEAD') {
    response.writeHead(200, headersOf(type, (await stat(path)).size)).end()
    return
  }
  await using file = await open(path)
  const { size } = await file.stat()
  response.writeHead(200, headersOf(type, size))
  if (size === 0) return void response.end()
  const content = file.createReadStream({ start: 0, end: size - 1, autoClose: false })
  await pipeline(content, response, { end: false })
  if (content.bytesRead < size) throw new Error('it became shorter')
  response.end()
}

function headersOf(type: string, length: number): Record<string, string | number> {
  return { 'Content-Type': type, 'Content-Length': length, 'Cache-Control': 'no-store' }
}

function refuse(response: ServerResponse, status: number, text: string, headers = {}): void {
  response.writeHead(status, headers).end(text)
}

function codeOf(error: unknown): string | undefined {
  return error instanceof Error && isRecord(error) && typeof error.code === 'string' ? error.code : undefined
}
