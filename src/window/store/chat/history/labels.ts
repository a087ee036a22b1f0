/** Words for when something happened, what a session waits for, and a place in a queue. */
import type { PauseReason, PauseReasonKind } from '../../../../common/types/lifecycle.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'

/**
 * Keyed by every kind of reason, so a new kind needs its text before this compiles.
 */
const PAUSES: Record<PauseReasonKind, MessageKey> = {
  download: 'HISTORY_PAUSE_DOWNLOAD',
  'vram-warning': 'HISTORY_PAUSE_VRAM_WARNING',
  confirmation: 'HISTORY_PAUSE_CONFIRMATION',
  question: 'HISTORY_PAUSE_QUESTION',
}

/** `short` is the marker of a row; it needs a reason. */
export function pausedStatusLabel(reason: PauseReason | undefined): { label: string; short?: string } {
  if (!reason) return { label: t('HISTORY_STATUS_PAUSED') }
  const short = t(PAUSES[reason.kind])
  const label = t('HISTORY_STATUS_PAUSED_FOR', { reason: short })
  // The summary is added to the long label only; `short` stays the bare reason.
  return { label: reason.summary ? `${label} · ${reason.summary}` : label, short }
}

/** "1st", "2nd": every language has patterns of its own. */
export function queueOrdinal(position: number, locale: string): string {
  return t(ordinalPattern(position, locale), { n: position })
}

/**
 * English gives 'one' for 1, 21 and 31 but 'other' for 11, so 21 becomes "21st" and 11 "11th".
 * Categories without a pattern of their own, and locales that make `Intl` throw, fall through to
 * the last line.
 */
function ordinalPattern(position: number, locale: string): MessageKey {
  try {
    const category = new Intl.PluralRules(locale, { type: 'ordinal' }).select(position)
    if (category === 'one') return 'HISTORY_QUEUE_ORDINAL_ONE'
    if (category === 'two') return 'HISTORY_QUEUE_ORDINAL_TWO'
    if (category === 'few') return 'HISTORY_QUEUE_ORDINAL_FEW'
  } catch {
    // A locale that nobody knows.
  }
  return 'HISTORY_QUEUE_ORDINAL_OTHER'
}

export function dayLabel(time: number, now: number, locale: string): string {
  const day = new Date(time)
  const yesterday = new Date(now)
  // `setDate` carries over month borders: from 1 March, day 0 is the last of February. Subtracting
  // 24 hours instead could miss the day when the clocks change.
  yesterday.setDate(yesterday.getDate() - 1)
  // `toDateString` drops the time of day, so local calendar dates are compared.
  if (day.toDateString() === new Date(now).toDateString()) return t('HISTORY_DAY_TODAY')
  if (day.toDateString() === yesterday.toDateString()) return t('HISTORY_DAY_YESTERDAY')
  return day.toLocaleDateString(locale, { weekday: 'short', month: 'short', day: 'numeric' })
}

export function relativeTime(time: number, now = Date.now()): string {
  // Each unit is rounded from the already rounded smaller one: 59.5 minutes become 60, then 1
  // hour. A time slightly ahead of `now` gives zero or less and reads as just now.
  const minutes = Math.round((now - time) / 60_000)
  if (minutes < 1) return t('MODEL_MANAGER_TIME_JUST_NOW')
  if (minutes < 60) return t('HISTORY_TIME_MINUTES', { count: minutes })
  const hours = Math.round(minutes / 60)
  return hours < 24
    ? t('HISTORY_TIME_HOURS', { count: hours })
    : t('HISTORY_TIME_DAYS', { count: Math.round(hours / 24) })
}
