/**
 * Has a new document embedded before it is first searched, which takes minutes for a long one. Only a server that runs from an
 * earlier search does that: nobody has asked for another one yet, and a question stands in no longer line than one request.
 */
import { extractMessage } from '../../common/lib/appErrors.ts'
import type { TurnSearch } from '../../common/types/chat.ts'
import type { IndexedDocument } from '../../common/types/rag.ts'
import type { DocumentIndex } from './documentIndex.ts'
import type { createEmbeddingServers } from './embeddingServers.ts'

type EmbeddingServers = ReturnType<typeof createEmbeddingServers>
type Embedding = Pick<TurnSearch, 'embeddingServiceName' | 'embeddingModel'>

interface EarlyReadingDeps extends Pick<EmbeddingServers, 'getEmbeddingServerUrl'> {
  retrieveChunks: DocumentIndex['retrieveChunks']
  warn(message: string): void
}

export function createEarlyReading(deps: EarlyReadingDeps) {
  let latest: Embedding | undefined
  let reading = Promise.resolve()
  /** By the document's hash. */
  const wanted = new Map<string, AbortController>()

  async function read(document: IndexedDocument, signal: AbortSignal) {
    if (!latest || signal.aborted) return
    const { embeddingServiceName, embeddingModel } = latest
    // Another model's embeddings would be taken for this one's, and starting this one would end another's search.
    const backendBaseUrl = deps.getEmbeddingServerUrl(embeddingServiceName, embeddingModel)
    if (!backendBaseUrl) return
    try {
      const question = { prompt: document.filename, useGroupRetrieval: false }
      const inquiry = { ...question, ragList: [document], backendBaseUrl, embeddingModel }
      await deps.retrieveChunks(inquiry, { isEarly: true, signal })
    } catch (error) {
      if (!signal.aborted) deps.warn(`A document is read with its first question: ${extractMessage(error)}`)
    }
  }

  return {
    /** A search has its server ready. */
    hasSearched: (embedding: Embedding) => void (latest = embedding),
    /** One after another. */
    readEarly(document: IndexedDocument): Promise<void> {
      const stop = new AbortController()
      wanted.set(document.hash, stop)
      reading = reading
        .then(() => read(document, stop.signal))
        .finally(() => wanted.get(document.hash) === stop && wanted.delete(document.hash))
      return reading
    },
    /** For documents that no chat searches any more. */
    stopReading: (hashes: string[]) => hashes.forEach((hash) => wanted.get(hash)?.abort()),
  }
}
