/**
 * The documents of the latest searches with their vectors. Sending a large library to this process takes longer than
 * searching it, so the main process first leaves the chunks out, and sends them only when they aren't known here.
 */
import type { IndexedDocument } from '../../../common/types/rag.ts'
import type { DocumentReading } from '../retrievalWorker.ts'
import type { EmbedChunks } from './chunkVectors.ts'
import type { EmbeddingServer } from './embeddings.ts'
import { SharedReading, type Reader } from './sharedReading.ts'
import type { WordIndex } from './wordIndex.ts'

export const UNKNOWN_DOCUMENTS = 'Documents must be sent with their chunks'

/** Some 1 GB with large vectors. Beyond it goes what wasn't searched for longest. */
const MOST_CHUNKS = 250_000

export interface KnownDocument {
  document: IndexedDocument
  words?: WordIndex
  embedded?: { model: string; dimensions: number; reading: SharedReading }
}

export class KnownDocuments {
  readonly #embedChunks: EmbedChunks
  /** Those searched last come last. */
  readonly #known = new Map<string, KnownDocument>()

  constructor(embedChunks: EmbedChunks) {
    this.#embedChunks = embedChunks
  }

  /** All documents of one search. */
  recall(documents: IndexedDocument[]): KnownDocument[] {
    const found = documents.map((document) => {
      // The same content in another place has other sources.
      const key = `${document.hash} ${document.filepath}`
      const entry = update(this.#known.get(key), document)
      this.#known.delete(key)
      this.#known.set(key, entry)
      return entry
    })
    this.#forgetOldest()
    return found
  }

  /** Of each document. The reader hears how far all are that have to be read for it. */
  async vectors(
    documents: KnownDocument[],
    server: EmbeddingServer,
    dimensions: number,
    reader: Reader,
  ): Promise<Float32Array[]> {
    const rows = new Map<KnownDocument, Float32Array>()
    let total = documents.reduce((sum, { document }) => sum + document.splitDB.length, 0)
    let before = 0
    // First those that need no reading, and so don't count.
    const isUnread = ({ embedded }: KnownDocument) => Number(!embedded?.reading.isOver)
    for (const entry of documents.toSorted((one, other) => isUnread(one) - isUnread(other))) {
      const { length } = entry.document.splitDB
      let isNew = false
      const onRead = ({ read }: DocumentReading) => {
        isNew = true
        reader.onRead?.({ read: before + read, total })
      }
      rows.set(entry, await this.#vectorsOf(entry, server, dimensions, { ...reader, onRead }))
      if (isNew) before += length
      else total -= length
    }
    return documents.map((entry) => rows.get(entry)!)
  }

  #vectorsOf(entry: KnownDocument, server: EmbeddingServer, dimensions: number, reader: Reader): Promise<Float32Array> {
    const { embedded, document } = entry
    const isOfModel = embedded?.model === server.model && embedded.dimensions === dimensions
    if (isOfModel && !embedded.reading.hasFailed) return embedded.reading.join(reader)
    const reading = new SharedReading((progress) => this.#embedChunks(server, document.splitDB, dimensions, progress))
    entry.embedded = { model: server.model, dimensions, reading }
    return reading.join(reader)
  }

  #forgetOldest() {
    let chunks = this.#known.values().reduce((sum, { document }) => sum + document.splitDB.length, 0)
    for (const [key, { document }] of this.#known) {
      if (chunks <= MOST_CHUNKS) return
      chunks -= document.splitDB.length
      this.#known.delete(key)
    }
  }
}

function update(entry: KnownDocument | undefined, document: IndexedDocument): KnownDocument {
  if (document.splitDB.length === 0) {
    if (!entry) throw new Error(UNKNOWN_DOCUMENTS)
    entry.document = { ...document, splitDB: entry.document.splitDB }
    return entry
  }
  if (!entry || !hasSameTexts(entry.document, document)) return { document }
  entry.document = document
  return entry
}

function hasSameTexts({ splitDB: one }: IndexedDocument, { splitDB: other }: IndexedDocument): boolean {
  return one.length === other.length && one.every((chunk, index) => chunk.pageContent === other[index]!.pageContent)
}
