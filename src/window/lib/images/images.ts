/**
 * Pictures on their way between the page, the clipboard and the media folder. What makes a picture smaller never fails: the
 * original is still better than none.
 */
import { isBase64ImageDataUri, mediaUrl } from '../../../common/lib/media/mediaUrl.ts'
import { fittedReferenceSize, type PixelBudget, type PixelSize } from '../presets/referenceFit.ts'

const MAX_IMAGE_PIXELS = 1_000_000
const LOSSY_QUALITY = 0.92

/** The safety checker's stand-in for a blocked picture: black, and exactly this large. */
const PLACEHOLDER_EDGE = 512
const PLACEHOLDER_SAMPLES = [
  [0, 0],
  [255, 0],
  [511, 0],
  [0, 255],
  [255, 255],
  [511, 255],
  [0, 511],
  [255, 511],
  [511, 511],
  [128, 128],
  [384, 384],
  [64, 448],
  [448, 64],
]
const ALMOST_BLACK = 5

/** Where a PNG says how it holds its colours, and the ways that can be transparent: by a palette, or with a channel for it. */
const PNG_COLOURS = 25
const TRANSPARENT = [3, 4, 6]

/** Every call stores a new file; the main process takes PNG, JPEG and WebP. */
export async function saveImageToMediaInput(dataUri: string): Promise<string> {
  return mediaUrl(await hostApi.saveImageToMediaInput(dataUri))
}

export async function saveAudioToMediaInput(dataUri: string): Promise<string> {
  return mediaUrl(await hostApi.saveAudioToMediaInput(dataUri))
}

/** Copies the picture behind an address; the clipboard takes it as a PNG whatever it is. */
export async function copyImage(url: string): Promise<void> {
  const response = await fetch(url)
  const picture = await response.blob()
  void navigator.clipboard.write([new ClipboardItem({ 'image/png': picture.slice(0, picture.size, 'image/png') })])
}

export function fileToDataUri(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('loadend', () => {
      if (typeof reader.result === 'string') resolve(reader.result)
      else reject(reader.error ?? new Error('Failed to read the file'))
    })
    reader.readAsDataURL(file)
  })
}

export async function imageUrlToDataUri(url: string): Promise<string> {
  if (isBase64ImageDataUri(url)) return url
  if (!url.startsWith('zmbx-media://')) return fileToDataUri(await (await fetch(url)).blob())
  // Read by the main process, as a page may not fetch every address that it may show.
  const answer = await hostApi.readZmbxMediaAsBase64(url)
  if (!answer.success) throw new Error(`readZmbxMediaAsBase64 failed: ${answer.error}`)
  return `data:${imageTypeOf(url)};base64,${answer.data}`
}

/** At most a megapixel; a smaller file comes back as it is. */
export async function downscaleImageTo1MP(file: File): Promise<File> {
  const url = URL.createObjectURL(file)
  try {
    const data = await resize(url, file.type, underOneMegapixel)
    return data ? new File([data], file.name, { type: data.type, lastModified: file.lastModified }) : file
  } catch (error) {
    console.warn('Failed to load image for downscaling, using original file', error)
    return file
  } finally {
    URL.revokeObjectURL(url)
  }
}

/**
 * As the servers of local models read it: a PNG or a JPEG, upright by itself and without transparent parts, which they take
 * for black. Whatever else the browser can show becomes a PNG. What it can't show fails here; sent to a model, it would
 * fail every later question of its conversation.
 */
export async function asModelPicture(file: File): Promise<File> {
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
    const data = await resize(dataUri, typeOfDataUri(dataUri), underOneMegapixel)
    return data ? await fileToDataUri(data) : dataUri
  } catch (error) {
    console.warn('Failed to load image for downscaling, using original', error)
    return dataUri
  }
}

/** The size at which the workflow will use it. */
export async function fitReferenceDataUri(dataUri: string, workflow?: unknown, budget?: PixelBudget): Promise<string> {
  try {
    const data = await resize(dataUri, typeOfDataUri(dataUri), ({ width, height }) =>
      fittedReferenceSize(width, height, workflow, budget),
    )
    return data ? await fileToDataUri(data) : dataUri
  } catch (error) {
    console.warn('Failed to fit reference image, using original', error)
    return dataUri
  }
}

/** Whether the picture is the safety checker's black stand-in. Never fails; what can't be read isn't blocked. */
export async function checkIfNsfwBlocked(url: string): Promise<boolean> {
  try {
    const image = await loadImage(url)
    if (image.width !== PLACEHOLDER_EDGE || image.height !== PLACEHOLDER_EDGE) return false
    const context = drawn(image, image, { willReadFrequently: true }).getContext('2d')
    return PLACEHOLDER_SAMPLES.every(([x, y]) =>
      context
        ?.getImageData(x, y, 1, 1)
        .data.slice(0, 3)
        .every((channel) => channel <= ALMOST_BLACK),
    )
  } catch {
    return false
  }
}

/** The picture at the wished size in its own format; null when it has that size already. */
async function resize(
  url: string,
  type: string,
  wish: (size: PixelSize) => PixelSize | undefined,
): Promise<Blob | null> {
  const image = await loadImage(url)
  const size = wish(image)
  if (!size || (size.width === image.width && size.height === image.height)) return null
  const format = type === 'image/jpg' ? 'image/jpeg' : type
  return encode(drawn(image, size), format === 'image/jpeg' || format === 'image/webp' ? format : 'image/png')
}

function encode(canvas: HTMLCanvasElement, format: 'image/png' | 'image/jpeg' | 'image/webp'): Promise<Blob> {
  return new Promise((resolve, reject) =>
    canvas.toBlob(
      (data) => (data ? resolve(data) : reject(new Error('The picture could not be encoded'))),
      format,
      format === 'image/png' ? undefined : LOSSY_QUALITY,
    ),
  )
}

function underOneMegapixel({ width, height }: PixelSize): PixelSize | undefined {
  if (width * height <= MAX_IMAGE_PIXELS) return undefined
  const scale = Math.sqrt(MAX_IMAGE_PIXELS / (width * height))
  return { width: Math.round(width * scale), height: Math.round(height * scale) }
}

async function loadImage(url: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.crossOrigin = 'anonymous'
  image.src = url
  await image.decode()
  return image
}

function drawn(
  image: HTMLImageElement,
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

function typeOfDataUri(dataUri: string): string {
  return /^data:([^;,]+)/.exec(dataUri)?.[1] ?? 'image/jpeg'
}

function imageTypeOf(url: string): string {
  const name = url.toLowerCase().replace(/[?#].*$/s, '')
  if (/\.jpe?g$/.test(name)) return 'image/jpeg'
  return name.endsWith('.webp') ? 'image/webp' : 'image/png'
}
