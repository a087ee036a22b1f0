/**
 * Writes a mask as a PNG of one bit a pixel, whose second colour is transparent: what is painted. A canvas would write four
 * bytes a pixel, which takes seconds on a large photo.
 */
import { zlibSync } from 'fflate'
import type { Mask } from '../masks/mask.ts'

const SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]
/** One bit a pixel, which names a colour of the palette. */
const ONE_BIT_PALETTE = [1, 3, 0, 0, 0]
const PALETTE = Uint8Array.of(0, 0, 0, 255, 255, 255)
const OPACITY = Uint8Array.of(255, 0)

export function encodeMask(mask: Mask): Blob {
  const header = new DataView(new ArrayBuffer(13))
  header.setUint32(0, mask.width)
  header.setUint32(4, mask.height)
  ONE_BIT_PALETTE.forEach((value, at) => header.setUint8(8 + at, value))
  return new Blob(
    [
      Uint8Array.from(SIGNATURE),
      ...chunk('IHDR', new Uint8Array(header.buffer)),
      ...chunk('PLTE', PALETTE),
      ...chunk('tRNS', OPACITY),
      ...chunk('IDAT', zlibSync(packRows(mask), { level: 1 }) as Uint8Array<ArrayBuffer>),
      ...chunk('IEND', new Uint8Array()),
    ],
    { type: 'image/png' },
  )
}

/** Each row begins with a byte that says that it follows as it is. */
function packRows({ width, height, pixels }: Mask): Uint8Array {
  const length = 1 + Math.ceil(width / 8)
  const rows = new Uint8Array(height * length)
  for (let row = 0; row < height; row += 1) {
    const from = row * width
    const to = row * length + 1
    for (let x = 0; x < width; x += 1) if (pixels[from + x] === 1) rows[to + (x >> 3)]! |= 128 >> (x & 7)
  }
  return rows
}

function chunk(name: string, content: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer>[] {
  const head = new Uint8Array(8)
  new DataView(head.buffer).setUint32(0, content.length)
  head.set(new TextEncoder().encode(name), 4)
  const sum = new Uint8Array(4)
  new DataView(sum.buffer).setUint32(0, ~checksum(content, checksum(head.subarray(4), ~0)) >>> 0)
  return [head, content, sum]
}

const CHECKSUMS = Int32Array.from({ length: 256 }, (_, value) => {
  for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1
  return value
})

function checksum(bytes: Uint8Array, sum: number): number {
  for (const byte of bytes) sum = CHECKSUMS[(sum ^ byte) & 0xff]! ^ (sum >>> 8)
  return sum
}
