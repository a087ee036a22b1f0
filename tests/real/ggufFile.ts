/** Writes whole GGUF files: small models for tests, which llama-server loads as any other. */
import { writeFile } from 'node:fs/promises'
import { encodeGgufMetadata, type EncodeValue } from '../../src/common/lib/vram/ggufWriter.ts'

export interface Tensor {
  name: string
  /** Rows, then what is in one. */
  shape: number[]
  values: Float32Array
}

/**
 * File offsets have to be multiples of this, so it sets the room each tensor takes and the padding
 * after the header.
 */
const ALIGNMENT = 32
const FLOAT32 = 0

export async function writeGguf(
  file: string,
  metadata: Record<string, EncodeValue>,
  tensors: readonly Tensor[],
): Promise<void> {
  const head = encodeGgufMetadata(Object.entries(metadata), { tensorCount: tensors.length })
  // Offsets count from the start of the tensor data, not of the file. A tensor of 5 floats has 20
  // bytes but takes 32, so the next one is listed at 32.
  let offset = 0
  const index = tensors.map(({ name, shape, values }) => {
    const entry = describe(name, shape, offset)
    offset += aligned(values.byteLength)
    return entry
  })
  // The index goes before the data and is padded as a whole, so that offset 0 falls on an aligned
  // place.
  const front = Buffer.concat([head, ...index])
  await writeFile(
    file,
    Buffer.concat([
      padded(front),
      ...tensors.map(({ values }) => padded(new Uint8Array(values.buffer, values.byteOffset, values.byteLength))),
    ]),
  )
}

function describe(name: string, shape: number[], offset: number): Buffer {
  const text = Buffer.from(name)
  const entry = Buffer.alloc(8 + text.length + 4 + 8 * shape.length + 4 + 8)
  // The write methods give the position after what they wrote, but `copy` gives a number of bytes,
  // hence `+=` on the next line.
  let at = entry.writeBigUInt64LE(BigInt(text.length))
  at += text.copy(entry, at)
  at = entry.writeUInt32LE(shape.length, at)
  // GGUF wants the innermost dimension first: [3, 512] is written as 512, 3.
  for (const length of shape.toReversed()) at = entry.writeBigUInt64LE(BigInt(length), at)
  at = entry.writeUInt32LE(FLOAT32, at)
  entry.writeBigUInt64LE(BigInt(offset), at)
  return entry
}

const aligned = (length: number) => Math.ceil(length / ALIGNMENT) * ALIGNMENT

function padded(bytes: Uint8Array): Buffer {
  // Given a length greater than its parts, `concat` fills the rest with zeros.
  return Buffer.concat([bytes], aligned(bytes.length))
}
