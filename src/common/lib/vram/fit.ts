/** Whether a model fits a graphics card, and how well. */
import { GIB } from './units.ts'

/** The rest covers what the driver and the Vulkan runtime break into pieces. */
const VRAM_USABLE_FRACTION = 0.9
/** Leaves room for the small servers that a turn may start beside the model. */
const VRAM_EASY_FRACTION = 0.7
/** What the operating system keeps when the GPU shares the computer's memory. */
const HOST_RESERVE_BYTES = 4 * GIB
/** Every model is judged at this context size too, so that two of them compare. */
export const REFERENCE_CONTEXT_TOKENS = 8192

interface VramBudget {
  memTotalBytes: number
  memUsedBytes?: number
  /** Of the model that is loaded now: it goes when the next one comes, so its share isn't charged twice. */
  residentEstimateBytes?: number
  /** Given when the GPU uses the computer's memory. */
  hostFreeBytes?: number
}

interface VramFit {
  requiredBytes: number
  emptyCardBudgetBytes: number
  liveBudgetBytes: number
  fitsEmptyCard: boolean
  fitsLive: boolean
  fitsHost?: boolean
}

/** `tight` still loads, `over` doesn't. */
export type VramFitLevel = 'easy' | 'tight' | 'over'
/** `unknown`: the model's file could not be read. */
export type VramFitVerdict = VramFitLevel | 'unknown'
/** How full the chip's gauge is. */
type VramFitBars = 1 | 2 | 3

export function emptyCardBudgetBytes(totalBytes: number, fraction = VRAM_USABLE_FRACTION): number {
  return Math.max(0, totalBytes * fraction)
}

export function liveBudgetBytes(budget: VramBudget, fraction = VRAM_USABLE_FRACTION): number {
  const { memTotalBytes, memUsedBytes = 0, residentEstimateBytes = 0 } = budget
  const free = memTotalBytes - memUsedBytes + residentEstimateBytes
  return Math.max(0, Math.min(emptyCardBudgetBytes(memTotalBytes, fraction), free))
}

export function fitVram(requiredBytes: number, budget: VramBudget): VramFit {
  const empty = emptyCardBudgetBytes(budget.memTotalBytes)
  const live = liveBudgetBytes(budget)
  return {
    requiredBytes,
    emptyCardBudgetBytes: empty,
    liveBudgetBytes: live,
    fitsEmptyCard: requiredBytes <= empty,
    fitsLive: requiredBytes <= live,
    ...(budget.hostFreeBytes !== undefined && {
      fitsHost: requiredBytes <= Math.max(0, budget.hostFreeBytes - HOST_RESERVE_BYTES),
    }),
  }
}

export function bothFit(oneBytes: number, otherBytes: number, budget: VramBudget): boolean {
  return oneBytes + otherBytes <= liveBudgetBytes(budget)
}

export function vramFitLevel(
  requiredBytes: number,
  usableBytes: number,
  easyFraction = VRAM_EASY_FRACTION,
): VramFitLevel {
  if (usableBytes <= 0 || requiredBytes > usableBytes) return 'over'
  return requiredBytes <= usableBytes * easyFraction ? 'easy' : 'tight'
}

export function vramFitBars(
  requiredBytes: number,
  usableBytes: number,
  easyFraction = VRAM_EASY_FRACTION,
): VramFitBars {
  if (vramFitLevel(requiredBytes, usableBytes, easyFraction) !== 'easy') return 3
  return requiredBytes <= (usableBytes * easyFraction) / 2 ? 1 : 2
}
