/**
 * Finds chunks by their words (BM25), where names, codes and rows of tables are found that mean nothing to an embedding
 * model. Words are compared by stretches of four letters: so "Kaltmiete" is found by "Miete" and "released" by "release",
 * in every language and without knowing its grammar.
 */
import type { ScoredChunk } from './bestChunks.ts'

const STRETCH = 4
/** BM25's usual constants: how soon repetition stops to count, and how much a long chunk is held back. */
const SATURATION = 1.2
const LENGTH_WEIGHT = 0.75

export interface WordIndex {
  /** For each stretch the chunks that hold it, each with its count in the lowest byte. */
  places: ReadonlyMap<string, readonly number[]>
  /** In stretches, for each chunk. */
  lengths: Uint16Array
}

export function indexWords(texts: readonly string[]): WordIndex {
  const places = new Map<string, number[]>()
  const lengths = new Uint16Array(texts.length)
  for (const [chunk, text] of texts.entries()) {
    const stretches = stretchesOf(text)
    lengths[chunk] = stretches.length
    for (const stretch of stretches) {
      const own = places.get(stretch)
      const last = own?.at(-1)
      if (!own) places.set(stretch, [chunk * 256 + 1])
      else if (last === undefined || Math.floor(last / 256) !== chunk) own.push(chunk * 256 + 1)
      else if (last % 256 < 255) own[own.length - 1] = last + 1
    }
  }
  return { places, lengths }
}

/** A score for each chunk of each document, 0 where no word is shared. How rare a word is follows from all of them. */
export function scoreWords(question: string, indexes: readonly WordIndex[]): Float32Array[] {
  const scores = indexes.map(({ lengths }) => new Float32Array(lengths.length))
  const chunks = sum(indexes.map(({ lengths }) => lengths.length))
  const usualLength = sum(indexes.map(({ lengths }) => sum(lengths))) / chunks
  for (const stretch of new Set(stretchesOf(question))) {
    const found = sum(indexes.map(({ places }) => places.get(stretch)?.length ?? 0))
    const rarity = Math.log(1 + (chunks - found + 0.5) / (found + 0.5))
    for (const [index, { places, lengths }] of indexes.entries()) {
      for (const place of places.get(stretch) ?? []) {
        const chunk = Math.floor(place / 256)
        const count = place % 256
        const held = SATURATION * (1 - LENGTH_WEIGHT + (LENGTH_WEIGHT * lengths[chunk]!) / usualLength)
        scores[index]![chunk]! += (rarity * count * (SATURATION + 1)) / (count + held)
      }
    }
  }
  return scores
}

export function bestOf(scores: Float32Array, count: number): ScoredChunk[] {
  const found: ScoredChunk[] = []
  for (const [chunk, score] of scores.entries()) if (score > 0) found.push({ chunk, score })
  return found.sort((one, other) => other.score - one.score).slice(0, count)
}

function stretchesOf(text: string): string[] {
  const stretches: string[] = []
  // Turkish has capitals of its own for i and ı: many words of a heading in capitals would not be found.
  const plain = text.toLowerCase().replace(/i\u0307|ı/g, 'i')
  for (const [word] of plain.matchAll(/[\p{L}\p{M}\p{N}]+/gu)) {
    for (let at = 0; at === 0 || at + STRETCH <= word.length; at += 1) stretches.push(word.slice(at, at + STRETCH))
  }
  return stretches
}

function sum(values: Iterable<number>): number {
  let total = 0
  for (const value of values) total += value
  return total
}
