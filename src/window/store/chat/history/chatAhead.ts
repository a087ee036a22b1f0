/** Which chat or agent session another chat waits for, by the name that the history gives it. */
import { t } from '../../../lib/texts.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useI18N } from '../../i18n.ts'
import { useConversations } from '../conversations.ts'
import { conversationTitle } from './entries.ts'
import { queueOrdinal } from './labels.ts'

/** Nothing for a chat of the phone: who sits here need not be who writes there. */
export function labelBehindChat(place: number, key: string): string | undefined {
  const { conversationList, getThreadMeta } = useConversations()
  const messages = conversationList[key]
  const chat = messages?.length ? conversationTitle(messages) : laterStores.agentMode?.sessions[key]?.title
  if (!chat || getThreadMeta(key)?.kind === 'homeAgent') return undefined
  return t('HISTORY_WAITS_FOR_CHAT', { position: queueOrdinal(place, useI18N().langName), chat })
}
