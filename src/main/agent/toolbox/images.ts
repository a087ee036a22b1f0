/** Pictures as models take them: not too large, and in a format that also the simple decoder of a local server reads. */
import { createRequire } from 'node:module'
import type { Metadata } from 'sharp'

export interface ModelImage {
  mimeType: string
  /** Nothing when no decoder can read the file. */
  bytes?: Uint8Array
}

const SIGNATURES: { mimeType: string; isAt(bytes: Buffer): boolean }[] = [
  { mimeType: 'image/jpeg', isAt: (bytes) => startsWith(bytes, 'ffd8ff') },
  { mimeType: 'image/png', isAt: (bytes) => startsWith(bytes, '89504e470d0a1a0a') },
  { mimeType: 'image/gif', isAt: (bytes) => /^GIF8[79]a$/.test(bytes.toString('latin1', 0, 6)) },
  {
    mimeType: 'image/webp',
    isAt: (bytes) => bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WEBP',
  },
  { mimeType: 'image/avif', isAt: (bytes) => /^ftypavi[fs]$/.test(bytes.toString('latin1', 4, 12)) },
  {
    mimeType: 'image/bmp',
    // A table may begin with “BMI”; no text has zeros there.
    isAt: (bytes) => bytes.toString('latin1', 0, 2) === 'BM' && bytes.toString('hex', 6, 10) === '00000000',
  },
]
const MAX_EDGE = 1024
const JPEG_QUALITY = 85

/** By the first bytes; nothing for what is no picture. */
export function imageTypeOf(bytes: Buffer): string | undefined {
  return SIGNATURES.find(({ isAt }) => isAt(bytes))?.mimeType
}

/**
 * Upright, and without what else the file tells, such as the place where a photo was taken. Takes hundreds of milliseconds for
 * a large picture: not for the main thread.
 */
export async function imageForModel(bytes: Buffer, mimeType: string): Promise<ModelImage> {
  try {
    if (mimeType === 'image/bmp') return { mimeType: 'image/png', bytes: await readBitmap(bytes) }
    const codec = createRequire(import.meta.url)('sharp') as typeof import('sharp').default
    if (mimeType === 'image/jpeg' && isPlain(await codec(bytes).metadata())) return { mimeType, bytes }
    const size = { width: MAX_EDGE, height: MAX_EDGE, fit: 'inside', withoutEnlargement: true } as const
    const picture = codec(bytes).autoOrient().resize(size).toColourspace('srgb')
    return mimeType === 'image/jpeg'
      ? { mimeType, bytes: await picture.jpeg({ quality: JPEG_QUALITY }).toBuffer() }
      : { mimeType: 'image/png', bytes: await picture.png().toBuffer() }
  } catch {
    return { mimeType }
  }
}

/** Small and upright, it tells nothing but the picture: written anew it would only lose. */
function isPlain({ width, height, space, exif, iptc, xmp, icc }: Metadata): boolean {
  return Math.max(width, height) <= MAX_EDGE && space === 'srgb' && !exif && !iptc && !xmp && !icc
}

/** The other codec knows no bitmaps. Those are as large as their files, so none fills the memory. */
async function readBitmap(bytes: Buffer): Promise<Buffer> {
  const { PhotonImage, resize, SamplingFilter } = await import('@silvia-odwyer/photon-node')
  const image = PhotonImage.new_from_byteslice(bytes)
  const [width, height] = [image.get_width(), image.get_height()]
  const scale = MAX_EDGE / Math.max(width, height)
  if (scale >= 1) return Buffer.from(image.get_bytes())
  const edge = (length: number) => Math.max(1, Math.round(length * scale))
  return Buffer.from(resize(image, edge(width), edge(height), SamplingFilter.Triangle).get_bytes())
}

function startsWith(bytes: Buffer, signature: string): boolean {
  return bytes.toString('hex', 0, signature.length / 2) === signature
}
