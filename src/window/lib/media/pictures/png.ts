/**
 * Writes a PNG pixel by pixel. A canvas would forget the colours below transparent pixels, which are what a workflow sees of
 * the part that it is to paint anew.
 */
import { zlibSync } from 'fflate'

const SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]
const CHANNELS = 4
/** Each byte as its difference to the pixel on its left, which packs better. */
const LEFT_NEIGHBOUR = 1
/** Eight bits for each of red, green, blue and alpha. */
const COLOURS = [8, 6, 0, 0, 0]

export function encodePng({ data, width, height }: ImageData): Blob {
  const header = new DataView(new ArrayBuffer(13))
  header.setUint32(0, width)
  header.setUint32(4, height)
  COLOURS.forEach((value, at) => header.setUint8(8 + at, value))

  // The browser's own packer has one level, which takes ten times as long and saves a tenth.
  const pixels = zlibSync(filterRows(data, width, height), { level: 1 }) as Uint8Array<ArrayBuffer>
  return new Blob(
    [
      Uint8Array.from(SIGNATURE),
      ...chunk('IHDR', new Uint8Array(header.buffer)),
      ...chunk('IDAT', pixels),
      ...chunk('IEND', new Uint8Array()),
    ],
    { type: 'image/png' },
  )
}

function filterRows(data: ImageData['data'], width: number, height: number): Uint8Array<ArrayBuffer> {
  const length = width * CHANNELS
  const rows = new Uint8Array(height * (length + 1))
  for (let row = 0; row < height; row += 1) {
    const to = row * (length + 1)
    const from = row * length
    rows[to] = LEFT_NEIGHBOUR
    for (let at = 0; at < length; at += 1) {
      rows[to + 1 + at] = data[from + at]! - (at < CHANNELS ? 0 : data[from + at - CHANNELS]!)
    }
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
