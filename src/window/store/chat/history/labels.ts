/** Words for when something happened, what a session waits for, and a place in a queue. */
import type { PauseReason, PauseReasonKind } from '../../../../common/types/lifecycle.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'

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
  return { label: reason.summary ? `${label} · ${reason.summary}` : label, short }
}

/** "1st", "2nd": every language has patterns of its own. */
export function queueOrdinal(position: number, locale: string): string {
  return t(ordinalPattern(position, locale), { n: position })
}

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

export function dayLabel(time: number, now = Date.now()): string {
  const day = new Date(time)
  const yesterday = new Date(now)
  yesterday.setDate(yesterday.getDate() - 1)
  if (day.toDateString() === new Date(now).toDateString()) return 'Today'
  if (day.toDateString() === yesterday.toDateString()) return 'Yesterday'
  return day.toLocaleDateString(undefined, { weekday: 'short', month: 'short', day: 'numeric' })
}

export function relativeTime(time: number, now = Date.now()): string {
  const minutes = Math.round((now - time) / 60_000)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes} min ago`
  const hours = Math.round(minutes / 60)
  return hours < 24 ? `${hours} h ago` : `${Math.round(hours / 24)} d ago`
}
