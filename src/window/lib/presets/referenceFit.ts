/**
 * The size at which a workflow will use a reference image, so that a camera photo is shrunk before it is stored. The
 * rounding is ComfyUI's own: the nodes named here would arrive at the same size.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'

export interface PixelSize {
  width: number
  height: number
}

interface PixelBudget {
  /** Of 1024 × 1024 pixels. */
  megapixels: number
  /** Edges are rounded to a multiple of it. */
  resolutionSteps: number
}

interface ReferenceInputSlot {
  optional?: boolean
  value: unknown
}

const MEGAPIXEL = 1024 * 1024

/** The sizes of the node `FluxKontextImageScale`, from upright to wide. */
const KONTEXT_RESOLUTIONS: PixelSize[] = [
  [672, 1568],
  [688, 1504],
  [720, 1456],
  [752, 1392],
  [800, 1328],
  [832, 1248],
  [880, 1184],
  [944, 1104],
  [1024, 1024],
  [1104, 944],
  [1184, 880],
  [1248, 832],
  [1328, 800],
  [1392, 752],
  [1456, 720],
  [1504, 688],
  [1568, 672],
].map(([width, height]) => ({ width, height }))

export function kontextReferenceSize(width: number, height: number): PixelSize {
  const ratio = width / Math.max(height, 1)
  const distance = (size: PixelSize) => Math.abs(size.width / size.height - ratio)
  return { ...KONTEXT_RESOLUTIONS.reduce((best, size) => (distance(size) < distance(best) ? size : best)) }
}

/** Keeps the picture's shape; it may grow. */
export function scaleToTotalPixels(
  width: number,
  height: number,
  megapixels: number,
  resolutionSteps: number,
): PixelSize {
  if (width <= 0 || height <= 0 || megapixels <= 0) return { width, height }
  const step = Math.max(1, Math.round(resolutionSteps))
  const scale = Math.sqrt(Math.floor(megapixels * MEGAPIXEL) / (width * height))
  const fit = (edge: number) => Math.max(step, Math.round((edge * scale) / step) * step)
  return { width: fit(width), height: fit(height) }
}

/** Absent: leave the picture as it is. */
export function fittedReferenceSize(
  width: number,
  height: number,
  workflow: unknown,
  budget?: PixelBudget,
): PixelSize | undefined {
  const nodes = isRecord(workflow) ? Object.values(workflow).filter(isRecord) : []
  const ofClass = (name: string) => nodes.filter((node) => node.class_type === name)
  if (ofClass('FluxKontextImageScale').length > 0) return kontextReferenceSize(width, height)

  const scalers = ofClass('ImageScaleToTotalPixels').map(({ inputs }) => (isRecord(inputs) ? inputs : {}))
  if (scalers.length > 0) {
    const megapixels = Math.min(...scalers.map((inputs) => numberOrOne(inputs.megapixels)))
    const steps = Math.max(...scalers.map((inputs) => numberOrOne(inputs.resolution_steps)))
    return scaleToTotalPixels(width, height, megapixels, steps)
  }

  if (!budget || budget.megapixels <= 0 || width <= 0 || height <= 0) return undefined
  if (width * height <= budget.megapixels * MEGAPIXEL) return undefined
  return scaleToTotalPixels(width, height, budget.megapixels, budget.resolutionSteps)
}

/** Only video workflows lack a scale node of their own; there a reference shrinks to the size of the video. */
export function referencePixelBudget(
  category: string | undefined,
  width: number,
  height: number,
): PixelBudget | undefined {
  const pixels = width * height
  if (category !== 'create-videos' || !Number.isFinite(pixels) || pixels <= 0) return undefined
  return { megapixels: pixels / MEGAPIXEL, resolutionSteps: 16 }
}

/** The place that a picture chosen from the history takes; absent when it already has one. */
export function referenceSlotToFill(slots: ReferenceInputSlot[], url: string): number | undefined {
  if (!url || slots.length === 0 || slots.some(({ value }) => value === url)) return undefined
  return Math.max(
    0,
    slots.findIndex(({ optional }) => !optional),
  )
}

/** An input may be a link to another node. */
function numberOrOne(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 1
}
