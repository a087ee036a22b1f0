/** Pictures drawn anew: smaller, or in a form that models and workflows read. */
import { failure } from '../../../common/lib/codedTexts.ts'
import type { PixelSize } from '../presets/referenceFit.ts'
import { isEndlessSvg } from './endlessSvg.ts'
import { examinePicture } from './pictureFile.ts'
import { readableUrl } from './readableUrl.ts'

const MAX_IMAGE_PIXELS = 1_000_000
const LOSSY_QUALITY = 0.92
const SVG = 'image/svg+xml'
const REFERENCE_TYPES = ['image/png', 'image/jpeg', 'image/webp']
/** The engine opens none that is larger. */
const MOST_REFERENCE_PIXELS = 178_000_000

/** Where a PNG says how it holds its colours, and the ways that can be transparent: by a palette, or with a channel for it. */
const PNG_COLOURS = 25
const TRANSPARENT = [3, 4, 6]

/**
 * As the servers of local models read it: a PNG or a JPEG of at most a megapixel, upright by itself and without transparent
 * parts, which they take for black. Whatever else the browser can show becomes a PNG. What it can't show, or only in part,
 * fails here; sent to a model, it would fail every later question of its conversation.
 */
export async function asModelPicture(file: File): Promise<File> {
  const { type, isBare } = await examinePicture(file)
  const picture = typed(file, type)
  const image = await readAside(picture)
  try {
    const size = underOneMegapixel(image)
    if (!size && isBare && (type === 'image/jpeg' || (await isOpaquePng(picture)))) return picture
    const canvas = drawn(image, size ?? image)
    const context = canvas.getContext('2d')!
    context.globalCompositeOperation = 'destination-over'
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
    return drawnFile(canvas, file, type === 'image/jpeg' ? type : 'image/png')
  } finally {
    if ('close' in image) image.close()
  }
}

/** As workflows take it: whole, as a PNG, JPEG or WebP. It isn't unpacked for that, which takes a second for a large photo. */
export async function asReferencePicture(file: File): Promise<File> {
  const { type } = await examinePicture(file)
  const picture = typed(file, type)
  if (!REFERENCE_TYPES.includes(type)) {
    const image = await readAside(picture)
    const canvas = drawn(image, image)
    if ('close' in image) image.close()
    return drawnFile(canvas, file, 'image/png')
  }
  const url = URL.createObjectURL(picture)
  try {
    const { width, height } = await measureImage(url)
    if (width * height <= MOST_REFERENCE_PIXELS) return picture
  } catch {
    // It has the first bytes of a picture, and nothing that follows them.
  } finally {
    URL.revokeObjectURL(url)
  }
  throw failure('picture/damaged')
}

function typed(file: File, type: string): File {
  return file.type === type ? file : new File([file], file.name, { type, lastModified: file.lastModified })
}

async function drawnFile(canvas: HTMLCanvasElement, { name, lastModified }: File, type: 'image/png' | 'image/jpeg') {
  return new File([await encode(canvas, type)], name, { type, lastModified })
}

async function isOpaquePng(file: File): Promise<boolean> {
  const start = new Uint8Array(await file.slice(0, PNG_COLOURS + 1).arrayBuffer())
  return file.type === 'image/png' && !TRANSPARENT.includes(start[PNG_COLOURS]!)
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
  if (picture.type !== SVG) {
    return createImageBitmap(picture).catch((cause) => {
      throw failure('picture/damaged', undefined, { cause })
    })
  }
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
