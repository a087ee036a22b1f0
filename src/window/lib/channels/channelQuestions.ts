/**
 * Questions with two buttons, Confirm and Cancel, in a channel. The same question mostly stands on the desktop as well, and
 * whoever answers first wins; the message then says what came of it, and has no buttons any more. A question is open before its
 * message has been sent, so the last word on it may have to wait for that message.
 */
import { parseConfirmationReply } from '../../../common/lib/channels/vocabulary.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import { t } from '../texts.ts'
import { personAt, type ChannelAdapter, type ChannelMessageRef, type InboundMeta } from './adapter.ts'

const CALLBACK = /^confirm:([a-z0-9]{1,16}):(yes|no)$/
const ID_LENGTH = 6

interface ChannelQuestionAsk {
  adapter: ChannelAdapter
  meta?: InboundMeta
  summaryMarkdown: string
  /** A typed yes or no answers too, and any other text declines. */
  typedReply?: boolean
  /** Then it counts as declined. */
  timeoutMs?: number
  /** Settles what is being written there, so that the question stands below it. */
  beforeSend?(): Promise<void>
}

export interface ChannelQuestion {
  id: string
  /** Never settles for a question that was retired. */
  answer: Promise<boolean>
  /** Rewrites the line under the question, open or not. */
  edit(note: string): void
}

interface InboundAnswer {
  text?: string
  callback?: string
}

interface OpenQuestion {
  adapter: ChannelAdapter
  meta?: InboundMeta
  typedReply: boolean
  timer?: ReturnType<typeof setTimeout>
  resolve(answer: boolean): void
  /** Writes the last word under the question. */
  conclude(note: string): void
  expire(): void
}

export type ChannelQuestions = ReturnType<typeof createChannelQuestions>

export function createChannelQuestions(log: (message: string, error: unknown) => void) {
  const open = new Map<string, OpenQuestion>()

  function ask({
    adapter,
    meta,
    summaryMarkdown,
    typedReply = false,
    timeoutMs,
    beforeSend,
  }: ChannelQuestionAsk): ChannelQuestion {
    const id = newId((taken) => open.has(taken))
    const { promise, resolve } = Promise.withResolvers<boolean>()
    let ref: ChannelMessageRef | undefined
    let outcome: string | undefined
    let editing: Promise<unknown> = Promise.resolve()

    /** One after another, or a line about progress could replace the last one. */
    function rewrite(): void {
      const [place, note] = [ref, outcome]
      if (!place || note === undefined) return
      editing = editing
        .then(() => adapter.editKeyboardMessage(place, adapter.formatMarkdown(`${summaryMarkdown}\n\n${note}`), meta))
        .catch((error) => log('channelQuestions: settle edit failed:', error))
    }

    function conclude(note: string): void {
      outcome = note
      rewrite()
    }

    async function send(): Promise<void> {
      await beforeSend?.().catch((error) => log('channelQuestions: beforeSend failed:', error))
      const buttons = [
        { text: t('CHANNEL_QUESTION_CONFIRM'), callbackData: `confirm:${id}:yes` },
        { text: t('CHANNEL_QUESTION_CANCEL'), callbackData: `confirm:${id}:no` },
      ]
      try {
        ;({ ref } = await adapter.keyboard(adapter.formatMarkdown(summaryMarkdown), [buttons], meta))
        rewrite()
      } catch (error) {
        log('channelQuestions: prompt send failed:', error)
      }
    }

    function expire(): void {
      if (!close(id)) return
      if (!ref) say(adapter, t('CHANNEL_NO_RESPONSE'), meta, 'channelQuestions: timeout reply failed:')
      conclude(t('CHANNEL_NO_RESPONSE'))
      resolve(false)
    }

    const question: OpenQuestion = { adapter, meta, typedReply, resolve, conclude, expire }
    if (timeoutMs !== undefined) question.timer = setTimeout(expire, timeoutMs)
    open.set(id, question)
    void send()
    return { id, answer: promise, edit: conclude }
  }

  /** Whoever closes it has the last word. */
  function close(id: string): OpenQuestion | undefined {
    const question = open.get(id)
    clearTimeout(question?.timer)
    open.delete(id)
    return question
  }

  /** In a post: a reply would end what is just being written there. */
  function say(adapter: ChannelAdapter, text: string, meta: InboundMeta | undefined, failure: string): void {
    adapter.post(adapter.formatRichSnippet(text), meta).catch((error) => log(failure, error))
  }

  /** False when it wasn't open any more. */
  function settle(id: string, answer: boolean, note?: string): boolean {
    const question = close(id)
    question?.conclude(note ?? t(answer ? 'CHANNEL_QUESTION_CONFIRMED' : 'CHANNEL_QUESTION_CANCELLED'))
    question?.resolve(answer)
    return question !== undefined
  }

  /** Nobody gets an answer. */
  function retire(id: string, note: string): boolean {
    const question = close(id)
    question?.conclude(note)
    return question !== undefined
  }

  return {
    ask,
    settle,
    retire,
    isOpen: (id: string) => open.has(id),

    /** Every question with buttons alone that stands on another channel than this. */
    retireOutside(kind: ChannelKind | null, note: string): void {
      for (const [id, { adapter, typedReply }] of [...open]) {
        if (!typedReply && adapter.kind !== kind) retire(id, note)
      }
    },

    /** True when the message answered a question, or came too late for one. */
    handleInbound(adapter: ChannelAdapter, { text = '', callback }: InboundAnswer, meta?: InboundMeta): boolean {
      if (callback !== undefined) {
        if (!callback.startsWith('confirm:')) return false
        const [, id = '', answer] = CALLBACK.exec(callback) ?? []
        const isHere = open.get(id)?.adapter.kind === adapter.kind
        if (!isHere || !settle(id, answer === 'yes')) {
          say(adapter, t('CHANNEL_QUESTION_STALE'), meta, 'channelQuestions: stale-tap reply failed:')
        }
        return true
      }
      const person = personAt({ adapter, meta })
      const waiting = [...open].filter(([, question]) => question.typedReply && personAt(question) === person)
      if (waiting.length === 0) return false
      const reply = parseConfirmationReply(text)
      for (const [id] of waiting) settle(id, reply ?? false)
      return reply !== null
    },
  }
}

function newId(isTaken: (id: string) => boolean): string {
  const id = Array.from(crypto.getRandomValues(new Uint8Array(ID_LENGTH)), (byte) => (byte % 36).toString(36)).join('')
  return isTaken(id) ? newId(isTaken) : id
}
