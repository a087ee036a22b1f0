/**
 * The work on whole pictures, on a thread of its own: reading and packing sixteen million pixels takes seconds, in which the
 * window has to follow the pen.
 */
import { drawTint, type Mask } from '../masks/mask.ts'
import type { Placement, Size } from '../masks/placement.ts'
import { encodeMask } from './png.ts'

/** Previews are small, as the panel shows them. */
export interface PictureWork {
  /** The mask alone: opaque where the picture stays, transparent where it is painted. */
  packMask(task: { mask: Mask }): Promise<Blob>
  previewMask(task: { picture: Blob; mask: Mask }): Promise<Blob>
  /** The other way round: whatever is fully transparent was painted. The picture is stretched to the size. */
  readMask(task: { picture: Blob } & Size): Promise<Mask>
  /** What stays of a picture, on an else transparent canvas. */
  exportPlacement(task: { picture: Blob; placement: Placement; canvas: Size }): Promise<{ image: Blob; preview: Blob }>
  /** As small as it can be while it still covers the size. */
  shrink(task: { picture: Blob } & Size): Promise<Blob>
}

export type PictureTask = { id: number; kind: keyof PictureWork; task: never }
export type PictureAnswer = { id: number; result: unknown } | { id: number; error: string }

/** Twice the width at which the panel shows it, for fine screens. */
const PREVIEW_WIDTH = 512
const PAINTED = 'rgb(255 0 0 / 40%)'
const SHEET = 'rgb(245 245 245)'
const GRID = 'rgb(232 232 232)'
const GRID_STEP = 64
const TO_FILL = 'rgb(156 163 175 / 15%)'

const work: PictureWork = {
  async packMask({ mask }) {
    return encodeMask(mask)
  },

  async previewMask({ picture, mask }) {
    const image = await createImageBitmap(picture)
    const preview = surface(previewSize(mask))
    const { width, height } = preview.canvas
    preview.drawImage(image, 0, 0, width, height)
    preview.drawImage(paintOver(mask, { width, height }), 0, 0)
    return encodePreview(preview)
  },

  async readMask({ picture, width, height }) {
    // Else the browser would round colours and alpha into each other.
    const image = await createImageBitmap(picture, { premultiplyAlpha: 'none', colorSpaceConversion: 'none' })
    const context = surface({ width, height })
    context.imageSmoothingEnabled = image.width !== width || image.height !== height
    context.drawImage(image, 0, 0, width, height)
    const { data } = context.getImageData(0, 0, width, height)
    const pixels = new Uint8Array(width * height)
    for (let at = 0; at < pixels.length; at += 1) if (data[at * 4 + 3] === 0) pixels[at] = 1
    return { width, height, pixels }
  },

  async exportPlacement({ picture, placement, canvas }) {
    const image = await createImageBitmap(picture)
    const whole = surface(canvas)
    drawKept(whole, image, placement)

    const preview = surface(previewSize(canvas))
    const scale = preview.canvas.width / canvas.width
    preview.scale(scale, scale)
    drawSheet(preview, canvas)
    drawKept(preview, image, placement)
    drawToFill(preview, canvas, placement)
    return { image: await whole.canvas.convertToBlob({ type: 'image/png' }), preview: await encodePreview(preview) }
  },

  async shrink({ picture, width, height }) {
    const image = await createImageBitmap(picture)
    const scale = Math.min(1, Math.max(width / image.width, height / image.height))
    const context = surface({
      width: Math.max(1, Math.round(image.width * scale)),
      height: Math.max(1, Math.round(image.height * scale)),
    })
    context.imageSmoothingQuality = 'high'
    context.drawImage(image, 0, 0, context.canvas.width, context.canvas.height)
    return context.canvas.convertToBlob({ type: 'image/webp', quality: 0.8 })
  },
}

function surface({ width, height }: Size): OffscreenCanvasRenderingContext2D {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('Canvas 2D context unavailable')
  return context
}

function previewSize({ width, height }: Size): Size {
  const scale = Math.min(1, PREVIEW_WIDTH / width)
  return { width: Math.round(width * scale), height: Math.max(1, Math.round(height * scale)) }
}

function encodePreview({ canvas }: OffscreenCanvasRenderingContext2D): Promise<Blob> {
  return canvas.convertToBlob({ type: 'image/png' })
}

function paintOver(mask: Mask, { width, height }: Size): OffscreenCanvas {
  const context = surface({ width, height })
  context.fillStyle = PAINTED
  context.fillRect(0, 0, 1, 1)
  const [colour = 0] = new Uint32Array(context.getImageData(0, 0, 1, 1).data.buffer)
  const tint = drawTint(mask, { width, height, colour }, { left: 0, top: 0, right: width, bottom: height })
  context.putImageData(new ImageData(new Uint8ClampedArray(tint.buffer as ArrayBuffer), width, height), 0, 0)
  return context.canvas
}

function drawKept(context: OffscreenCanvasRenderingContext2D, image: ImageBitmap, placement: Placement): void {
  const { x, y, width, height, crop } = placement
  const [across, down] = [image.width / width, image.height / height]
  context.imageSmoothingQuality = 'high'
  context.drawImage(
    image,
    ...([crop.x * across, crop.y * down, crop.width * across, crop.height * down] as const),
    ...([x + crop.x, y + crop.y, crop.width, crop.height] as const),
  )
}

function drawSheet(context: OffscreenCanvasRenderingContext2D, { width, height }: Size): void {
  context.fillStyle = SHEET
  context.fillRect(0, 0, width, height)
  context.fillStyle = GRID
  for (let x = 0; x < width; x += GRID_STEP) context.fillRect(x, 0, 1, height)
  for (let y = 0; y < height; y += GRID_STEP) context.fillRect(0, y, width, 1)
}

/** Everything around the whole placed picture. */
function drawToFill(context: OffscreenCanvasRenderingContext2D, canvas: Size, placed: Placement): void {
  const around = new Path2D()
  around.rect(0, 0, canvas.width, canvas.height)
  around.rect(placed.x, placed.y, placed.width, placed.height)
  context.fillStyle = TO_FILL
  context.fill(around, 'evenodd')
}

addEventListener('message', async ({ data: { id, kind, task } }: MessageEvent<PictureTask>) => {
  try {
    postMessage({ id, result: await work[kind](task) } satisfies PictureAnswer)
  } catch (error) {
    postMessage({ id, error: error instanceof Error ? error.message : String(error) } satisfies PictureAnswer)
  }
})
