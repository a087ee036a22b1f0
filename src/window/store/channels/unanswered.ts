/**
 * Messages outlast a reload at most, and the end of the application takes them along, with the answer that is being written. Whoever
 * sent them hears so at once, or after the next start when the end was sudden: it is kept where somebody waits, never what was said.
 */
import { shallowRef } from 'vue'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { ChannelAdapter, InboundMeta } from '../../lib/channels/adapter.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'
import { reportSilently } from './place.ts'

interface Question {
  kind: ChannelKind
  meta?: InboundMeta
}

export type Unanswered = ReturnType<typeof setUpUnanswered>

export function setUpUnanswered(storageKey: string) {
  /** In their order; the one in hand counts. */
  const unanswered = shallowRef<Question[]>([])
  persistPick(storageKey, { unanswered })
  /** Those of the page before this one, unless they go on here. */
  const lost = new Set(unanswered.value)
  const hearing = new Set<ChannelKind>()
  let isClosing = false

  const questionsAt = (kind: ChannelKind) => unanswered.value.filter((question) => question.kind === kind)
  const lostAt = (kind: ChannelKind) => questionsAt(kind).filter((question) => lost.has(question))

  function add(kind: ChannelKind, meta?: InboundMeta): Question {
    const question = { kind, ...(meta && { meta }) }
    unanswered.value = [...unanswered.value, question]
    return question
  }

  function forget(questions: Question[]): void {
    unanswered.value = unanswered.value.filter((question) => !questions.includes(question))
  }

  /** Once for all of them. A channel that doesn't take it yet hears it the next time. */
  async function tell(adapter: ChannelAdapter, questions: Question[]): Promise<void> {
    const { kind } = adapter
    if (questions.length === 0 || hearing.has(kind)) return
    hearing.add(kind)
    try {
      const text = adapter.formatMarkdown(t('CHANNEL_QUESTION_APP_CLOSED'))
      if ((await adapter.post(text, questions.at(-1)!.meta)).success) forget(questions)
    } catch (error) {
      reportSilently('homeAgent: telling of a lost message failed', error)
    } finally {
      hearing.delete(kind)
    }
  }

  return {
    /** Somebody waits there from now on. */
    add,
    /** The first ones there. */
    answered(kind: ChannelKind, count = 1): void {
      const waiting = questionsAt(kind).filter((question) => !lost.has(question))
      if (!isClosing) forget(waiting.slice(0, count))
    },
    /** The page before this one was at the first of its questions, which has its answer now; it may be told more than once. */
    answeredAfterAll: (kind: ChannelKind) => forget([...lost].filter((question) => question.kind === kind).slice(0, 1)),
    /** The page before this one has left so many of its questions to this one. */
    takenOver: (kind: ChannelKind, count: number) =>
      lostAt(kind)
        .slice(-count)
        .forEach((question) => lost.delete(question)),
    /** Nobody waits there any more. */
    clear: (kind: ChannelKind) => void (isClosing || forget(questionsAt(kind))),
    /** An answer that the window took for sent went with the service. */
    addLost: (kind: ChannelKind) => void lost.add(add(kind)),
    /** From now on nothing ends in an answer, and only who has been told waits no longer. */
    applicationCloses: () => void (isClosing = true),
    /** Whom the last end of the application surprised. */
    tellLost: (adapter: ChannelAdapter) => tell(adapter, lostAt(adapter.kind)),
    /** Whoever waits now. */
    tellWaiting: (adapter: ChannelAdapter) => tell(adapter, questionsAt(adapter.kind)),
  }
}
