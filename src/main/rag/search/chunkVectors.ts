/** The vectors of a document's chunks, one row each: from the cache as far as it goes, then from the server. */
import { setTimeout as delay } from 'node:timers/promises'
import type { DocumentChunk } from '../../../common/types/rag.ts'
import { EmbeddingCache } from './embeddingCache.ts'
import { embed, type EmbeddingServer } from './embeddings.ts'
import { instructionsFor } from './modelInstructions.ts'
import type { Progress } from './sharedReading.ts'

/** Texts in one request: few enough that a slow computer answers before the connection is given up. */
const BATCH = 32
const LOOK_MS = 100

export type EmbedChunks = (
  server: EmbeddingServer,
  chunks: DocumentChunk[],
  dimensions: number,
  progress: Progress,
) => Promise<Float32Array>

export function createChunkEmbedder(cacheFolder: string): EmbedChunks {
  const caches = new Map<string, Promise<EmbeddingCache>>()
  /** Readings that a question waits for. */
  const urgent = new Set<Progress>()

  function openCache(model: string, dimensions: number): Promise<EmbeddingCache | undefined> {
    const key = `${dimensions} ${model}`
    const cache = caches.get(key) ?? EmbeddingCache.open(cacheFolder, model, dimensions)
    caches.set(key, cache)
    return cache.catch((error) => {
      // Another program may hold its files for a moment.
      caches.delete(key)
      return warn(error)
    })
  }

  async function takeTurn(progress: Progress) {
    if (progress.isEarly()) urgent.delete(progress)
    while (progress.isEarly() && urgent.size > 0 && !progress.signal.aborted) await delay(LOOK_MS)
    progress.signal.throwIfAborted()
    if (!progress.isEarly()) urgent.add(progress)
  }

  return async (server, chunks, dimensions, progress) => {
    const instruction = instructionsFor(server.model).text
    const texts = chunks.map((chunk) => instruction + chunk.pageContent)
    const rows = new Float32Array(texts.length * dimensions)
    const cache = await openCache(server.model, dimensions)
    const missing = (await cache?.read(texts, rows).catch(warn)) ?? [...texts.keys()]
    const places = Map.groupBy(missing, (row) => texts[row]!)
    const unknown = [...places.keys()]
    try {
      for (let start = 0; start < unknown.length; start += BATCH) {
        await takeTurn(progress)
        const batch = unknown.slice(start, start + BATCH)
        const vectors = await embed(server, batch, progress.signal)
        const added = new Float32Array(batch.length * dimensions)
        for (const [index, vector] of vectors.entries()) {
          added.set(vector, index * dimensions)
          for (const row of places.get(batch[index]!)!) rows.set(vector, row * dimensions)
        }
        await cache?.add(batch, added).catch(warn)
        progress.tell({ read: texts.length - unknown.length + start + batch.length, total: texts.length })
      }
    } finally {
      urgent.delete(progress)
    }
    return rows
  }
}

function warn(error: unknown): undefined {
  console.error(`Embeddings can't be kept on disk: ${error}`)
}
