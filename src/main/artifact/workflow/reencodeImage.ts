/**
 * Pictures for ComfyUI's loader, which reads 8-bit RGBA best: sources may be grey, deeper, or turned by their camera.
 * The codec's own threads do the work, so that a large picture doesn't hold up the application.
 */
import { createRequire } from 'node:module'

type Sharp = typeof import('sharp').default
let codec: Sharp | undefined

/** As a PNG; a picture that can't be read comes back as it is. */
export async function reencodeImageTo8BitPng(dataUri: string): Promise<string> {
  // Only who makes pictures of pictures needs it, and its library is large.
  codec ??= createRequire(import.meta.url)('sharp') as Sharp
  try {
    const png = await codec(bytesOf(dataUri))
      .autoOrient()
      .toColourspace('srgb')
      .ensureAlpha()
      .png({ compressionLevel: 3 })
      .toBuffer()
    return `data:image/png;base64,${png.toString('base64')}`
  } catch {
    return dataUri
  }
}

export function bytesOf(dataUri: string): Buffer<ArrayBuffer> {
  const comma = dataUri.indexOf(',')
  if (comma < 0) return Buffer.alloc(0)
  const payload = dataUri.slice(comma + 1)
  return dataUri.slice(0, comma).includes('base64')
    ? Buffer.from(payload, 'base64')
    : Buffer.from(decodeURIComponent(payload), 'utf8')
}

export function mimeOf(dataUri: string): string {
  return /^[^:,]*:([^;,]*)/.exec(dataUri)?.[1] ?? 'application/octet-stream'
}
