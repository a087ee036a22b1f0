/**
 * Messages outlast a reload at most, and the end of the application takes them along, with the answer that is being written. Whoever
 * sent them hears so at once, or after the next start when the end was sudden: it is kept where somebody waits, never what was said.
 */
import { ref } from 'vue'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { ChannelAdapter, InboundMeta } from '../../lib/channels/adapter.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'
import { reportSilently } from './place.ts'

export type Unanswered = ReturnType<typeof setUpUnanswered>

export function setUpUnanswered(storageKey: string) {
  const unanswered = ref<Partial<Record<ChannelKind, InboundMeta>>>({})
  /** Questions; the one in hand counts. */
  const waiting = ref<Partial<Record<ChannelKind, number>>>({})
  persistPick(storageKey, { unanswered, waiting })
  const [lost, lostQuestions] = [{ ...unanswered.value }, waiting.value]
  waiting.value = {}
  const hearing = new Set<ChannelKind>()
  let isClosing = false

  function clear(kind: ChannelKind): void {
    if (!isClosing) forget(kind)
  }

  /** Somebody may have written meanwhile, and waits now. */
  function forgetLost(kind: ChannelKind): void {
    if (unanswered.value[kind] === lost[kind]) delete unanswered.value[kind]
    delete lost[kind]
  }

  function forget(kind: ChannelKind): void {
    delete lost[kind]
    delete unanswered.value[kind]
    delete waiting.value[kind]
  }

  /** Whether the channel has taken it. */
  async function tell(adapter: ChannelAdapter, meta: InboundMeta): Promise<boolean> {
    try {
      return (await adapter.post(adapter.formatMarkdown(t('CHANNEL_QUESTION_APP_CLOSED')), meta)).success
    } catch (error) {
      reportSilently('homeAgent: telling of a lost message failed', error)
      return false
    }
  }

  return {
    /** Somebody waits there from now on. */
    add(kind: ChannelKind, meta: InboundMeta = {}): void {
      unanswered.value[kind] = meta
      waiting.value[kind] = (waiting.value[kind] ?? 0) + 1
    },
    answered: (kind: ChannelKind) => void (waiting.value[kind] = (waiting.value[kind] ?? 1) - 1),
    /** The page before this one was at the first of its questions, which has its answer now. */
    answeredAfterAll(kind: ChannelKind): void {
      if ((lostQuestions[kind] ?? 1) <= 1) forgetLost(kind)
    },
    /** The page before this one has left so many of its questions to this one. Until they are in line somebody waits there still. */
    takenOver(kind: ChannelKind, count: number): void {
      const rest = (lostQuestions[kind] ?? count) - count
      lostQuestions[kind] = rest
      if (rest <= 0) delete lost[kind]
    },
    /** Everybody who has written there since the start has an answer. */
    allAnswered(kind: ChannelKind): void {
      delete waiting.value[kind]
      if (!isClosing && unanswered.value[kind] !== lost[kind]) delete unanswered.value[kind]
    },
    /** Nobody waits there any more. */
    clear,
    /** An answer that the window took for sent went with the service. */
    addLost(kind: ChannelKind): void {
      unanswered.value[kind] ??= {}
      lost[kind] ??= unanswered.value[kind]
    },
    /** From now on nothing ends in an answer, and only who has been told waits no longer. */
    applicationCloses: () => void (isClosing = true),
    /** Whom the last end of the application surprised. A channel that doesn't take it yet hears it the next time. */
    async tellLost(adapter: ChannelAdapter): Promise<void> {
      const { kind } = adapter
      const meta = lost[kind]
      if (!meta || hearing.has(kind)) return
      hearing.add(kind)
      const hasHeard = await tell(adapter, meta)
      hearing.delete(kind)
      if (hasHeard) forgetLost(kind)
    },
    /** Whoever waits now. */
    async tellWaiting(adapter: ChannelAdapter): Promise<void> {
      const meta = unanswered.value[adapter.kind]
      if (meta && (await tell(adapter, meta))) forget(adapter.kind)
    },
  }
}
