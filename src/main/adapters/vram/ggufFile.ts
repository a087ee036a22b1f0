import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { ggufEndOfBytes, parseGgufMetadata, type GgufMetadata, type GgufReader } from '../../../common/lib/vram/gguf.ts'

/** Heads are read in small steps, one for each word of a vocabulary; the file in large ones. */
const CHUNK = 256 * 1024

/** Reads no byte at or behind the limit; crossing it ends the bytes, as the end of the file does. */
function fileGgufReader(path: string, { limit = Infinity } = {}): { reader: GgufReader; close(): void } {
  const file = openSync(path, 'r')
  const size = fstatSync(file).size
  let position = 0
  let held = { start: 0, bytes: new Uint8Array() }

  function fill(length: number): void {
    const bytes = new Uint8Array(Math.min(Math.max(length, CHUNK), limit - position, size - position))
    let filled = 0
    while (filled < length) {
      const count = readSync(file, bytes, filled, bytes.length - filled, position + filled)
      if (count === 0) throw ggufEndOfBytes()
      filled += count
    }
    held = { start: position, bytes: bytes.subarray(0, filled) }
  }

  const reader: GgufReader = {
    read(length) {
      const end = position + length
      if (end > limit || end > size) throw ggufEndOfBytes()
      if (position < held.start || end > held.start + held.bytes.length) fill(length)
      const bytes = held.bytes.subarray(position - held.start, end - held.start)
      position = end
      return bytes
    },
    // Behind the limit the bytes are there, and needn't be read to be passed over.
    skip(length) {
      if (position + length > size) throw ggufEndOfBytes()
      position += length
    },
  }
  return { reader, close: () => closeSync(file) }
}

export function readGgufMetadataFromFile(
  path: string,
  { limit, allowTruncated }: { limit?: number; allowTruncated?: boolean } = {},
): GgufMetadata {
  const { reader, close } = fileGgufReader(path, { limit })
  try {
    return parseGgufMetadata(reader, { allowTruncated })
  } finally {
    close()
  }
}
