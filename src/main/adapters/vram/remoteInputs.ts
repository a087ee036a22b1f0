/**
 * What the memory estimate needs to know of a model that is only on the hub, so that the user learns whether it fits before
 * paying for the download. Only the front of the file is asked for, piece by piece until the model's shape is known, and no
 * piece twice.
 */
import { bytesReader, parseGgufMetadata, type GgufMetadata } from '../../../common/lib/vram/gguf.ts'
import { archFromMetadata, archIsSettled } from '../../../common/lib/vram/modelArch.ts'
import { MIB } from '../../../common/lib/vram/units.ts'
import type { GgufArch, LlamaCppVramInputs } from '../../../common/types/models.ts'
import { parseShardName, shardName } from '../../models/shards.ts'
import { openInputsCache } from './inputsCache.ts'

/** Both are names of the catalogue, "owner/repository/path". */
interface RemoteModelRef {
  name: string
  mmproj?: string
}

interface RemoteLookupOptions {
  /** Address of the hub; asked for at each lookup, as the user can change it. */
  endpoint(): string
  cachePath: string
  token?: string
  fetchImpl?: typeof fetch
}

/** What the front of a model's file has told. */
interface Head {
  arch: GgufArch
  fileBytes: number
}

const PREFIX_LENGTHS = [MIB, 4 * MIB, 16 * MIB]
const REQUEST_TIMEOUT_MS = 20_000

export function createRemoteInputs({ endpoint, cachePath, token, fetchImpl = fetch }: RemoteLookupOptions) {
  const cache = openInputsCache(cachePath)
  const heads = new Map<string, Promise<Head | undefined>>()

  /** Nothing when the hub doesn't say enough; fails when it can't be reached. */
  async function readRemoteLlamaCppVramInputs({
    name,
    mmproj,
  }: RemoteModelRef): Promise<LlamaCppVramInputs | undefined> {
    const known = cache.get(name)
    // Without a projector's name its size stays 0, so 0 is no answer for whoever knows the name.
    if (known && (known.mmprojBytes > 0 || !mmproj)) return known
    const weights = known ?? (await readWeights(name))
    if (!weights) return undefined
    const projectorBytes = mmproj && (await remoteFileSize(mmproj))
    // Somebody else may have found it out meanwhile.
    const inputs = { ...weights, mmprojBytes: projectorBytes || (cache.get(name)?.mmprojBytes ?? 0) }
    cache.set(name, inputs)
    return inputs
  }

  async function readWeights(name: string): Promise<Omit<LlamaCppVramInputs, 'mmprojBytes'> | undefined> {
    const head = await headOf(name)
    const weightsBytes = head && (await shardedWeightsBytes(name, head.fileBytes))
    return weightsBytes === undefined ? undefined : { arch: head!.arch, weightsBytes }
  }

  /** One transfer, however many ask, and also when a request behind it fails. */
  function headOf(name: string): Promise<Head | undefined> {
    const known = heads.get(name)
    if (known) return known
    const url = resolveUrl(endpoint(), name)
    const head = url ? readHead(url) : Promise.resolve(undefined)
    heads.set(name, head)
    const forget = () => heads.delete(name)
    head.then((answer) => answer || forget(), forget)
    return head
  }

  async function readHead(url: string): Promise<Head | undefined> {
    let held = Buffer.alloc(0)
    for (const length of PREFIX_LENGTHS) {
      const piece = await readRange(url, held.length, length)
      if (!piece) return undefined
      held = Buffer.concat([held, ...piece.chunks])
      const metadata = parseFront(held)
      if (!metadata) return undefined
      if (archIsSettled(metadata)) return { arch: archFromMetadata(metadata), fileBytes: piece.fileBytes }
    }
    return undefined
  }

  /** Nothing when the server sends anything else than asked: that may well be the whole model. */
  async function readRange(url: string, start: number, end: number) {
    const response = await request(url, { headers: { range: `bytes=${start}-${end - 1}` } })
    const [, first, total] = /^bytes (\d+)-\d+\/(\d+)$/.exec(response.headers.get('content-range') ?? '') ?? []
    if (response.status !== 206 || Number(first) !== start || !Number(total) || !response.body) {
      await response.body?.cancel()
      return undefined
    }
    const chunks: Uint8Array[] = []
    let missing = end - start
    for await (const chunk of response.body) {
      missing -= chunk.length
      // Leaving the loop ends the transfer.
      if (missing < 0) return undefined
      chunks.push(chunk)
    }
    return { chunks, fileBytes: Number(total) }
  }

  /** Nothing when one shard has no size: without it a model far larger than the card would seem to fit. */
  async function shardedWeightsBytes(name: string, namedBytes: number): Promise<number | undefined> {
    const folder = name.slice(0, name.lastIndexOf('/') + 1)
    const shard = parseShardName(name.slice(folder.length))
    if (!shard) return namedBytes
    let sum = namedBytes
    for (let index = 1; index <= Number(shard.count); index += 1) {
      if (index === shard.index) continue
      const size = await remoteFileSize(folder + shardName(shard, index))
      if (!size) return undefined
      sum += size
    }
    return sum
  }

  async function remoteFileSize(name: string): Promise<number | undefined> {
    const url = resolveUrl(endpoint(), name)
    if (!url) return undefined
    const question = { method: 'HEAD', headers: { 'accept-encoding': 'identity' } }
    const first = await request(url, { ...question, redirect: 'manual' })
    // The link to a large file tells its size. What lies behind it is for downloads, and may answer nothing else.
    const linkedSize = first.headers.get('x-linked-size')
    if (linkedSize) return Number(linkedSize) || undefined
    const { ok, headers } = first.headers.has('location') ? await request(url, question) : first
    return ok ? Number(headers.get('content-length')) || undefined : undefined
  }

  function request(
    url: string,
    { headers, ...options }: { method?: string; redirect?: 'manual'; headers: Record<string, string> },
  ): Promise<Response> {
    return fetchImpl(url, {
      ...options,
      headers: { ...headers, ...(token && { authorization: `Bearer ${token}` }) },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
  }

  return { readRemoteLlamaCppVramInputs }
}

/** Nothing for a name that would leave the repository, or names no file in one. */
export function resolveUrl(endpoint: string, name: string): string | undefined {
  const segments = name.split('/')
  if (segments.length < 3 || segments.some((segment) => ['', '.', '..'].includes(segment))) return undefined
  const [owner, repository, ...path] = segments.map(encodeURIComponent)
  return `${endpoint.replace(/\/+$/, '')}/${owner}/${repository}/resolve/main/${path.join('/')}`
}

/** Nothing when these bytes begin no GGUF file. */
function parseFront(bytes: Uint8Array): GgufMetadata | undefined {
  try {
    return parseGgufMetadata(bytesReader(bytes), { allowTruncated: true })
  } catch {
    return undefined
  }
}
