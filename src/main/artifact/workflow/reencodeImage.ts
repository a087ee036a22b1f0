/**
 * Pictures for ComfyUI's loader, which reads 8-bit RGBA best: sources may be grey, deeper, or turned by their camera.
 * The codec's own threads do the work, so that a large picture doesn't hold up the application.
 */
import { createRequire } from 'node:module'

type Sharp = typeof import('sharp').default
let codec: Sharp | undefined

/**
 * As a PNG; nothing when it can't be read. Given another picture of the same size, it keeps only its transparency and takes the
 * colours from there.
 */
export async function reencodeImageTo8BitPng(
  dataUri: string,
  colours?: string,
): Promise<Buffer<ArrayBuffer> | undefined> {
  // Only who makes pictures of pictures needs it, and its library is large.
  codec ??= createRequire(import.meta.url)('sharp') as Sharp
  try {
    const masked = colours === undefined ? undefined : await withTransparency(codec, colours, dataUri)
    const picture = masked ?? codec(bytesOf(dataUri)).autoOrient().toColourspace('srgb').ensureAlpha()
    // Packing a photo takes ten times as long as all the rest, and saves a fifth.
    const compressionLevel = mimeOf(colours ?? dataUri) === 'image/jpeg' ? 0 : 3
    return (await picture.png({ compressionLevel }).toBuffer()) as Buffer<ArrayBuffer>
  } catch {
    return undefined
  }
}

async function withTransparency(codec: Sharp, picture: string, mask: string) {
  const [colours, alpha] = await Promise.all([
    codec(bytesOf(picture))
      .autoOrient()
      .toColourspace('srgb')
      .removeAlpha()
      .raw()
      .toBuffer({ resolveWithObject: true }),
    codec(bytesOf(mask)).ensureAlpha().extractChannel('alpha').raw().toBuffer({ resolveWithObject: true }),
  ])
  const { width, height } = colours.info
  if (alpha.info.width !== width || alpha.info.height !== height) return undefined
  return codec(colours.data, { raw: colours.info }).joinChannel(alpha.data, { raw: alpha.info })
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
