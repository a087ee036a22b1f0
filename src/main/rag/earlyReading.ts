/**
 * Has a new document embedded before it is first searched, which takes minutes for a long one. Only a server that runs from an
 * earlier search does that: nobody has asked for another one yet, and a question stands in no longer line than one request.
 */
import { extractMessage } from '../../common/lib/appErrors.ts'
import type { TurnSearch } from '../../common/types/chat.ts'
import type { EmbedInquiry, IndexedDocument } from '../../common/types/rag.ts'

type Embedding = Pick<TurnSearch, 'embeddingServiceName' | 'embeddingModel'>

interface EarlyReadingDeps {
  ensureEmbeddingServerReady(serviceId: string, embeddingModel: string): Promise<void>
  getEmbeddingServerUrl(serviceId: string): string | null | undefined
  retrieveChunks(inquiry: EmbedInquiry): Promise<unknown>
  warn(message: string): void
}

export function createEarlyReading(deps: EarlyReadingDeps) {
  let latest: Embedding | undefined
  let reading = Promise.resolve()

  async function read(document: IndexedDocument) {
    if (!latest || !deps.getEmbeddingServerUrl(latest.embeddingServiceName)) return
    const { embeddingServiceName, embeddingModel } = latest
    try {
      // It may serve another model by now, whose embeddings would be taken for this one's.
      await deps.ensureEmbeddingServerReady(embeddingServiceName, embeddingModel)
      const backendBaseUrl = deps.getEmbeddingServerUrl(embeddingServiceName)
      if (!backendBaseUrl) return
      const question = { prompt: document.filename, useGroupRetrieval: false }
      await deps.retrieveChunks({ ...question, ragList: [document], backendBaseUrl, embeddingModel })
    } catch (error) {
      deps.warn(`A document is read with its first question: ${extractMessage(error)}`)
    }
  }

  return {
    /** A search has its server ready. */
    hasSearched: (embedding: Embedding) => void (latest = embedding),
    /** One after another. */
    readEarly: (document: IndexedDocument) => (reading = reading.then(() => read(document))),
  }
}
