/**
 * Pictures for ComfyUI's loader, which reads 8-bit RGBA best: sources may be grey, deeper, or turned by their camera.
 * The codec's own threads do the work, so that a large picture doesn't hold up the application.
 */
import { createRequire } from 'node:module'

type Sharp = typeof import('sharp').default
let codec: Sharp | undefined

/**
 * As a PNG; nothing when it can't be read. Given another picture, it keeps only its transparency and takes size and colours
 * from there.
 */
export async function reencodeImageTo8BitPng(
  dataUri: string,
  colours?: string,
): Promise<Buffer<ArrayBuffer> | undefined> {
  // Only who makes pictures of pictures needs it, and its library is large.
  codec ??= createRequire(import.meta.url)('sharp') as Sharp
  try {
    const picture =
      colours === undefined
        ? codec(bytesOf(dataUri)).autoOrient().toColourspace('srgb').ensureAlpha()
        : await withTransparency(codec, colours, dataUri)
    // Packing a photo takes ten times as long as all the rest, and saves a fifth.
    const compressionLevel = mimeOf(colours ?? dataUri) === 'image/jpeg' ? 0 : 3
    return (await picture.png({ compressionLevel }).toBuffer()) as Buffer<ArrayBuffer>
  } catch {
    return undefined
  }
}

async function withTransparency(codec: Sharp, picture: string, mask: string) {
  const { data, info } = await codec(bytesOf(picture))
    .autoOrient()
    .toColourspace('srgb')
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true })
  const alpha = await codec(bytesOf(mask))
    .ensureAlpha()
    .extractChannel('alpha')
    .resize(info.width, info.height, { fit: 'fill', kernel: 'nearest' })
    .raw()
    .toBuffer({ resolveWithObject: true })
  return codec(data, { raw: info }).joinChannel(alpha.data, { raw: alpha.info })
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
