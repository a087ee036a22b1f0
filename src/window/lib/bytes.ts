import { localFigure } from './texts.ts'

const NOTHING = '—'
const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

/** The decimal goes where the number has two digits before it. */
export function formatBytes(bytes?: number): string {
  if (bytes === undefined) return NOTHING
  let value = bytes
  let unit = 0
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit += 1
  }
  return localFigure(`${value.toFixed(unit === 0 || value >= 9.95 ? 0 : 1)} ${UNITS[unit]}`)
}
