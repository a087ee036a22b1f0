/**
 * Tells whether documents have anything to do with a question. What a model scores for "nothing" differs widely, so the
 * question is measured against others that hardly any document answers.
 */
import { findBestChunks } from './bestChunks.ts'
import { embed, type EmbeddingServer } from './embeddings.ts'
import { instructionsFor } from './modelInstructions.ts'

const strangeQuestions = [
  'How do I bake a chocolate cake?',
  'Who won the football match on Sunday?',
  'Which planet has the most moons?',
  'When did the last emperor of Rome die?',
  'Wie backe ich einen Schokoladenkuchen?',
  'Wer hat am Sonntag das Fußballspiel gewonnen?',
  'Welcher Planet hat die meisten Monde?',
  'Wann starb der letzte Kaiser von Rom?',
]

/** How like each strange question the likest of a document's chunks is, by the document's vectors. */
type Likeness = WeakMap<Float32Array, number[]>

export function createStrangeQuestions() {
  const models = new Map<string, { vectors: Float32Array[]; likeness: Likeness }>()

  /** What these documents score for a question that they don't answer. */
  return async (server: EmbeddingServer, documents: Float32Array[], signal: AbortSignal): Promise<number> => {
    let known = models.get(server.model)
    if (!known) {
      const instruction = instructionsFor(server.model).question
      const texts = strangeQuestions.map((question) => instruction + question)
      known = { vectors: await embed(server, texts, signal), likeness: new WeakMap() }
      models.set(server.model, known)
    }
    const { vectors, likeness } = known
    const scores = documents.map((rows) => {
      const own = likeness.get(rows) ?? vectors.map((vector) => findBestChunks(vector, rows, 1)[0]?.score ?? 0)
      likeness.set(rows, own)
      return own
    })
    const best = vectors.map((_, question) => Math.max(...scores.map((own) => own[question]!)))
    return best.reduce((sum, score) => sum + score, 0) / best.length
  }
}
