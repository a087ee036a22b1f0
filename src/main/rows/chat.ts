/** Chat turns and the answers to the questions of chat tools; the turns themselves stream as kernel events. */
import { ChatReadinessSchema } from '../../common/types/chat.ts'
import type { chatRows, chatLoadRows } from '../../common/types/rows/chat.ts'
import type { Chat } from '../chat/chat.ts'
import type { Questions } from '../kernel/window/questions.ts'
import { mutation, okWith } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface ChatDeps
  extends
    Pick<Chat, 'submitChatTurn' | 'resumeChatTurn' | 'cancelChatTurn' | 'summarizeConversationText'>,
    Pick<Questions, 'answer'> {}

/**
 * Submitting and summarizing run inside okWith, while resuming and cancelling build their answers
 * by hand from calls that are not awaited.
 */
export function buildChatRegistry(deps: ChatDeps): InvokeHandlers<typeof chatRows> {
  return {
    'chat:submitTurn': (_context, request) => okWith(() => deps.submitChatTurn(request)),
    'chat:resumeTurn': (_context, conversationKey) => {
      const turn = deps.resumeChatTurn(conversationKey)
      // No running turn is an ordinary answer, not a failure: the window gets active: false and
      // nothing else about a turn.
      return turn ? { success: true, active: true, ...turn } : { success: true, active: false }
    },
    'chat:cancelTurn': (_context, conversationKey, turnId) => {
      deps.cancelChatTurn(conversationKey, turnId)
      // Says that the cancellation was passed on, whether or not such a turn was running.
      return { success: true }
    },
    'chat:answer': (_context, payload) => deps.answer(payload),
    'chat:summarize': (_context, request) =>
      okWith(async () => ({ data: await deps.summarizeConversationText(request) })),
  }
}

type ChatLoadDeps = Pick<Chat, 'rememberChatBackendLoad' | 'setLastChatBackendLoadActive'>

/** The window tells which model it would load; it comes back after media runs have had the GPU. */
export function buildChatLoadRegistry(deps: ChatLoadDeps): InvokeHandlers<typeof chatLoadRows> {
  return {
    rememberChatBackendLoad: (_context, args) =>
      mutation(() => {
        const { data } = ChatReadinessSchema.safeParse(args)
        // Malformed arguments leave data undefined. Throwing inside the callback leaves the answer
        // to mutation, and the load remembered before is not replaced.
        if (!data) throw new Error('invalid last-load args')
        deps.rememberChatBackendLoad(data)
      }),
    setLastChatBackendLoadActive: (_context, active) => {
      // Any value is reduced to a boolean by its truthiness: undefined gives false, and the string
      // "false" gives true.
      deps.setLastChatBackendLoadActive(Boolean(active))
      return { success: true }
    },
  }
}
