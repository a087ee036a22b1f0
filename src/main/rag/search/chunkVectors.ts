/** The vectors of a document's chunks, one row each: from the cache as far as it goes, then from the server. */
import type { DocumentChunk } from '../../../common/types/rag.ts'
import type { DocumentReading } from '../retrievalWorker.ts'
import { EmbeddingCache } from './embeddingCache.ts'
import { embed, type EmbeddingServer } from './embeddings.ts'
import { instructionsFor } from './modelInstructions.ts'

/** Texts in one request: few enough that a slow computer answers before the connection is given up. */
const BATCH = 32

export type EmbedChunks = (
  server: EmbeddingServer,
  chunks: DocumentChunk[],
  dimensions: number,
) => Promise<Float32Array>

/** `onRead` hears after each request how far a document is. */
export function createChunkEmbedder(cacheFolder: string, onRead?: (reading: DocumentReading) => void): EmbedChunks {
  const caches = new Map<string, Promise<EmbeddingCache | undefined>>()

  function openCache(model: string, dimensions: number) {
    const key = `${dimensions} ${model}`
    const cache = caches.get(key) ?? EmbeddingCache.open(cacheFolder, model, dimensions).catch(warn)
    caches.set(key, cache)
    return cache
  }

  return async (server, chunks, dimensions) => {
    const instruction = instructionsFor(server.model).text
    const texts = chunks.map((chunk) => instruction + chunk.pageContent)
    const rows = new Float32Array(texts.length * dimensions)
    const cache = await openCache(server.model, dimensions)
    const missing = (await cache?.read(texts, rows).catch(warn)) ?? [...texts.keys()]
    const places = Map.groupBy(missing, (row) => texts[row]!)
    const unknown = [...places.keys()]
    for (let start = 0; start < unknown.length; start += BATCH) {
      const batch = unknown.slice(start, start + BATCH)
      const vectors = await embed(server, batch)
      const added = new Float32Array(batch.length * dimensions)
      for (const [index, vector] of vectors.entries()) {
        added.set(vector, index * dimensions)
        for (const row of places.get(batch[index]!)!) rows.set(vector, row * dimensions)
      }
      await cache?.add(batch, added).catch(warn)
      onRead?.({ read: texts.length - unknown.length + start + batch.length, total: texts.length })
    }
    return rows
  }
}

function warn(error: unknown): undefined {
  console.error(`Embeddings can't be kept on disk: ${error}`)
}
