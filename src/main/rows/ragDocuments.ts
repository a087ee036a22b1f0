/** The documents that are indexed for retrieval. */
import type { RagDocumentSection } from '../../common/types/rag.ts'
import type { ragDocumentsRows } from '../../common/types/rows/ragDocuments.ts'
import { mutation, okWith } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface RagDocumentsDeps {
  /** null: never written. Throws when the file can't be read. */
  readRagDocumentSection(): Promise<RagDocumentSection | null>
  migrateRagDocumentSection(payload: unknown): Promise<boolean>
  writeRagDocumentSection(payload: unknown): Promise<void>
}

export function buildRagDocumentsRegistry(deps: RagDocumentsDeps): InvokeHandlers<typeof ragDocumentsRows> {
  return {
    'ragDocuments:read': () => okWith(async () => ({ section: await deps.readRagDocumentSection() })),
    'ragDocuments:migrate': (_context, payload) => mutation(() => deps.migrateRagDocumentSection(payload)),
    'ragDocuments:write': (_context, value) => mutation(() => deps.writeRagDocumentSection(value)),
  }
}
