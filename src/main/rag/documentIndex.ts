/** Has the retrieval worker read documents and search them, for the window, for chat turns and for agents. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type {
  EmbedInquiry,
  IndexedDocument,
  RagSourceDocument,
  TrevaneKmIngestConfig,
  ValidFileExtension,
} from '../../common/types/rag.ts'
import { inTemporaryFolder } from '../kernel/files/inTemporaryFolder.ts'
import { noteUnfinished, unfinishedNotesFolder } from '../kernel/files/unfinished.ts'
import { serverKeyFor } from '../kernel/loopback/serverKeys.ts'
import type { RetrievalCaller, RetrievalWorker } from './retrievalWorker.ts'
import { UNKNOWN_DOCUMENTS } from './search/knownDocuments.ts'

export type DocumentIndex = ReturnType<typeof createDocumentIndex>

export function createDocumentIndex(request: RetrievalWorker['handleUtilityFunction']) {
  return {
    /** Splits a document into its chunks; nothing is embedded before it is searched. */
    ingestDocument(document: IndexedDocument, trevaneKmConfig?: TrevaneKmIngestConfig): Promise<IndexedDocument> {
      const server = trevaneKmConfig && {
        ...trevaneKmConfig,
        apiKey: serverKeyFor(trevaneKmConfig.embeddingServerUrl),
      }
      return request('addDocumentToRAGList', { document, ...(server && { trevaneKmConfig: server }) })
    },

    /** The whole text of a document, which need not lie in a file; the worker reads files alone. */
    readDocumentText(bytes: Buffer, filename: string, type: ValidFileExtension): Promise<string> {
      return inTemporaryFolder('document', async (folder) => {
        const filepath = join(folder, 'document')
        // A killed application would leave the user's letter there for good.
        const forget = noteUnfinished(unfinishedNotesFolder(), folder)
        await writeFile(filepath, bytes)
        return request('readDocumentText', { filename, filepath, type }).finally(forget)
      })
    },

    /** The chunks travel only when the worker doesn't know them: sending a large library holds this process up. */
    async retrieveChunks(
      asked: EmbedInquiry,
      { isEarly, ...caller }: RetrievalCaller & { isEarly?: boolean } = {},
    ): Promise<RagSourceDocument[]> {
      const inquiry = { ...asked, apiKey: serverKeyFor(asked.backendBaseUrl) }
      const ragList = inquiry.ragList.filter(({ splitDB }) => splitDB.length > 0)
      if (ragList.length === 0) return []
      try {
        const known = ragList.map((document) => ({ ...document, splitDB: [] }))
        return await request('embedInputUsingRag', { inquiry: { ...inquiry, ragList: known }, isEarly }, caller)
      } catch (error) {
        if (!(error instanceof Error) || error.message !== UNKNOWN_DOCUMENTS) throw error
        return request('embedInputUsingRag', { inquiry: { ...inquiry, ragList }, isEarly }, caller)
      }
    },
  }
}
