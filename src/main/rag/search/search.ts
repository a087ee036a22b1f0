/**
 * Answers a question with the passages of documents that fit it best, by their meaning and by their words. The scores of
 * different models, and of words, don't compare; so only the places count that a chunk takes in each order.
 */
import { deriveGroupContent, type DocumentChunk, type EmbedInquiry } from '../../../common/types/rag.ts'
import { findBestChunks, type ScoredChunk } from './bestChunks.ts'
import { createChunkEmbedder } from './chunkVectors.ts'
import { embed } from './embeddings.ts'
import { findGroup } from './groups.ts'
import { KnownDocuments, type KnownDocument } from './knownDocuments.ts'
import { instructionsFor } from './modelInstructions.ts'
import { passageAround } from './passages.ts'
import type { Reader } from './sharedReading.ts'
import { bestOf, indexWords, scoreWords } from './wordIndex.ts'

/** A question is short: even behind a document's texts it has its answer by then, or the server hangs. */
const QUESTION_LIMIT_MS = 60_000
/** In letters. Whoever pastes more asks before or behind it, mostly in a line of its own. */
const LONGEST_QUESTION = 1000
const QUESTION_IN_TEXT = 200
/** So many chunks of each document take a place in an order. */
const ORDERED = 50
/** Reciprocal rank fusion: the larger, the less a first place counts more than a tenth. */
const RANK_OFFSET = 20
/** Of the search that begins with the question before: a new topic must not lose by it. */
const FOLLOW_UP_WEIGHT = 0.5
/** One passage in so many may go to the beginning of a document, which says what it is about. */
const PASSAGES_PER_BEGINNING = 4

interface Hit extends KnownDocument {
  /** The document's place in the inquiry. */
  place: number
  chunk: number
  score: number
}

/** Documents that are new are read first, for `reader`. */
export function createSearch(
  cacheFolder: string,
): (inquiry: EmbedInquiry, reader?: Reader) => Promise<DocumentChunk[]> {
  const knownDocuments = new KnownDocuments(createChunkEmbedder(cacheFolder))

  return async (inquiry, reader = {}) => {
    const { useGroupRetrieval, embeddingModel, maxResults = 6, perDocResults = 2 } = inquiry
    const server = { baseUrl: inquiry.backendBaseUrl, apiKey: inquiry.apiKey, model: embeddingModel }
    const documents = knownDocuments.recall(inquiry.ragList)
    const questions = questionsOf(inquiry)
    const texts = questions.map(({ text }) => instructionsFor(embeddingModel).question + text)
    const vectors = await embed(server, texts, AbortSignal.timeout(QUESTION_LIMIT_MS))
    const rows = await knownDocuments.vectors(documents, server, vectors[0]!.length, reader)

    const alike = vectors.map((vector) => rows.map((row) => findBestChunks(vector, row, ORDERED)))
    const orders = questions.flatMap(({ text, weight }, index) => {
      const words = scoreWords(text, documents.map(wordsOf))
      return [
        { weight, hits: inOrder(alike[index]!) },
        { weight, hits: inOrder(words.map((scores) => bestOf(scores, ORDERED))) },
      ]
    })
    const hits = mix(orders)
    if (useGroupRetrieval) return gather(bestOfEach(hits, perDocResults))
    const hasBeginnings = documents.length * PASSAGES_PER_BEGINNING <= maxResults
    // Of a hundred files that are alike, only the number in the question tells which one is meant.
    const bestByWords = orders[1]!.hits.slice(0, 1)
    const beginnings = hasBeginnings ? toBeginnings(hits) : []
    return tell([...hits.slice(0, 1), ...bestByWords, ...beginnings, ...hits.slice(1)], maxResults)

    function inOrder(found: ScoredChunk[][]): Hit[] {
      const all = found.flatMap((own, place) => own.map((match) => ({ ...documents[place]!, ...match, place })))
      return all.sort((one, other) => other.score - one.score)
    }
  }
}

function questionsOf({ prompt, previousPrompt }: EmbedInquiry): { text: string; weight: number }[] {
  if (prompt.trim().length > LONGEST_QUESTION) {
    const lines = prompt.split('\n').filter((line) => line.trim())
    const ends = [lines[0]!.slice(0, QUESTION_IN_TEXT), lines.at(-1)!.slice(-QUESTION_IN_TEXT)]
    const asked = ends.filter((text) => /[?？]\s*$/.test(text))
    return (asked.length > 0 ? asked : ends).map((text) => ({ text, weight: 1 }))
  }
  const question = { text: prompt, weight: 1 }
  if (!previousPrompt) return [question]
  return [question, { text: `${previousPrompt.slice(-LONGEST_QUESTION)} ${prompt}`, weight: FOLLOW_UP_WEIGHT }]
}

function wordsOf(known: KnownDocument) {
  known.words ??= indexWords(known.document.splitDB.map(({ pageContent }) => pageContent))
  return known.words
}

/** One order of several. A chunk's score becomes the sum of what its places are worth. */
function mix(orders: { weight: number; hits: Hit[] }[]): Hit[] {
  const mixed = new Map<string, Hit>()
  for (const { weight, hits } of orders) {
    for (const [rank, hit] of hits.entries()) {
      const key = `${hit.place} ${hit.chunk}`
      const score = (mixed.get(key)?.score ?? 0) + weight / (RANK_OFFSET + rank)
      mixed.set(key, { ...hit, score })
    }
  }
  return [...mixed.values()].sort((one, other) => other.score - one.score)
}

function toBeginnings(hits: Hit[]): Hit[] {
  return [...new Map(hits.map((hit) => [hit.place, { ...hit, chunk: 0 }])).values()]
}

/** The best hits with their neighbours, each chunk once. */
function tell(hits: Hit[], count: number): DocumentChunk[] {
  const told = new Set<string>()
  const passages: DocumentChunk[] = []
  for (const hit of hits) {
    if (passages.length === count) break
    const isNew = (chunk: number) => !told.has(`${hit.place} ${chunk}`)
    if (!isNew(hit.chunk)) continue
    const { splitDB } = hit.document
    const chunks = [hit.chunk - 1, hit.chunk, hit.chunk + 1].filter((chunk) => splitDB[chunk] && isNew(chunk))
    for (const chunk of chunks) told.add(`${hit.place} ${chunk}`)
    passages.push(passageAround(splitDB, hit.chunk, chunks))
  }
  return passages
}

function bestOfEach(hits: Hit[], count: number): Hit[] {
  const taken = new Map<number, number>()
  return hits.filter(({ place }) => {
    const before = taken.get(place) ?? 0
    taken.set(place, before + 1)
    return before < count
  })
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
