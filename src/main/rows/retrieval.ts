/** Documents that the window has indexed or searches by itself. What a chat turn finds, it finds without the window. */
import type { InvokeHandlerMap } from '../kernel/wire/ipc.ts'
import type { DocumentIndex } from '../rag/documentIndex.ts'

export function buildRetrievalRegistry({
  ingestDocument,
  retrieveChunks,
}: DocumentIndex): InvokeHandlerMap<'addDocumentToRAGList' | 'embedInputUsingRag'> {
  return {
    addDocumentToRAGList: (_context, document, trevaneKmConfig) => ingestDocument(document, trevaneKmConfig),
    embedInputUsingRag: (_context, inquiry) => retrieveChunks(inquiry),
  }
}
