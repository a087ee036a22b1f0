/**
 * Which pixels of a picture are to be painted anew. One byte a pixel, at the picture's own size: a stroke touches only the
 * pixels below the brush, so it costs the same on a picture of any size, and what is exported is exactly what was painted.
 */

export interface Mask {
  readonly width: number
  readonly height: number
  /** Row by row: 1 where the pixel is painted. */
  readonly pixels: Uint8Array
}

/** In whole pixels; `right` and `bottom` lie outside. */
export interface Area {
  left: number
  top: number
  right: number
  bottom: number
}

export type MaskTool = 'brush' | 'eraser'

export interface Point {
  x: number
  y: number
}

interface Disc extends Point {
  radius: number
}

export function emptyMask(width: number, height: number): Mask {
  return { width, height, pixels: new Uint8Array(width * height) }
}

/**
 * The brush takes every pixel that the disc touches, the eraser those that lie wholly inside: a soft rim counts as painted.
 * Answers the area that may have changed.
 */
export function stampDisc(mask: Mask, { x, y, radius }: Disc, tool: MaskTool): Area {
  const { width, height, pixels } = mask
  const area = {
    left: clamp(Math.floor(x - radius), width),
    top: clamp(Math.floor(y - radius), height),
    right: clamp(Math.ceil(x + radius), width),
    bottom: clamp(Math.ceil(y + radius), height),
  }
  for (let row = area.top; row < area.bottom; row += 1) {
    const [near, far] = distances(y, row)
    const reach = tool === 'brush' ? near : far
    if (reach >= radius) continue
    const half = Math.sqrt(radius ** 2 - reach ** 2)
    const [from, to] =
      tool === 'brush' ? [Math.floor(x - half), Math.ceil(x + half)] : [Math.ceil(x - half), Math.floor(x + half)]
    if (to > 0 && from < to) {
      pixels.fill(tool === 'brush' ? 1 : 0, row * width + clamp(from, width), row * width + clamp(to, width))
    }
  }
  return area
}

/**
 * From one place of the pen to the next, in discs so close that their rims make one line. However often a quick hand is seen,
 * it has painted everything that it came by.
 */
export function stampLine(mask: Mask, from: Point, { x, y, radius }: Disc, tool: MaskTool): Area {
  const [across, down] = [x - from.x, y - from.y]
  const steps = Math.max(1, Math.ceil(Math.hypot(across, down) / Math.max(1, radius / 4)))
  const areas = Array.from({ length: steps }, (_, step) => {
    const part = (step + 1) / steps
    return stampDisc(mask, { x: from.x + across * part, y: from.y + down * part, radius }, tool)
  })
  return around(areas)
}

/** The smallest area that holds all of them. */
export function around(areas: Area[]): Area {
  return {
    left: Math.min(...areas.map(({ left }) => left)),
    top: Math.min(...areas.map(({ top }) => top)),
    right: Math.max(...areas.map(({ right }) => right)),
    bottom: Math.max(...areas.map(({ bottom }) => bottom)),
  }
}

/** From the centre to the nearest and to the farthest edge of a row of pixels. */
function distances(y: number, row: number): [near: number, far: number] {
  const [above, below] = [row - y, y - row - 1]
  return [Math.max(0, above, below), Math.max(Math.abs(above), Math.abs(below))]
}

function clamp(value: number, size: number): number {
  return Math.min(size, Math.max(0, value))
}

/** A surface on the screen that shows the whole mask, with one colour value a pixel. */
interface Tint {
  width: number
  height: number
  /** As a canvas keeps its pixels, four bytes in one number. */
  colour: number
}

/** The part of the tint that shows an area of the mask. */
export function tintArea({ width, height }: Mask, tint: Tint, area: Area): Area {
  const [across, down] = [tint.width / width, tint.height / height]
  return {
    left: clamp(Math.floor(area.left * across), tint.width),
    top: clamp(Math.floor(area.top * down), tint.height),
    right: clamp(Math.ceil(area.right * across), tint.width),
    bottom: clamp(Math.ceil(area.bottom * down), tint.height),
  }
}

/** Draws that part: each pixel on the screen takes the pixel of the picture that lies below its middle. */
export function drawTint(mask: Mask, tint: Tint, { left, top, right, bottom }: Area): Uint32Array {
  const [across, down] = [mask.width / tint.width, mask.height / tint.height]
  const drawn = new Uint32Array((right - left) * (bottom - top))
  let at = 0
  for (let y = top; y < bottom; y += 1) {
    const row = Math.floor((y + 0.5) * down) * mask.width
    for (let x = left; x < right; x += 1) {
      if (mask.pixels[row + Math.floor((x + 0.5) * across)] === 1) drawn[at] = tint.colour
      at += 1
    }
  }
  return drawn
}
