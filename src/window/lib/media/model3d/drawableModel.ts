/**
 * Looks into a 3D model before the viewer gets it. The viewer would fetch whatever addresses the file names, and make room for
 * as many points as it claims to have.
 */
import { isRecord } from '../../../../common/lib/isRecord.ts'
import { readableUrl } from '../../images/readableUrl.ts'
import { readInPieces } from '../../images/readMedia.ts'

const MAGIC = 0x46546c67
const HEAD_BYTES = 20
const BESIDE = 'https://beside.invalid'
/** A part of the model may leave out its points, which then are all zero. */
const MOST_EMPTY_POINTS = 1_000_000
const MOST_NODES = 10_000

/**
 * The address for the viewer, to be revoked once it has been drawn; fails for a model that must not be. The viewer would ask
 * for the whole file at once, and a large one is sent in pieces only.
 */
export async function drawableModelUrl(url: string): Promise<string> {
  const address = readableUrl(url)
  // The main process sends the first few megabytes: no model has a longer description.
  const response = await fetch(address, { headers: { Range: 'bytes=0-' } })
  if (!response.ok) throw new Error(`The model can't be read (${response.status})`)
  const first = await response.arrayBuffer()
  const problem = problemOf(first)
  if (problem) throw new Error(`The model isn't shown: ${problem}`)
  const next = await fetch(address, { headers: { Range: `bytes=${first.byteLength}-${first.byteLength}` } })
  return next.status === 206 ? URL.createObjectURL(await readInPieces(url)) : address
}

export function problemOf(file: ArrayBuffer): string | undefined {
  const model = descriptionIn(file)
  const listOf = (name: string) => (Array.isArray(model?.[name]) ? model[name].filter(isRecord) : [])
  if (!model) return "it can't be read"
  if ([...listOf('buffers'), ...listOf('images')].some(({ uri }) => uri !== undefined && !isInside(uri))) {
    return 'parts of it lie elsewhere'
  }
  const isEmpty = ({ bufferView, count }: Record<string, unknown>) =>
    bufferView === undefined && Number(count) > MOST_EMPTY_POINTS
  return listOf('accessors').some(isEmpty) || listOf('nodes').length > MOST_NODES ? 'it is too large' : undefined
}

/** Within the file, or beside it. */
function isInside(uri: unknown): boolean {
  const address = URL.parse(String(uri), BESIDE)
  return address?.protocol === 'data:' || address?.origin === BESIDE
}

/** A model is packed behind a head, or all text. */
function descriptionIn(file: ArrayBuffer): Record<string, unknown> | undefined {
  const head = new DataView(file)
  const isPacked = file.byteLength > HEAD_BYTES && head.getUint32(0, true) === MAGIC
  try {
    const text = isPacked ? file.slice(HEAD_BYTES, HEAD_BYTES + head.getUint32(12, true)) : file
    const model: unknown = JSON.parse(new TextDecoder().decode(text))
    return isRecord(model) ? model : undefined
  } catch {
    return undefined
  }
}
