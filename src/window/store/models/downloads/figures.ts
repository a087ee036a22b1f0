/**
 * What a download's reports come to on screen: time left, overall progress, total size. The service writes sizes out
 * already (`3.20G`, in powers of 1024), so a total means reading them back.
 */
import { formatBytes } from '../../../lib/bytes.ts'
import { localFigure } from '../../../lib/texts.ts'
import type { ModelDownloadProgress } from './client.ts'

const UNITS = 'BKMGTPEZY'
const SIZE = new RegExp(`^\\s*(-?[\\d.]+)\\s*([${UNITS}])?B?\\s*$`, 'i')

/** Bytes; nothing for a text that is no size. */
export function parseHumanSize(text: string): number | undefined {
  const [, figure, unit = 'B'] = SIZE.exec(text) ?? []
  const value = figure === undefined ? NaN : Number(figure)
  return Number.isFinite(value) ? value * 1024 ** UNITS.indexOf(unit.toUpperCase()) : undefined
}

export function formatHumanSize(bytes: number): string {
  let value = bytes
  let unit = 0
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit += 1
  }
  return value.toFixed(unit === 0 ? 0 : 2) + UNITS[unit]
}

/** A size or a speed of the service in units that people know. */
export function shownSize(text = ''): string {
  const speed = text.endsWith('/s')
  const bytes = parseHumanSize(speed ? text.slice(0, -2) : text)
  return bytes === undefined ? localFigure(text) : formatBytes(bytes) + (speed ? '/s' : '')
}

/** The sum of the texts that are sizes; nothing when none is. */
export function sumHumanSizes(texts: readonly string[]): string | undefined {
  const sizes = texts.map(parseHumanSize).filter((size) => size !== undefined)
  return sizes.length > 0 ? formatHumanSize(sizes.reduce((sum, size) => sum + size, 0)) : undefined
}

/** From 0 to 100, over all models of the download. */
export function downloadPercent(progress: ModelDownloadProgress | undefined): number {
  if (!progress || progress.total <= 0) return 0
  // The report that follows a finished model has no speed, and that model already counts.
  const current = progress.speed ? progress.percent / 100 : 0
  return Math.min(((progress.completed + current) / progress.total) * 100, 100)
}

export const UNKNOWN_TIME = '--'

interface RateSample {
  at: number
  perSecond: number
}

/** Time left, by the mean of the speeds measured lately. A value that doesn't grow starts the estimate over. */
export class EtaEstimator {
  readonly #maximum: number
  readonly #windowMs: number
  readonly #enoughMs: number
  #samples: RateSample[] = []
  #last: { value: number; at: number } | undefined

  constructor(maximum = 100, windowSeconds = 30, enoughSeconds = 5) {
    this.#maximum = maximum
    this.#windowMs = windowSeconds * 1000
    this.#enoughMs = enoughSeconds * 1000
  }

  reset(): void {
    this.#samples = []
    this.#last = undefined
  }

  /** Seconds left; nothing while they can't be told. */
  update(value: number): number | undefined {
    const at = Date.now()
    const last = this.#last
    if (last && value <= last.value) this.#samples = []
    this.#last = { value, at }
    if (!last || value <= last.value || at <= last.at) return undefined
    this.#samples.push({ at, perSecond: ((value - last.value) * 1000) / (at - last.at) })
    this.#samples = this.#samples.filter((sample) => sample.at >= at - this.#windowMs)
    const mean = this.#samples.reduce((sum, { perSecond }) => sum + perSecond, 0) / this.#samples.length
    return (this.#maximum - value) / mean
  }

  /** `UNKNOWN_TIME` until the samples cover enough time to be trusted. */
  updateAndEstimate(value: number): string {
    const seconds = this.update(value)
    const [first, last] = [this.#samples[0], this.#samples.at(-1)]
    const isKnown = first && last && first !== last && last.at - first.at >= this.#enoughMs
    return isKnown && seconds !== undefined && Number.isFinite(seconds) && seconds >= 0
      ? formatDuration(seconds)
      : UNKNOWN_TIME
  }
}

function formatDuration(exact: number): string {
  const all = Math.round(exact)
  const [hours, minutes, seconds] = [Math.floor(all / 3600), Math.floor((all % 3600) / 60), all % 60]
  if (hours > 0) return `${hours}h ${minutes}m ${seconds}s`
  return minutes > 0 ? `${minutes}m ${seconds}s` : `${seconds}s`
}
