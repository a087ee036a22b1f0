/** The small picture of a dragged file, which follows the pointer. */
import { createRequire } from 'node:module'
import { ask, type X11Display } from './display.ts'

const SIZE = 128
/** From the pointer: below it, the picture would be what the file is dropped on. */
const DISTANCE = 12
const WHOLE_PIXELS = 2
const INPUT_OUTPUT = 1

export interface DragImage {
  width: number
  height: number
  /** In the server's order: blue, green, red, and a byte that it ignores. */
  data: Buffer
}

/** Of a file that is no picture, the other one's. */
export function readDragImage(file: string, other: string): Promise<DragImage> {
  return thumbnail(file).catch(() => thumbnail(other))
}

async function thumbnail(file: string): Promise<DragImage> {
  // Its library is large, and few drag files.
  const codec = createRequire(import.meta.url)('sharp') as typeof import('sharp').default
  const { data, info } = await codec(file)
    .autoOrient()
    .resize(SIZE, SIZE, { fit: 'inside' })
    .toColourspace('srgb')
    .flatten({ background: 'white' })
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true })
  for (let at = 0; at < data.length; at += 4) [data[at], data[at + 2]] = [data[at + 2]!, data[at]!]
  return { data, width: info.width, height: info.height }
}

/** Gives the window that shows it. */
export async function showDragImage({ client, root }: X11Display, { data, width, height }: DragImage): Promise<number> {
  const { depth } = await ask<{ depth: number }>((done) => client.GetGeometry(root, done))
  const [window, pixels, context] = [client.AllocID(), client.AllocID(), client.AllocID()]
  client.CreatePixmap(pixels, root, depth, width, height)
  client.CreateGC(context, pixels, {})
  client.PutImage(WHOLE_PIXELS, pixels, context, width, height, 0, 0, 0, depth, data)
  // The server draws a background by itself, and no window manager puts a frame around this one.
  const look = { backgroundPixmap: pixels, overrideRedirect: 1 }
  client.CreateWindow(window, root, -SIZE, -SIZE, width, height, 0, depth, INPUT_OUTPUT, 0, look)
  client.MapWindow(window)
  return window
}

export function moveDragImage({ client }: X11Display, window: number, pointerX: number, pointerY: number): void {
  client.MoveWindow(window, pointerX + DISTANCE, pointerY + DISTANCE)
}
