/** Chat turns and the answers to the questions of chat tools; the turns themselves stream as kernel events. */
import type { ChatAnswerPayload } from '../../common/types/asks.ts'
import {
  ChatReadinessSchema,
  type ChatReadinessArgs,
  type ChatSummarizeRequest,
  type ChatTurnRequest,
  type ChatTurnResume,
  type ChatTurnSubmitResult,
} from '../../common/types/chat.ts'
import type { chatRows, chatLoadRows } from '../../common/types/rows/chat.ts'
import { mutation, okWith } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface ChatDeps {
  /** Validates the request, starts the turn and answers before it runs. */
  submitChatTurn(request: ChatTurnRequest): Promise<ChatTurnSubmitResult>
  /** null: the conversation has no live turn. */
  resumeChatTurn(conversationKey: string): ChatTurnResume | null
  cancelChatTurn(conversationKey: string, turnId: string): void
  handleChatAnswer(payload: ChatAnswerPayload): void
  summarizeConversationText(request: ChatSummarizeRequest): Promise<string>
}

export function buildChatRegistry(deps: ChatDeps): InvokeHandlers<typeof chatRows> {
  return {
    'chat:submitTurn': (_context, request) => okWith(() => deps.submitChatTurn(request)),
    'chat:resumeTurn': (_context, conversationKey) => {
      const turn = deps.resumeChatTurn(conversationKey)
      return turn ? { success: true, active: true, ...turn } : { success: true, active: false }
    },
    'chat:cancelTurn': (_context, conversationKey, turnId) => {
      deps.cancelChatTurn(conversationKey, turnId)
      return { success: true }
    },
    'chat:answer': (_context, payload) => deps.handleChatAnswer(payload),
    'chat:summarize': (_context, request) =>
      okWith(async () => ({ data: await deps.summarizeConversationText(request) })),
  }
}

interface ChatLoadDeps {
  rememberChatBackendLoad(args: ChatReadinessArgs): void
  setLastChatBackendLoadActive(active: boolean): void
}

/** The window tells which model it would load; it comes back after media runs have had the GPU. */
export function buildChatLoadRegistry(deps: ChatLoadDeps): InvokeHandlers<typeof chatLoadRows> {
  return {
    rememberChatBackendLoad: (_context, args) =>
      mutation(() => {
        const { data } = ChatReadinessSchema.safeParse(args)
        if (!data) throw new Error('invalid last-load args')
        deps.rememberChatBackendLoad(data)
      }),
    setLastChatBackendLoadActive: (_context, active) => {
      deps.setLastChatBackendLoadActive(Boolean(active))
      return { success: true }
    },
  }
}
