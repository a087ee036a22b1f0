/** Documents that the window has indexed or searches by itself. What a chat turn finds, it finds without the window. */
import type { retrievalRows } from '../../common/types/rows/retrieval.ts'
import type { InvokeHandlers, SendHandlers } from '../kernel/wire/ipc.ts'
import type { ReadAhead } from '../rag/readAhead.ts'
import type { Retrieval } from '../rag/retrieval.ts'

/**
 * The functions come from two objects, the document index and the read-ahead, which the caller
 * merges into one. They are taken out of it and called bare, so none of them can depend on this.
 */
export function buildRetrievalRegistry({
  ingestDocument,
  retrieveChunks,
  warmupKmDocument,
  cancelKmDocumentWarmup,
}: Retrieval['documentIndex'] & ReadAhead): InvokeHandlers<typeof retrievalRows> {
  return {
    // These rows return what the functions give, without adding a success field or catching an
    // error themselves.
    addDocumentToRAGList: (_context, document, trevaneKmConfig) => ingestDocument(document, trevaneKmConfig),
    embedInputUsingRag: (_context, inquiry) => retrieveChunks(inquiry),
    warmupKVCacheForDocument: (_context, request) => warmupKmDocument(request),
    cancelKmWarmup: () => cancelKmDocumentWarmup(),
  }
}

export function buildRetrievalSendRegistry({
  stopReadingEarly,
}: Retrieval['documentIndex']): SendHandlers<typeof retrievalRows> {
  // A send, so the window learns nothing of the outcome. Only the hashes are handed on.
  return { stopReadingEarly: (_context, hashes) => stopReadingEarly(hashes) }
}
