/** The stored conversations, of which the main process is the one writer. */
import type { ConversationBootstrap, ConversationSaveRequest } from '../chat.ts'
import { invoke, type IpcMutationResult, type IpcOkWith, type IpcRow, type IpcStatusError } from '../rows.ts'

export const conversationsRows = {
  /** All of them. null: only a share of the newest; a thread's id: outlines of a share of those before it. */
  'conversations:bootstrap': invoke<[earlierThan?: string | null], ConversationBootstrap | IpcStatusError>(),
  'conversations:readMessages': invoke<[id: string], IpcOkWith<{ messages: unknown[] }>>(),
  'conversations:migrate': invoke<[payload: unknown], ConversationBootstrap | IpcStatusError>(),
  'conversations:save': invoke<[request: ConversationSaveRequest], IpcMutationResult>(),
  'conversations:delete': invoke<[id: string], IpcMutationResult>(),
  'conversations:saveLastMainKey': invoke<[key: string | null], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
