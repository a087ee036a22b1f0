/** The messages that a transcript shows, with what is going on in them and what can be done with them. */
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import { useConversations } from '../../store/chat/conversations.ts'
import { useOpenAiCompatibleChat } from '../../store/chat/turns/openAiCompatibleChat.ts'

/** Getters over a store serve best: each member is read where it is drawn, so a new word touches the newest message alone. */
export interface ShownThread {
  /** A conversation's key or an agent session's id, under which its activities and its questions are found. */
  readonly key: string
  readonly earlier: readonly ZmbxUiMessage[]
  readonly newest: ZmbxUiMessage | undefined
  /** It isn't among the messages yet: its model is still being fetched. */
  readonly waitingPrompt?: ZmbxUiMessage
  readonly processing: boolean
  readonly error?: string
  /** Why the newest question has no answer. */
  readonly failure?: string
  /** The user ended the newest answer. */
  readonly isStopped?: boolean
  readonly reasoningInProgress: boolean
  /** Milliseconds since 1970. */
  readonly reasoningStartedAt: number
  /** Who answers, when it isn't the application itself. */
  readonly speaker?: 'agent'
  /** Without these a message has no such buttons. */
  regenerate?(messageId: string): Promise<void>
  removeMessage?(messageId: string): void
}

/** The thread of the conversation on screen. */
export function useConversationThread(): ShownThread {
  const chat = useOpenAiCompatibleChat()
  const conversations = useConversations()
  return {
    get key() {
      return conversations.activeKey
    },
    get earlier() {
      return chat.thread?.earlier ?? []
    },
    get newest() {
      return chat.thread?.newest
    },
    get waitingPrompt() {
      return chat.waitingPrompt
    },
    get processing() {
      return chat.processing
    },
    get error() {
      return chat.error
    },
    get failure() {
      return chat.failure
    },
    get isStopped() {
      return chat.isStopped
    },
    get reasoningInProgress() {
      return chat.reasoningInProgress
    },
    get reasoningStartedAt() {
      return chat.reasoningStartedAt
    },
    regenerate: chat.regenerate,
    removeMessage: chat.removeMessage,
  }
}
