/** Asks an OpenAI-compatible embedding server for the vectors of texts. */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { openAiApiBase } from '../../../common/lib/chat/openAiApi.ts'
import { servedModelName } from '../../../common/lib/models/modelLibrary.ts'

export interface EmbeddingServer {
  baseUrl: string
  apiKey?: string
  model: string
}

const AnswerSchema = z.object({ data: z.array(z.object({ index: z.int(), embedding: z.array(z.number()) })) })
const FailureSchema = z.object({ error: z.object({ message: z.string() }) })

/** For servers of others, which mostly take any key, but refuse a request without one. */
const anyKey = process.env.ZMBX_LOCAL_OPENAI_API_KEY || randomUUID()

/** How servers say that a text has more tokens than their model reads. */
const TOO_LONG = /too (large|long)|larger than|exceed/i

/** Vectors of length 1, so that the product of two is their similarity. The signal is a limit for the answer. */
export async function embed(server: EmbeddingServer, texts: string[], signal?: AbortSignal): Promise<Float32Array[]> {
  const response = await request(server, texts, signal)
  if (response.ok) {
    const { data } = AnswerSchema.parse(await response.json())
    if (data.length !== texts.length) throw new Error('The embedding server left texts out.')
    return data.sort((one, other) => one.index - other.index).map(({ embedding }) => normalise(embedding))
  }
  const failure = FailureSchema.safeParse(await response.json().catch(() => undefined))
  const reason = failure.data?.error.message ?? 'no reason given'
  const longest = Math.max(...texts.map((text) => text.length))
  if (TOO_LONG.test(reason) && longest > 1) return embedInParts(server, texts, longest / 2, signal)
  throw new Error(`The embedding server answered with status ${response.status}: ${reason}`)
}

/** In some scripts nearly every letter is a token. The parts of a text stand for it together. */
async function embedInParts(
  server: EmbeddingServer,
  texts: string[],
  limit: number,
  signal: AbortSignal | undefined,
): Promise<Float32Array[]> {
  const parts = texts.map((text) => {
    const middle = Math.ceil(text.length / 2)
    return text.length > limit ? [text.slice(0, middle), text.slice(middle)] : [text]
  })
  const vectors = await embed(server, parts.flat(), signal)
  let next = 0
  return parts.map(({ length }) => {
    const own = vectors.slice(next, (next += length))
    return normalise(own.reduce((sum, vector) => sum.map((value, at) => value + vector[at]!)))
  })
}

async function request(
  { baseUrl, model, apiKey = anyKey }: EmbeddingServer,
  texts: string[],
  signal: AbortSignal | undefined,
): Promise<Response> {
  try {
    return await fetch(`${openAiApiBase(baseUrl)}/embeddings`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
      body: JSON.stringify({ model: servedModelName(model), input: texts }),
      signal,
    })
  } catch (error) {
    const failure = signal?.aborted ? "doesn't answer" : "can't be reached"
    throw new Error(`The embedding server at ${baseUrl} ${failure}.`, { cause: error })
  }
}

function normalise(vector: ArrayLike<number>): Float32Array {
  let sum = 0
  for (let at = 0; at < vector.length; at += 1) sum += vector[at]! ** 2
  const length = Math.sqrt(sum) || 1
  return Float32Array.from(vector, (value) => value / length)
}
