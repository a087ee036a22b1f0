/** Names around conversations that stored files rely on. */
import type { ZmbxUiMessage } from '../../../common/types/message.ts'

/** The key of the one Home Agent thread that older versions kept. */
export const HOME_AGENT_CONVERSATION_KEY = '__zmbx_home_agent__'
export const HOME_AGENT_CONVERSATION_TITLE = 'Home Agent'
/** Every Home Agent thread runs on this preset, whatever the desktop shows. */
export const HOME_AGENT_CHAT_PRESET_NAME = 'Home Agent'

/** The name that the user gave a conversation lies on its first message. */
export function withTitle([first, ...others]: readonly ZmbxUiMessage[], title: string): ZmbxUiMessage[] {
  return first ? [{ ...first, metadata: { ...first.metadata, conversationTitle: title } }, ...others] : []
}
