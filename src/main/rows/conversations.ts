/** Conversation threads, of which the main process is the one writer. */
import { ConversationLegacyStateSchema, ConversationSaveRequestSchema } from '../../common/types/chat.ts'
import type { conversationsRows } from '../../common/types/rows/conversations.ts'
import { demand, mutation, okWith, parseArgument, wholeStore } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { UserData } from '../persist/userData.ts'

/**
 * The wrappers take functions, and the schema parsing and `demand` checks run inside those
 * functions. What a check throws thus reaches the wrapper the same way as a failure of the store,
 * and a bad payload stops before the store is called.
 */
export function buildConversationsRegistry(deps: UserData['conversations']): InvokeHandlers<typeof conversationsRows> {
  return {
    'conversations:bootstrap': (_context, earlierThan) => wholeStore(() => deps.bootstrapConversations(earlierThan)),
    'conversations:readMessages': (_context, id) =>
      okWith(async () => ({ messages: await deps.readConversationMessages(id) })),
    'conversations:migrate': (_context, payload) =>
      wholeStore(async () => deps.migrateLegacyConversations(parseArgument(ConversationLegacyStateSchema, payload))),
    'conversations:save': (_context, request) =>
      mutation(() => deps.saveConversation(parseArgument(ConversationSaveRequestSchema, request))),
    'conversations:delete': (_context, id) =>
      mutation(() => {
        // The id comes over the wire, where its declared type proves nothing. An empty string
        // still passes.
        demand(typeof id === 'string', 'conversation id must be a string')
        return deps.deleteConversation(id)
      }),
    'conversations:saveLastMainKey': (_context, key) =>
      mutation(() => {
        // Null is a value of its own here and is handed on as it is, while a missing argument,
        // being undefined, is refused.
        demand(key === null || typeof key === 'string', 'lastMainKey must be a string or null')
        return deps.saveConversationLastMainKey(key)
      }),
  }
}
