/**
 * Counts as people read them. `Intl` writes much the same, but the browser needs 15 ms to set that up, and the window would
 * open later by as much.
 */
import { t } from './texts.ts'

const UNITS = ['', 'K', 'M', 'B']

/** 4.1K, 33K, 1.5M: tokens are counted like that in every language. */
export function compactCount(count: number): string {
  let unit = 0
  let size = 1
  while (Math.round(count / size) >= 1000 && unit < UNITS.length - 1) {
    size *= 1000
    unit += 1
  }
  const tenths = Math.round((count / size) * 10)
  return `${unit > 0 && tenths < 100 ? tenths / 10 : Math.round(count / size)}${UNITS[unit]}`
}

/** 32,768, or 32.768 in German. */
export function groupedCount(count: number): string {
  return String(count).replace(/\B(?=(?:\d{3})+$)/g, t('COM_GROUP_MARK'))
}
