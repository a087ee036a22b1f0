/** Draws a picture on the larger canvas that a workflow is to fill around it. */
import { imageUrlToDataUri } from './images.ts'

export interface OutpaintFrame {
  width: number
  height: number
  /** Space to fill on each side of the picture. */
  left: number
  top: number
  right: number
  bottom: number
}

const EMPTY = 'rgb(245 245 245)'
const GRID = 'rgb(232 232 232)'
const GRID_STEP = 64
const TO_FILL = 'rgb(156 163 175 / 15%)'

/** A PNG as a data URI; null when the frame leaves no room for the picture. */
export async function drawOutpaintPreview(imageUrl: string, frame: OutpaintFrame): Promise<string | null> {
  const image = await loadImage(imageUrl)
  const { width, height, left, top, right, bottom } = frame
  const room = { width: width - left - right, height: height - top - bottom }
  if (room.width <= 0 || room.height <= 0) return null
  const scale = Math.min(room.width / image.naturalWidth, room.height / image.naturalHeight, 1)
  const shown = { width: image.naturalWidth * scale, height: image.naturalHeight * scale }

  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas 2D context unavailable')
  context.fillStyle = EMPTY
  context.fillRect(0, 0, width, height)
  context.fillStyle = GRID
  for (let x = 0; x < width; x += GRID_STEP) context.fillRect(x, 0, 1, height)
  for (let y = 0; y < height; y += GRID_STEP) context.fillRect(0, y, width, 1)
  context.drawImage(image, left, top, shown.width, shown.height)
  context.fillStyle = TO_FILL
  context.fillRect(0, 0, width, top)
  context.fillRect(0, top + shown.height, width, height - top - shown.height)
  context.fillRect(0, top, left, shown.height)
  context.fillRect(left + shown.width, top, width - left - shown.width, shown.height)
  return canvas.toDataURL('image/png')
}

async function loadImage(url: string): Promise<HTMLImageElement> {
  try {
    const image = new Image()
    // As a data URI the canvas stays readable, wherever the picture comes from.
    image.src = await imageUrlToDataUri(url)
    await image.decode()
    return image
  } catch (cause) {
    throw new Error('Failed to load image', { cause })
  }
}
