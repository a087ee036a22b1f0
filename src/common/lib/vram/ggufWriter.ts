/** Writes the head of a GGUF file, up to its tensors: sample models for tests and tools. */
import { GGUF_MAGIC, GgufType } from './gguf.ts'

/**
 * Turns typed key/value pairs into the bytes of a GGUF head: magic, version, tensor count, pair
 * count, then the pairs in the order given. The type named in each value selects both the type
 * code and the encoding, so callers choose the width themselves. Small helpers each return a byte
 * array, and these are joined at the end. Duplicate keys, odd versions and a tensor count without
 * tensors are written as they are, which lets tests build unusual heads.
 */
export type EncodeValue =
  | { type: 'u32' | 'u64' | 'i32' | 'f32'; value: number }
  | { type: 'string'; value: string }
  | { type: 'bool'; value: boolean }
  | { type: 'u32[]' | 'i32[]' | 'f32[]'; value: number[] }
  | { type: 'bool[]'; value: boolean[] }
  | { type: 'string[]'; value: string[] }

export function encodeGgufMetadata(
  pairs: readonly (readonly [key: string, value: EncodeValue])[],
  { version = 3, tensorCount = 0 } = {},
): Uint8Array {
  return joined([
    u32(GGUF_MAGIC),
    u32(version),
    u64(tensorCount),
    u64(pairs.length),
    ...pairs.flatMap(([key, value]) => [string(key), ...encode(value)]),
  ])
}

function encode(value: EncodeValue): Uint8Array[] {
  switch (value.type) {
    case 'u32':
      return [u32(GgufType.Uint32), u32(value.value)]
    case 'u64':
      return [u32(GgufType.Uint64), u64(value.value)]
    // Setting a negative number as unsigned wraps it modulo 2 ** 32: -3 becomes 0xfffffffd, the
    // same bits that a signed read turns back into -3.
    case 'i32':
      return [u32(GgufType.Int32), u32(value.value)]
    case 'f32':
      return [u32(GgufType.Float32), f32(value.value)]
    case 'string':
      return [u32(GgufType.String), string(value.value)]
    case 'bool':
      return [u32(GgufType.Bool), bool(value.value)]
    case 'u32[]':
      return list(GgufType.Uint32, value.value.map(u32))
    case 'i32[]':
      return list(GgufType.Int32, value.value.map(u32))
    case 'f32[]':
      return list(GgufType.Float32, value.value.map(f32))
    case 'bool[]':
      return list(GgufType.Bool, value.value.map(bool))
    case 'string[]':
      return list(GgufType.String, value.value.map(string))
  }
}

/**
 * The element type is written once for the whole list, so elements must come without a code of
 * their own; strings still carry their lengths.
 */
function list(elementType: number, elements: Uint8Array[]): Uint8Array[] {
  return [u32(GgufType.Array), u32(elementType), u64(elements.length), ...elements]
}

function u32(value: number): Uint8Array {
  const bytes = new Uint8Array(4)
  new DataView(bytes.buffer).setUint32(0, value, true)
  return bytes
}

function u64(value: number): Uint8Array {
  // BigInt throws on a fraction, so only whole numbers can be written here.
  const bytes = new Uint8Array(8)
  new DataView(bytes.buffer).setBigUint64(0, BigInt(value), true)
  return bytes
}

function f32(value: number): Uint8Array {
  return new Uint8Array(Float32Array.of(value).buffer)
}

function bool(value: boolean): Uint8Array {
  return Uint8Array.of(value ? 1 : 0)
}

function string(value: string): Uint8Array {
  // The length counts UTF-8 bytes, not characters: 'ä' is written with a length of 2.
  const bytes = new TextEncoder().encode(value)
  return joined([u64(bytes.length), bytes])
}

function joined(parts: Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let position = 0
  for (const part of parts) {
    whole.set(part, position)
    position += part.length
  }
  return whole
}
