/** Compares a question with every chunk. All vectors have length 1, so their product is the cosine similarity. */
export interface ScoredChunk {
  chunk: number
  score: number
}

/** Only what points the other way is left out: where likeness begins differs from model to model. */
const LEAST_SCORE = 0

/** At most `count`, the best first. `rows` holds one vector after another. */
export function findBestChunks(question: Float32Array, rows: Float32Array, count: number): ScoredChunk[] {
  const best: ScoredChunk[] = []
  const { length } = question
  for (let chunk = 0; chunk * length < rows.length; chunk += 1) {
    const score = multiply(question, rows, chunk * length)
    if (score <= LEAST_SCORE || (best.length === count && score <= best.at(-1)!.score)) continue
    const place = best.findIndex((other) => other.score < score)
    best.splice(place < 0 ? best.length : place, 0, { chunk, score })
    if (best.length > count) best.pop()
  }
  return best
}

/** In four sums, which the processor adds up side by side. */
function multiply(vector: Float32Array, rows: Float32Array, start: number): number {
  const { length } = vector
  let a = 0
  let b = 0
  let c = 0
  let d = 0
  let at = 0
  for (; at + 3 < length; at += 4) {
    a += vector[at]! * rows[start + at]!
    b += vector[at + 1]! * rows[start + at + 1]!
    c += vector[at + 2]! * rows[start + at + 2]!
    d += vector[at + 3]! * rows[start + at + 3]!
  }
  for (; at < length; at += 1) a += vector[at]! * rows[start + at]!
  return a + b + c + d
}
