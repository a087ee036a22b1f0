/** Answers a question with the chunks of documents that fit it best. */
import { deriveGroupContent, type DocumentChunk, type EmbedInquiry } from '../../../common/types/rag.ts'
import { findBestChunks } from './bestChunks.ts'
import { createChunkEmbedder } from './chunkVectors.ts'
import { embed } from './embeddings.ts'
import { findGroup } from './groups.ts'
import { KnownDocuments, type KnownDocument } from './knownDocuments.ts'

/** A question is short: even behind a document's texts it has its answer by then, or the server hangs. */
const QUESTION_LIMIT_MS = 60_000

interface Hit extends KnownDocument {
  /** The document's place in the inquiry. */
  place: number
  chunk: number
  score: number
}

export function createSearch(cacheFolder: string): (inquiry: EmbedInquiry) => Promise<DocumentChunk[]> {
  const knownDocuments = new KnownDocuments(createChunkEmbedder(cacheFolder))

  return async (inquiry) => {
    const { useGroupRetrieval, maxResults = 6, perDocResults = 2 } = inquiry
    const server = { baseUrl: inquiry.backendBaseUrl, apiKey: inquiry.apiKey, model: inquiry.embeddingModel }
    const documents = knownDocuments.recall(inquiry.ragList)
    const [question] = await embed(server, [inquiry.prompt], AbortSignal.timeout(QUESTION_LIMIT_MS))
    const hits: Hit[] = []
    for (const [place, known] of documents.entries()) {
      const rows = await knownDocuments.vectors(known, server, question!.length)
      const found = findBestChunks(question!, rows, useGroupRetrieval ? perDocResults : maxResults)
      hits.push(...found.map((match) => ({ ...known, ...match, place })))
    }
    hits.sort((one, other) => other.score - one.score)
    return useGroupRetrieval ? gather(hits) : hits.slice(0, maxResults).map(textOf)
  }
}

/** The whole group of the best hit that has one. Else the hits in a fixed order, so that one set makes one prompt. */
function gather(hits: Hit[]): DocumentChunk[] {
  for (const { document, chunk } of hits) {
    const group = findGroup(document, chunk)
    if (!group) continue
    const { source } = document.splitDB[chunk]!.metadata
    return [{ pageContent: deriveGroupContent(document.splitDB, group), metadata: { source, ...group } }]
  }
  const texts = hits.map((hit) => textOf(hit).pageContent)
  return hits
    .filter((_, index) => texts.indexOf(texts[index]!) === index)
    .sort((one, other) => one.place - other.place || one.chunk - other.chunk)
    .map(textOf)
}

function textOf({ document, chunk }: Hit): DocumentChunk {
  return document.splitDB[chunk]!
}
