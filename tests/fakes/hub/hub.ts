/**
 * A small model hub on loopback: it lists repositories, guards the gated ones, and redirects downloads of large files
 * to a storage server of its own, as the real hub does. A test gives it repositories and says which files misbehave.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as sleep } from 'node:timers/promises'

export interface FakeRepository {
  /** By path: a text is a small file; a number is a large file of so many bytes. */
  files: Record<string, string | number>
  /** Everybody sees what it holds, and only `tokens.member` may download it. */
  gated?: boolean
  /** Only `tokens.member` knows of it. */
  private?: boolean
  /** Lists names without sizes and checksums, as some mirrors do. */
  namesOnly?: boolean
}

export interface FileBehaviour {
  /** The connection breaks at these places of the file, each time once. */
  breakAt?: number[]
  /** Nothing comes after this place any more, and the connection stays open. */
  stallAt?: number
  /** Nothing comes after this place before the test says so. */
  pause?: { at: number; until: Promise<unknown> }
  /** Of each connection. */
  bytesPerSecond?: number
  /** More of them at a time are refused. */
  connections?: number
  /** How many milliseconds the hub takes to say where the file is. */
  delay?: number
  /** The size that the listing tells. */
  announcedSize?: number
  /** Sends another first byte. */
  damaged?: boolean
  ignoresRange?: boolean
  /** The download is answered with this status instead. */
  status?: number
  /** Something on the way, such as the sign-in of a public network, answers with a page of its own. */
  page?: string
}

interface HubRequest {
  server: 'hub' | 'storage'
  method: string
  path: string
  range?: string
  authorization?: string
}

export interface FakeHub {
  /** What HF_ENDPOINT or the setting `huggingfaceEndpoint` takes. */
  url: string
  /** In the order of their arrival. */
  requests: HubRequest[]
  /** The large files that are being sent just now, as "owner/name/path". */
  sending: string[]
  /** Replaces the behaviour of "owner/name/path"; without one the file behaves well again. */
  behave(file: string, behaviour?: FileBehaviour): void
  content(file: string): Buffer
  stop(): void
}

/** `member` may have everything, `stranger` only what is open to all. Any other token is refused everywhere. */
export const tokens = { member: 'hf_member', stranger: 'hf_stranger' }

/** Large files repeat this block. Its odd length shows when a download goes on at a wrong place. */
const block = Buffer.alloc(1_048_573)
for (let index = 0, state = 1; index < block.length; index++) {
  state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
  block[index] = state >>> 16
}
// As weights do, it begins with the length of their description.
block.writeBigUInt64LE(2n)

function sizeOf(content: string | number): number {
  return typeof content === 'number' ? content : Buffer.byteLength(content)
}

function* piecesOf(content: string | number, start = 0, end = sizeOf(content), length = 256 * 1024): Generator<Buffer> {
  const source = typeof content === 'string' ? Buffer.from(content) : block
  for (let at = start; at < end;) {
    const piece = source.subarray(at % source.length, (at % source.length) + Math.min(end - at, length))
    yield piece
    at += piece.length
  }
}

export async function startHub(repositories: Record<string, FakeRepository>): Promise<FakeHub> {
  const behaviours = new Map<string, FileBehaviour>()
  const requests: HubRequest[] = []
  const sending: string[] = []

  const note = (server: HubRequest['server'], { method, url, headers }: IncomingMessage) =>
    requests.push({
      server,
      method: method!,
      path: pathOf(url!),
      ...(headers.range && { range: headers.range }),
      ...(headers.authorization && { authorization: headers.authorization }),
    })

  const fileAt = (path: string) => {
    const [owner, name, ...rest] = path.split('/')
    return repositories[`${owner}/${name}`]?.files[rest.join('/')]
  }

  const storage = await listen(async (request, response) => {
    note('storage', request)
    const file = pathOf(request.url!).slice(1)
    sending.push(file)
    response.once('close', () => void sending.splice(sending.indexOf(file), 1))
    const behaviour = behaviours.get(file)
    if (sending.filter((each) => each === file).length > (behaviour?.connections ?? Infinity))
      return response.writeHead(429).end()
    await sendFile(request, response, fileAt(file)!, behaviour)
  })

  const hub = await listen(async (request, response) => {
    note('hub', request)
    const refuse = (status: number, code: string) => response.writeHead(status, { 'x-error-code': code }).end(code)
    const path = pathOf(request.url!)
    if (path.startsWith('/api/organizations/'))
      return path.includes('/ggml-org/') ? response.end('{}') : refuse(404, 'OrganizationNotFound')
    const [, id, rest] =
      /^(?:\/api\/models)?\/([^/]+\/[^/]+)(?:\/(?:revision|resolve)\/[^/]+\/?(.*))?$/.exec(path) ?? []
    const token = request.headers.authorization?.replace('Bearer ', '')
    if (token && !Object.values(tokens).includes(token)) return refuse(401, 'InvalidToken')
    const isMember = token === tokens.member
    const repository = repositories[id ?? '']
    if (!id || !repository || (repository.private && !isMember)) return refuse(token ? 404 : 401, 'RepoNotFound')
    if (path.startsWith('/api/models/')) return sendJson(response, describe(id, repository, behaviours))

    const content = repository.files[rest!]
    if (repository.gated && !isMember) return refuse(token ? 403 : 401, 'GatedRepo')
    if (content === undefined) return refuse(404, 'EntryNotFound')
    if (typeof content === 'string') return sendFile(request, response, content, behaviours.get(`${id}/${rest}`))
    await sleep(behaviours.get(`${id}/${rest}`)?.delay ?? 0)
    const location = `${storage.url}/${id}/${rest}?signature=1`
    response.writeHead(302, { location, 'x-linked-size': content }).end()
  })

  return {
    url: hub.url,
    requests,
    sending,
    behave: (file, behaviour) =>
      void (behaviour
        ? behaviours.set(file, { ...behaviour, breakAt: [...(behaviour.breakAt ?? [])] })
        : behaviours.delete(file)),
    content: (file) => Buffer.concat([...piecesOf(fileAt(file)!)]),
    stop: () => [hub, storage].forEach((server) => server.stop()),
  }
}

function describe(id: string, { files, gated, namesOnly }: FakeRepository, behaviours: Map<string, FileBehaviour>) {
  const siblings = Object.entries(files).map(([rfilename, content]) => {
    if (namesOnly) return { rfilename }
    const size = behaviours.get(`${id}/${rfilename}`)?.announcedSize ?? sizeOf(content)
    if (typeof content === 'number') return { rfilename, size, lfs: { sha256: hash('sha256', '', content), size } }
    return { rfilename, size, blobId: hash('sha1', `blob ${size}\0`, content) }
  })
  return { id, sha: createHash('sha1').update(id).digest('hex'), gated: gated ? 'manual' : false, siblings }
}

function hash(algorithm: string, prefix: string, content: string | number): string {
  const digest = createHash(algorithm).update(prefix)
  for (const piece of piecesOf(content)) digest.update(piece)
  return digest.digest('hex')
}

async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  content: string | number,
  { breakAt = [], stallAt: stall, pause, bytesPerSecond, damaged, ignoresRange, status, page }: FileBehaviour = {},
) {
  if (status) return response.writeHead(status).end()
  if (page) return response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(page)
  const size = sizeOf(content)
  const [, from, to] = (!ignoresRange && /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '')) || []
  const start = Number(from ?? 0)
  const end = to ? Math.min(Number(to) + 1, size) : size
  const stallAt = stall === undefined ? undefined : Math.max(stall, start)
  if (from && start >= size) return response.writeHead(416, { 'content-range': `bytes */${size}` }).end()
  response.writeHead(from ? 206 : 200, {
    'content-length': end - start,
    ...(from && { 'content-range': `bytes ${start}-${end - 1}/${size}` }),
  })
  if (request.method === 'HEAD') return response.end()

  async function* pieces() {
    let at = start
    for (const whole of piecesOf(content, start, end, bytesPerSecond && Math.ceil(bytesPerSecond / 20))) {
      if (pause && at >= pause.at) await pause.until
      const limit = Math.min(...[...breakAt, stallAt ?? Infinity].filter((place) => place >= at))
      const piece = Buffer.from(whole.subarray(0, limit - at))
      if (damaged && at === 0) piece[0]! ^= 1
      at += piece.length
      yield piece
      if (bytesPerSecond) await sleep((piece.length / bytesPerSecond) * 1000)
      if (piece.length === whole.length && at !== limit) continue
      if (at === stallAt) await new Promise(() => {})
      breakAt.splice(breakAt.indexOf(at), 1)
      throw new Error('The connection breaks here')
    }
  }
  // Whoever asked may have gone; either way the connection ends.
  await pipeline(Readable.from(pieces()), response).catch(() => response.destroy())
}

const pathOf = (url: string) => decodeURIComponent(new URL(url, 'http://hub').pathname)

function sendJson(response: ServerResponse, answer: unknown) {
  response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer))
}

async function listen(listener: RequestListener) {
  const server = createServer(listener)
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stop: () => {
      server.close()
      server.closeAllConnections()
    },
  }
}
