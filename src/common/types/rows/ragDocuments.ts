/** The list of indexed documents, of which the main process is the one writer. */
import type { RagDocumentSection } from '../rag.ts'
import { invoke, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

export const ragDocumentsRows = {
  /** null: never written. Only then may the window upload its old list. */
  'ragDocuments:read': invoke<[], IpcOkWith<{ section: RagDocumentSection | null }>>(),
  'ragDocuments:migrate': invoke<[payload: unknown], IpcMutationResult>(),
  'ragDocuments:write': invoke<[value: unknown], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
