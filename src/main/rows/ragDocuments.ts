/** The documents that are indexed for retrieval. */
import type { ragDocumentsRows } from '../../common/types/rows/ragDocuments.ts'
import { mutation, okWith } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { UserData } from '../persist/userData.ts'

export function buildRagDocumentsRegistry(deps: UserData['ragDocuments']): InvokeHandlers<typeof ragDocumentsRows> {
  // The read puts the section into an object of its own, so the answer has a named field for it.
  // Both writing rows hand their payload to the store as it came, without a check of its shape
  // here.
  return {
    'ragDocuments:read': () => okWith(async () => ({ section: await deps.readRagDocumentSection() })),
    'ragDocuments:migrate': (_context, payload) => mutation(() => deps.migrateRagDocumentSection(payload)),
    'ragDocuments:write': (_context, value) => mutation(() => deps.writeRagDocumentSection(value)),
  }
}
