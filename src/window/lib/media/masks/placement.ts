/**
 * Where a picture lies on the larger canvas that a workflow is to fill around it. Everything is in canvas pixels and stays
 * fractional until it is handed on; nothing here is changed in place.
 */

export interface Size {
  width: number
  height: number
}

export interface Box extends Size {
  x: number
  y: number
}

export interface Placement extends Box {
  /** The part of the placed picture that stays, from its top left corner. */
  crop: Box
}

/** What is left to fill on each side of the part that stays. */
export interface Paddings {
  left: number
  top: number
  right: number
  bottom: number
}

export type CropEdge = keyof Paddings

/** Neither the picture nor what stays of it gets smaller. */
const LEAST_SIZE = 64

/** Put back where the paddings say, else whole and in the middle. It never grows by itself. */
export function place(source: Size, canvas: Size, paddings?: Paddings): Placement {
  const room = paddings && roomInside(canvas, paddings)
  const isPadded = paddings && room && Object.values(paddings).some((padding) => padding !== 0)
  const size = fit(source, isPadded ? room : canvas)
  const corner = isPadded
    ? { x: paddings.left, y: paddings.top }
    : { x: (canvas.width - size.width) / 2, y: (canvas.height - size.height) / 2 }
  return constrain({ ...corner, ...size, crop: { x: 0, y: 0, ...size } }, canvas)
}

/** Follows paddings that others have set. What was cut off stays cut off. */
export function placeAgain(placement: Placement, source: Size, canvas: Size, paddings: Paddings): Placement {
  const { crop } = placement
  const room = roomInside(canvas, paddings)
  const moved = { ...placement, x: paddings.left - crop.x, y: paddings.top - crop.y, ...(room && fit(source, room)) }
  return constrain(moved, canvas)
}

/** Holds the picture on the canvas. One that is larger than that lies in its corner. */
export function constrain(placement: Placement, canvas: Size): Placement {
  const width = Math.max(LEAST_SIZE, placement.width)
  const height = Math.max(LEAST_SIZE, placement.height)
  return {
    x: between(0, placement.x, canvas.width - width),
    y: between(0, placement.y, canvas.height - height),
    width,
    height,
    crop: cropWithin(placement.crop, { width, height }),
  }
}

export function move(start: Placement, canvas: Size, dx: number, dy: number): Placement {
  return constrain({ ...start, x: start.x + dx, y: start.y + dy }, canvas)
}

/** The top left corner stays, and so does the picture's shape: only the way to the side counts. */
export function resize(start: Placement, source: Size, canvas: Size, dx: number): Placement {
  const shape = source.width / source.height
  let width = between(LEAST_SIZE, start.width + dx, canvas.width - start.x)
  let height = width / shape
  if (height > canvas.height - start.y) {
    height = canvas.height - start.y
    width = height * shape
  }
  const [across, down] = [width / start.width, height / start.height]
  const { crop } = start
  const grown = { x: crop.x * across, y: crop.y * down, width: crop.width * across, height: crop.height * down }
  return constrain({ ...start, width, height, crop: cropWithin(grown, { width, height }) }, canvas)
}

/** Moves one edge of what stays; the one across from it keeps its place. */
export function cropEdge(start: Placement, edge: CropEdge, dx: number, dy: number): Placement {
  const { x, y, width, height } = start.crop
  const isAcross = edge === 'left' || edge === 'right'
  const [from, length] = isAcross
    ? slide(x, width, start.width, edge === 'left', dx)
    : slide(y, height, start.height, edge === 'top', dy)
  return {
    ...start,
    crop: isAcross ? { x: from, y, width: length, height } : { x, y: from, width, height: length },
  }
}

function slide(from: number, length: number, room: number, isStart: boolean, by: number): [number, number] {
  if (!isStart) return [from, between(LEAST_SIZE, length + by, room - from)]
  const start = between(0, from + by, from + length - LEAST_SIZE)
  return [start, length + from - start]
}

/* What a workflow is told */

export function paddingsOf({ x, y, crop }: Placement, canvas: Size): Paddings {
  const side = (length: number) => Math.max(0, Math.round(length))
  return {
    left: side(x + crop.x),
    top: side(y + crop.y),
    right: side(canvas.width - x - crop.x - crop.width),
    bottom: side(canvas.height - y - crop.y - crop.height),
  }
}

/** The scale at which the source picture is shown; above 1 where it was enlarged. */
export function scaleOf(placement: Size, source: Size): number {
  const factor = Math.max(placement.width / source.width, placement.height / source.height)
  return Number.isFinite(factor) && factor > 0 ? factor : 1
}

export function roundedCrop({ crop }: Placement): Box {
  return {
    x: Math.round(crop.x),
    y: Math.round(crop.y),
    width: Math.round(crop.width),
    height: Math.round(crop.height),
  }
}

/** Paddings that come back as they were sent aren't a change. */
export function arePaddingsClose(one: Paddings, other: Paddings): boolean {
  return (['left', 'top', 'right', 'bottom'] as const).every((side) => Math.abs(one[side] - other[side]) <= 1)
}

/** Nothing when the paddings leave no room. */
function roomInside({ width, height }: Size, { left, top, right, bottom }: Paddings): Size | undefined {
  const room = { width: width - left - right, height: height - top - bottom }
  return room.width > 0 && room.height > 0 ? room : undefined
}

function fit(source: Size, room: Size): Size {
  const scale = Math.min(room.width / source.width, room.height / source.height, 1)
  return { width: source.width * scale, height: source.height * scale }
}

function cropWithin(crop: Box, { width, height }: Size): Box {
  if (crop.width <= 0 || crop.height <= 0) return { x: 0, y: 0, width, height }
  const x = between(0, crop.x, width - LEAST_SIZE)
  const y = between(0, crop.y, height - LEAST_SIZE)
  return {
    x,
    y,
    width: between(LEAST_SIZE, crop.width, width - x),
    height: between(LEAST_SIZE, crop.height, height - y),
  }
}

/** Where the two ends contradict each other, the lower one holds. */
function between(least: number, value: number, most: number): number {
  return Math.max(least, Math.min(value, most))
}
