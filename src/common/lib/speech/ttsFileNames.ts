/** Names generated speech clips, so that they group by conversation and sort by time. */
import { toFileSegment } from './fileSegment.ts'

interface TtsFileNameParts {
  conversationKey: string
  conversationLabel: string
  /** What the caller, such as a model, wants the clip to be called. */
  userSlug?: string
  now?: Date
}

export function buildTtsAudioFileName({
  conversationKey,
  conversationLabel,
  userSlug = '',
  now = new Date(),
}: TtsFileNameParts): string {
  const wish = userSlug.trim()
  const parts = [
    toFileSegment(conversationLabel, 36) || 'untitled',
    toFileSegment(conversationKey.slice(-10), 12) || 'untitled',
    formatTtsAudioTimestamp(now),
    ...(wish ? [toFileSegment(wish.replace(/\.wav$/i, ''), 24) || 'untitled'] : []),
  ]
  return `${parts.join('_')}.wav`
}

/** In local time. */
export function formatTtsAudioTimestamp(time: Date): string {
  const two = (figure: number) => String(figure).padStart(2, '0')
  const day = `${String(time.getFullYear()).padStart(4, '0')}${two(time.getMonth() + 1)}${two(time.getDate())}`
  const clock = two(time.getHours()) + two(time.getMinutes()) + two(time.getSeconds())
  return `${day}_${clock}${String(time.getMilliseconds()).padStart(3, '0')}`
}
