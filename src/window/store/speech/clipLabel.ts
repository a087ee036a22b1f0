import type { ConversationThreadMeta } from '../../../common/types/chat.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { HOME_AGENT_CONVERSATION_TITLE } from '../chat/conversationNames.ts'

const LONGEST = 50

/** What the speech files of a conversation are named after: its title, else how it began. */
export function conversationLabelForTtsFile(
  conversationKey: string,
  messages: readonly ZmbxUiMessage[] = [],
  thread?: Pick<ConversationThreadMeta, 'kind'>,
): string {
  const [first] = messages
  const title = first?.metadata?.conversationTitle?.trim()
  if (title) return title
  if (thread?.kind === 'homeAgent') return HOME_AGENT_CONVERSATION_TITLE
  const text = first?.parts.find((part) => part.type === 'text')?.text.trim()
  return text?.slice(0, LONGEST) || `chat_${conversationKey.slice(-8)}`
}
