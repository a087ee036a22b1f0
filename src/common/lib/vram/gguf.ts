/**
 * Reads the head of a GGUF model file: the key/value pairs that describe the model, and nothing behind them. A head may be
 * cut short, since callers hold only the first part of a file; a tolerant parse then gives what stood before the cut. The
 * numbers in a file are never trusted: nothing is allocated by a count or length that the file merely claims.
 */

/** The bytes that a head is read from. Both operations raise the end-of-bytes error when the bytes run out. */
export interface GgufReader {
  /** Exactly this many bytes. */
  read(length: number): Uint8Array
  skip(length: number): void
}

export type GgufScalar = number | string | boolean | number[] | boolean[]

export interface GgufMetadata {
  version: number
  tensorCount: number
  architecture?: string
  vocabSize?: number
  values: Map<string, GgufScalar>
  /** A tolerant parse ran out of bytes; `values` holds the pairs before the cut. */
  truncated: boolean
}

const GGUF_EOF_MESSAGE = 'Unexpected EOF in GGUF header'
export const GGUF_MAGIC = 0x46554747
const TOKENS_KEY = 'tokenizer.ggml.tokens'

/** The codes by which the file names the types of its values. */
export const GgufType = {
  Uint8: 0,
  Int8: 1,
  Uint16: 2,
  Int16: 3,
  Uint32: 4,
  Int32: 5,
  Float32: 6,
  Bool: 7,
  String: 8,
  Array: 9,
  Uint64: 10,
  Int64: 11,
  Float64: 12,
} as const

interface FixedType {
  width: number
  decode(view: DataView): number | boolean
}

const fixedTypes = new Map<number, FixedType>([
  [GgufType.Uint8, { width: 1, decode: (view) => view.getUint8(0) }],
  [GgufType.Int8, { width: 1, decode: (view) => view.getInt8(0) }],
  [GgufType.Uint16, { width: 2, decode: (view) => view.getUint16(0, true) }],
  [GgufType.Int16, { width: 2, decode: (view) => view.getInt16(0, true) }],
  [GgufType.Uint32, { width: 4, decode: (view) => view.getUint32(0, true) }],
  [GgufType.Int32, { width: 4, decode: (view) => view.getInt32(0, true) }],
  [GgufType.Float32, { width: 4, decode: (view) => view.getFloat32(0, true) }],
  [GgufType.Bool, { width: 1, decode: (view) => view.getUint8(0) !== 0 }],
  [GgufType.Uint64, { width: 8, decode: (view) => exact(view.getUint32(0, true), view.getUint32(4, true)) }],
  [GgufType.Int64, { width: 8, decode: (view) => Number(view.getBigInt64(0, true)) }],
  [GgufType.Float64, { width: 8, decode: (view) => view.getFloat64(0, true) }],
])

/** Far more than any value that describes a model; only a damaged file claims more. */
const LONGEST_VALUE = 16 * 1024 ** 2
const DEEPEST_ARRAY = 8
/** The longest vocabulary has a quarter of a million words, and twice as many rules to join them. */
const LONGEST_LIST = 1_000_000
const MOST_READS = 1_200_000
/** Each costs several reads, and models have a few dozen. */
const MOST_PAIRS = 10_000
const MOST_LISTS_IN_A_LIST = 10_000

const text = new TextDecoder('utf-8', { ignoreBOM: true })

export function ggufEndOfBytes(): Error {
  return new Error(GGUF_EOF_MESSAGE)
}

function isGgufTruncation(error: unknown): boolean {
  return error instanceof Error && error.message === GGUF_EOF_MESSAGE
}

export function bytesReader(bytes: Uint8Array): GgufReader {
  let position = 0
  function move(length: number): number {
    if (length > bytes.length - position) throw ggufEndOfBytes()
    const start = position
    position += length
    return start
  }
  return {
    read(length) {
      const start = move(length)
      return bytes.subarray(start, start + length)
    },
    skip: move,
  }
}

export function parseGgufMetadata(source: GgufReader, { allowTruncated = false } = {}): GgufMetadata {
  const reader = withEnd(source)
  if (readNumber(reader, GgufType.Uint32) !== GGUF_MAGIC) throw new Error('Not a GGUF file')
  const version = readNumber(reader, GgufType.Uint32)
  if (version < 2) throw new Error(`Unsupported GGUF version ${version}`)
  const tensorCount = readNumber(reader, GgufType.Uint64)
  const pairCount = readNumber(reader, GgufType.Uint64)
  if (pairCount > MOST_PAIRS) throw new Error(`A GGUF head of ${pairCount} values describes no model`)

  const values: GgufMetadata['values'] = new Map()
  let tokenCount: number | undefined
  let truncated = false
  try {
    for (let pair = 0; pair < pairCount; pair += 1) {
      const key = readText(reader)
      const type = readNumber(reader, GgufType.Uint32)
      if (key === TOKENS_KEY && type === GgufType.Array) {
        // The bulk of the head: only the number of tokens matters, also when the cut falls among them.
        const tokens = readArrayHead(reader)
        tokenCount = tokens.count
        skipElements(reader, tokens)
        continue
      }
      const value = readValue(reader, type)
      if (value !== undefined) values.set(key, value)
    }
  } catch (error) {
    if (!allowTruncated || !isGgufTruncation(error)) throw error
    truncated = true
  }

  const architecture = values.get('general.architecture')
  const metadata: GgufMetadata = { version, tensorCount, values, truncated }
  if (typeof architecture === 'string') metadata.architecture = architecture
  const statedSize = metadata.architecture === undefined ? undefined : values.get(`${metadata.architecture}.vocab_size`)
  const vocabSize = typeof statedSize === 'number' ? statedSize : tokenCount
  if (vocabSize !== undefined) metadata.vocabSize = vocabSize
  return metadata
}

export function parseGgufMetadataBytes(bytes: Uint8Array): GgufMetadata {
  return parseGgufMetadata(bytesReader(bytes))
}

/** A file can hold small values for ever, and whoever reads its head waits for them. */
function withEnd({ read, skip }: GgufReader): GgufReader {
  let reads = 0
  return {
    read(length) {
      reads += 1
      if (reads > MOST_READS) throw new Error('A GGUF head of millions of values describes no model')
      return read(length)
    },
    skip,
  }
}

/** Nothing for an array that no estimate needs; it is passed over. */
function readValue(reader: GgufReader, type: number): GgufScalar | undefined {
  if (type === GgufType.String) return readText(reader)
  if (type !== GgufType.Array) return readFixed(reader, type)
  const array = readArrayHead(reader)
  if (array.type === GgufType.Bool) return [...readBytes(reader, array.count)].map((byte) => byte !== 0)
  if (array.type === GgufType.Uint32 || array.type === GgufType.Int32) return readNumbers(reader, array)
  skipElements(reader, array)
  return undefined
}

interface ArrayHead {
  type: number
  count: number
}

function readArrayHead(reader: GgufReader): ArrayHead {
  return { type: readNumber(reader, GgufType.Uint32), count: readNumber(reader, GgufType.Uint64) }
}

function readNumbers(reader: GgufReader, { type, count }: ArrayHead): number[] {
  const bytes = readBytes(reader, count * 4)
  const view = viewOf(bytes)
  return Array.from({ length: count }, (_, index) =>
    type === GgufType.Int32 ? view.getInt32(index * 4, true) : view.getUint32(index * 4, true),
  )
}

function skipElements(reader: GgufReader, { type, count }: ArrayHead, depth = 1): void {
  const fixed = fixedTypes.get(type)
  if (fixed) return reader.skip(fixed.width * count)
  if (depth > DEEPEST_ARRAY) throw new Error('GGUF arrays are nested too deeply')
  // Read one by one.
  if (count > (type === GgufType.Array ? MOST_LISTS_IN_A_LIST : LONGEST_LIST))
    throw new Error(`A GGUF list of ${count} entries describes no model`)
  for (let element = 0; element < count; element += 1) {
    if (type === GgufType.String) reader.skip(readNumber(reader, GgufType.Uint64))
    else if (type === GgufType.Array) skipElements(reader, readArrayHead(reader), depth + 1)
    else throw unknownType(type)
  }
}

function readText(reader: GgufReader): string {
  return text.decode(readBytes(reader, readNumber(reader, GgufType.Uint64)))
}

function readNumber(reader: GgufReader, type: number): number {
  return Number(readFixed(reader, type))
}

function readFixed(reader: GgufReader, type: number): number | boolean {
  const fixed = fixedTypes.get(type)
  if (!fixed) throw unknownType(type)
  return fixed.decode(viewOf(reader.read(fixed.width)))
}

function readBytes(reader: GgufReader, length: number): Uint8Array {
  if (length > LONGEST_VALUE) throw new Error(`A GGUF value of ${length} bytes describes no model`)
  return reader.read(length)
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

function unknownType(code: number): Error {
  return new Error(`Unknown GGUF value type ${code}`)
}

function exact(low: number, high: number): number {
  const value = high * 2 ** 32 + low
  if (value > Number.MAX_SAFE_INTEGER) throw new Error('A GGUF integer exceeds the largest exact integer')
  return value
}
