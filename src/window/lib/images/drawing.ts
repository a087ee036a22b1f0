/**
 * Pictures drawn anew: smaller, or in a form that models read. What makes a picture smaller never fails: the original is still
 * better than none.
 */
import type { PixelSize } from '../presets/referenceFit.ts'
import { isEndlessSvg } from './endlessSvg.ts'
import { fileToDataUri } from './images.ts'
import { readableUrl } from './readableUrl.ts'

const MAX_IMAGE_PIXELS = 1_000_000
const LOSSY_QUALITY = 0.92
const SVG = 'image/svg+xml'

/** Where a PNG says how it holds its colours, and the ways that can be transparent: by a palette, or with a channel for it. */
const PNG_COLOURS = 25
const TRANSPARENT = [3, 4, 6]

/** At most a megapixel; a smaller file comes back as it is. */
export async function downscaleImageTo1MP(file: File): Promise<File> {
  try {
    const data = await resize(file, underOneMegapixel)
    return data ? new File([data], file.name, { type: data.type, lastModified: file.lastModified }) : file
  } catch (error) {
    console.warn('Failed to load image for downscaling, using original file', error)
    return file
  }
}

/**
 * As the servers of local models read it: a PNG or a JPEG, upright by itself and without transparent parts, which they take
 * for black. Whatever else the browser can show becomes a PNG. What it can't show fails here; sent to a model, it would
 * fail every later question of its conversation.
 */
export async function asModelPicture(file: File): Promise<File> {
  if (file.type === SVG) await refuseEndless(file)
  const url = URL.createObjectURL(file)
  try {
    const image = await loadImage(url)
    if (await isPlainPicture(file)) return file
    const canvas = drawn(image, image)
    const context = canvas.getContext('2d')!
    context.globalCompositeOperation = 'destination-over'
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
    const type = file.type === 'image/jpeg' ? file.type : 'image/png'
    return new File([await encode(canvas, type)], file.name, { type })
  } finally {
    URL.revokeObjectURL(url)
  }
}

/** Whether a PNG has no transparent parts, and a JPEG nothing that tells how to turn it. */
async function isPlainPicture(file: File): Promise<boolean> {
  const start = new Uint8Array(await file.slice(0, 64 * 1024).arrayBuffer())
  if (file.type === 'image/png') return !TRANSPARENT.includes(start[PNG_COLOURS]!)
  return file.type === 'image/jpeg' && !new TextDecoder('latin1').decode(start).includes('Exif\0')
}

export async function downscaleDataUriTo1MP(dataUri: string): Promise<string> {
  try {
    const data = await resize(await (await fetch(dataUri)).blob(), underOneMegapixel)
    return data ? await fileToDataUri(data) : dataUri
  } catch (error) {
    console.warn('Failed to load image for downscaling, using original', error)
    return dataUri
  }
}

/** The picture at the wished size in its own format; null when it has that size already. */
export async function resize(picture: Blob, wish: (size: PixelSize) => PixelSize | undefined): Promise<Blob | null> {
  const image = await readAside(picture)
  try {
    const size = wish(image)
    if (!size || (size.width === image.width && size.height === image.height)) return null
    const format = picture.type === 'image/jpg' ? 'image/jpeg' : picture.type
    return await encode(drawn(image, size), format === 'image/jpeg' || format === 'image/webp' ? format : 'image/png')
  } finally {
    if ('close' in image) image.close()
  }
}

/** Not as an element: the window's own thread would unpack a large photo once more to draw it, which takes a second. */
async function readAside(picture: Blob): Promise<ImageBitmap | HTMLImageElement> {
  if (picture.type !== SVG) return createImageBitmap(picture)
  await refuseEndless(picture)
  const url = URL.createObjectURL(picture)
  try {
    return await loadImage(url)
  } finally {
    URL.revokeObjectURL(url)
  }
}

export function encode(canvas: HTMLCanvasElement, format: 'image/png' | 'image/jpeg' | 'image/webp'): Promise<Blob> {
  return new Promise((resolve, reject) =>
    canvas.toBlob(
      (data) => (data ? resolve(data) : reject(new Error('The picture could not be encoded'))),
      format,
      format === 'image/png' ? undefined : LOSSY_QUALITY,
    ),
  )
}

async function refuseEndless(drawing: Blob): Promise<void> {
  if (isEndlessSvg(await drawing.text())) throw new Error('The drawing has no end')
}

function underOneMegapixel({ width, height }: PixelSize): PixelSize | undefined {
  if (width * height <= MAX_IMAGE_PIXELS) return undefined
  const scale = Math.sqrt(MAX_IMAGE_PIXELS / (width * height))
  return { width: Math.round(width * scale), height: Math.round(height * scale) }
}

export async function loadImage(url: string): Promise<HTMLImageElement> {
  const image = imageOf(url)
  await image.decode()
  return image
}

/** Only its size is known then, which takes no time for the largest photo. It can be drawn all the same. */
export async function measureImage(url: string): Promise<HTMLImageElement> {
  const image = imageOf(url)
  await new Promise((resolve, reject) => Object.assign(image, { onload: resolve, onerror: reject }))
  return image
}

function imageOf(url: string): HTMLImageElement {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = readableUrl(url)
  return image
}

export function drawn(
  image: HTMLImageElement | ImageBitmap,
  { width, height }: PixelSize,
  settings?: CanvasRenderingContext2DSettings,
): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const context = canvas.getContext('2d', settings)
  if (!context) throw new Error('Canvas 2D context unavailable')
  context.drawImage(image, 0, 0, width, height)
  return canvas
}
