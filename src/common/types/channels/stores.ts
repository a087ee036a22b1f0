/**
 * The user's data files: conversations, gallery records, preferences and indexed documents. The main process is their
 * one writer; the window's stores hydrate once, upload what they used to keep by themselves, and send each change.
 */
import type { ConversationBootstrap, ConversationSaveRequest } from '../chat.ts'
import type { MediaItemsBootstrap } from '../media.ts'
import type { RagDocumentSection } from '../rag.ts'
import { invoke, type IpcMutationResult, type IpcOkWith, type IpcRow, type IpcStatusError } from '../rows.ts'

export const storesChannels = {
  'conversations:bootstrap': invoke<[earlierThan?: string], ConversationBootstrap | IpcStatusError>(),
  'conversations:migrate': invoke<[payload: unknown], ConversationBootstrap | IpcStatusError>(),
  'conversations:save': invoke<[request: ConversationSaveRequest], IpcMutationResult>(),
  'conversations:delete': invoke<[id: string], IpcMutationResult>(),
  'conversations:saveLastMainKey': invoke<[key: string | null], IpcMutationResult>(),

  'mediaItems:bootstrap': invoke<[], MediaItemsBootstrap | IpcStatusError>(),
  'mediaItems:migrate': invoke<[items: unknown[]], MediaItemsBootstrap | IpcStatusError>(),
  /** Only finished items that carry their media are kept; the others are skipped. */
  'mediaItems:save': invoke<[items: unknown[]], IpcMutationResult>(),
  'mediaItems:delete': invoke<[ids: string[]], IpcMutationResult>(),

  /** A section that was never written is absent; a missing or unreadable file has no sections. */
  /** `unread`: the file can't be read now; the user knows. */
  'preferences:read': invoke<[], IpcOkWith<{ sections: Record<string, unknown>; unread?: true }>>(),
  /** Writes only when the file doesn't hold the section yet. */
  'preferences:migrate': invoke<[section: string, payload: unknown], IpcMutationResult>(),
  'preferences:write': invoke<[section: string, value: unknown], IpcMutationResult>(),

  /** null: never written. Only then may the window upload its old list. */
  'ragDocuments:read': invoke<[], IpcOkWith<{ section: RagDocumentSection | null }>>(),
  'ragDocuments:migrate': invoke<[payload: unknown], IpcMutationResult>(),
  'ragDocuments:write': invoke<[value: unknown], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
