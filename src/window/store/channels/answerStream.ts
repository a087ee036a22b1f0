/**
 * Shows an answer in its channel while it is written. The text of a moment is one draft; media that tools make go out between
 * two drafts, in their order, each below the words that led up to it.
 */
import { extractToolMedia } from '../../../common/lib/chat/tools/toolMedia.ts'
import { settlesWithin } from '../../../common/lib/settlesWithin.ts'
import type { ToolMedia, ZmbxUiMessage, ZmbxUiMessagePart } from '../../../common/types/message.ts'
import type { RawPart } from '../../lib/channels/adapter.ts'
import type { Place } from './place.ts'

const TICK_MS = 250
/** The last words belong below the media before them, but an answer's end isn't kept back for a long upload. */
const LAST_WORDS_WAIT_MS = 3000

/** A text that still grows when a draft is settled: its rest belongs into the next one. */
interface Cut {
  part: number
  length: number
}

export interface AnswerStreamOptions {
  /** The thread's messages as they are at this moment. */
  messages(): readonly ZmbxUiMessage[]
  /** The last one before it, where the answer has begun already. */
  previousAnswer?: string
  sendMedium(place: Place, medium: ToolMedia): Promise<void>
  log(message: string, error: unknown): void
}

export function streamAnswer(place: Place, options: AnswerStreamOptions) {
  const { messages, sendMedium, log } = options
  const { adapter, meta } = place
  const previousAnswer = options.previousAnswer ?? lastAnswer(messages())?.id
  const shipped = new Set<number>()
  let draft = adapter.createDraftStream(meta)
  /** What earlier messages in the channel hold already. */
  let settled: Cut = { part: 0, length: 0 }
  let mediaInFlight = 0
  let media: Promise<void> = Promise.resolve()
  /** Its newest message, on its way: nothing may overtake it. */
  let words: Promise<void> = Promise.resolve()
  let isStopped = false
  /** The answer once it has ended: the thread may go on meanwhile. */
  let whole: readonly ZmbxUiMessagePart[] | undefined

  /** An answer of an earlier turn is never shown again. */
  function partsOfTurn(): readonly ZmbxUiMessagePart[] {
    if (whole) return whole
    const answer = lastAnswer(messages())
    return answer && answer.id !== previousAnswer ? answer.parts : []
  }

  /** The parts from one cut to another. */
  function between(
    parts: readonly ZmbxUiMessagePart[],
    from: Cut,
    to: Cut = { part: parts.length, length: 0 },
  ): RawPart[] {
    return parts.slice(from.part, to.length > 0 ? to.part + 1 : to.part).map((part, index) => {
      const raw = part as RawPart
      const position = from.part + index
      const start = position === from.part ? from.length : 0
      const end = position === to.part ? to.length : undefined
      return start || end !== undefined ? { ...raw, text: raw.text?.slice(start, end) } : raw
    })
  }

  /** Up to and with the part that made the medium, else up to the last word. */
  async function checkpoint(madeBy?: number): Promise<void> {
    if (isStopped) return words.catch(() => {})
    const parts = partsOfTurn()
    const next = madeBy === undefined ? endOf(parts) : { part: madeBy + 1, length: 0 }
    if (next.part < settled.part || (next.part === settled.part && next.length <= settled.length)) return
    const shown = between(parts, settled, next)
    // A tool is still at work when it asks something, and no longer above the picture that it has made.
    const text = madeBy === undefined ? adapter.formatDraft(shown) : adapter.formatFinal(shown)
    const finished = draft
    // Before the wait: what comes meanwhile is the next draft's.
    settled = next
    draft = adapter.createDraftStream(meta)
    words = finished.finalize(text)
    await words
  }

  function queueMedia(parts: readonly ZmbxUiMessagePart[]): void {
    parts.forEach((part, index) => {
      if (shipped.has(index)) return
      const items = extractToolMedia(part)
      if (items.length === 0) return
      shipped.add(index)
      mediaInFlight++
      media = media
        .then(async () => {
          await checkpoint(index)
          for (const item of items) await sendMedium(place, item)
        })
        .catch((error) => log('homeAgent: sending media failed', error))
        .finally(() => void mediaInFlight--)
    })
  }

  function tick(): void {
    const parts = partsOfTurn()
    if (parts.length === 0) return
    // Words that belong below a picture must not appear above it.
    if (mediaInFlight === 0) {
      const text = adapter.formatDraft(between(parts, settled))
      if (text) draft.update(text)
    }
    queueMedia(parts)
  }
  const timer = setInterval(tick, TICK_MS)

  return {
    checkpoint: () => checkpoint(),
    /** What is written so far stays, and nothing follows it. */
    async end(): Promise<void> {
      clearInterval(timer)
      await checkpoint()
      isStopped = true
    },
    /** What the turn has said, to be read aloud. */
    text: () =>
      partsOfTurn()
        .map((part) => (part.type === 'text' ? part.text : ''))
        .join(''),
    /** Media that take too long follow the last words. Settles when everything has been sent. */
    async flush(): Promise<void> {
      if (isStopped) return
      clearInterval(timer)
      whole = partsOfTurn()
      queueMedia(whole)
      await settlesWithin(
        media.catch(() => {}),
        LAST_WORDS_WAIT_MS,
      )
      isStopped = true
      const rest = adapter.formatFinal(between(whole, settled))
      words = words.catch(() => {}).then(() => draft.finalize(rest))
      await words
      await media
    },
  }
}

function lastAnswer(messages: readonly ZmbxUiMessage[]): ZmbxUiMessage | undefined {
  return messages.findLast(({ role }) => role === 'assistant')
}

/** A part that is still being written stays open at its last word. */
function endOf(parts: readonly ZmbxUiMessagePart[]): Cut {
  const last = parts.at(-1)
  const isGrowing = last && (last.type === 'text' || last.type === 'reasoning') && last.state !== 'done'
  return isGrowing ? { part: parts.length - 1, length: last.text.length } : { part: parts.length, length: 0 }
}
