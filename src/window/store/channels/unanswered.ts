/**
 * Messages wait in memory alone, and the end of the application takes them along, with the answer that is being written. Whoever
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
  persistPick(storageKey, { unanswered })
  const lost = { ...unanswered.value }

  function clear(kind: ChannelKind): void {
    delete lost[kind]
    delete unanswered.value[kind]
  }

  async function tell(adapter: ChannelAdapter, meta: InboundMeta | undefined): Promise<void> {
    if (!meta) return
    clear(adapter.kind)
    await adapter
      .post(adapter.formatMarkdown(t('CHANNEL_QUESTION_APP_CLOSED')), meta)
      .catch((error) => reportSilently('homeAgent: telling of a lost message failed', error))
  }

  return {
    /** Somebody waits there from now on. */
    add: (kind: ChannelKind, meta: InboundMeta = {}) => void (unanswered.value[kind] = meta),
    /** Everybody there has an answer, or knows that none comes. */
    clear,
    /** Whom the last end of the application surprised. */
    tellLost: (adapter: ChannelAdapter) => tell(adapter, lost[adapter.kind]),
    /** Whoever waits now. */
    tellWaiting: (adapter: ChannelAdapter) => tell(adapter, unanswered.value[adapter.kind]),
  }
}
