/** Documents that the window has indexed or searches by itself. What a chat turn finds, it finds without the window. */
import type { retrievalRows } from '../../common/types/rows/retrieval.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { DocumentIndex } from '../rag/documentIndex.ts'
import type { ReadAhead } from '../rag/readAhead.ts'

export function buildRetrievalRegistry({
  ingestDocument,
  retrieveChunks,
  warmupKmDocument,
  cancelKmDocumentWarmup,
}: Pick<DocumentIndex, 'ingestDocument' | 'retrieveChunks'> & ReadAhead): InvokeHandlers<typeof retrievalRows> {
  return {
    addDocumentToRAGList: (_context, document, trevaneKmConfig) => ingestDocument(document, trevaneKmConfig),
    embedInputUsingRag: (_context, inquiry) => retrieveChunks(inquiry),
    warmupKVCacheForDocument: (_context, request) => warmupKmDocument(request),
    cancelKmWarmup: () => cancelKmDocumentWarmup(),
  }
}
