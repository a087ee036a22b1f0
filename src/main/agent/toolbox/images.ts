/** Pictures as models take them: not too large, and in a format that also the simple decoder of a local server reads. */
import { createRequire } from 'node:module'

export interface ModelImage {
  mimeType: string
  /** Nothing when no decoder can read the file. */
  bytes?: Uint8Array
}

const SIGNATURES: { mimeType: string; isAt(bytes: Buffer): boolean }[] = [
  { mimeType: 'image/jpeg', isAt: (bytes) => startsWith(bytes, 'ffd8ff') },
  { mimeType: 'image/png', isAt: (bytes) => startsWith(bytes, '89504e470d0a1a0a') },
  { mimeType: 'image/gif', isAt: (bytes) => bytes.toString('latin1', 0, 3) === 'GIF' },
  {
    mimeType: 'image/webp',
    isAt: (bytes) => bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WEBP',
  },
  { mimeType: 'image/bmp', isAt: (bytes) => bytes.toString('latin1', 0, 2) === 'BM' },
]
const MAX_EDGE = 1024
const JPEG_QUALITY = 85

/** For each the decoder takes a dozen bytes, and a file of some kilobytes can hold billions. */
const MOST_PIXELS = 30_000_000

/** By the first bytes; nothing for what is no picture. */
export function imageTypeOf(bytes: Buffer): string | undefined {
  return SIGNATURES.find(({ isAt }) => isAt(bytes))?.mimeType
}

/** Takes hundreds of milliseconds for a large picture: not for the main thread. */
export async function imageForModel(bytes: Buffer, mimeType: string): Promise<ModelImage> {
  const { PhotonImage, resize, SamplingFilter } = await import('@silvia-odwyer/photon-node')
  try {
    const image = PhotonImage.new_from_byteslice(await withinReach(bytes))
    const [width, height] = [image.get_width(), image.get_height()]
    if (width === 0 || height === 0) return { mimeType }
    const scale = MAX_EDGE / Math.max(width, height)
    const isJpeg = mimeType === 'image/jpeg'
    if (scale >= 1)
      return isJpeg ? { mimeType, bytes } : { mimeType: 'image/png', bytes: Buffer.from(image.get_bytes()) }
    const edge = (length: number) => Math.max(1, Math.round(length * scale))
    const scaled = resize(image, edge(width), edge(height), SamplingFilter.Triangle)
    return isJpeg
      ? { mimeType, bytes: Buffer.from(scaled.get_bytes_jpeg(JPEG_QUALITY)) }
      : { mimeType: 'image/png', bytes: Buffer.from(scaled.get_bytes()) }
  } catch {
    return { mimeType }
  }
}

/** A large picture made small piece by piece; fails for one that is larger than any camera's. */
async function withinReach(bytes: Buffer): Promise<Buffer> {
  const codec = createRequire(import.meta.url)('sharp') as typeof import('sharp').default
  const head = codec(bytes, { limitInputPixels: false }).metadata()
  // It knows no bitmaps; those are as large as their files.
  const { width, height } = await head.catch(() => ({ width: 0, height: 0 }))
  if (width * height <= MOST_PIXELS) return bytes
  return codec(bytes).resize(MAX_EDGE, MAX_EDGE, { fit: 'inside' }).toBuffer()
}

function startsWith(bytes: Buffer, signature: string): boolean {
  return bytes.toString('hex', 0, signature.length / 2) === signature
}
