/** How fast a model call was: by the server's own figures where it sends them, else by the clock. */
import { isRecord } from '../../../common/lib/isRecord.ts'

/** In tokens a second, and milliseconds. */
export interface CallStats {
  prefillTokensPerSecond?: number
  generationTokensPerSecond?: number
  promptMs?: number
  predictedMs?: number
  cacheTokens?: number
}

/** The last event of an answer has the figures, and is never longer. */
const TAIL = 16_384

/** The same answer; `record` is called when it has been read to its end, and only if something can be said. */
export function timeAnswer(response: Response, startedAt: number, record: (stats: CallStats) => void): Response {
  if (!response.ok || !response.body) return response
  const decoder = new TextDecoder()
  let tail = ''
  let firstAt: number | undefined
  const watched = response.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        firstAt ??= Date.now()
        tail = (tail + decoder.decode(chunk, { stream: true })).slice(-TAIL)
        controller.enqueue(chunk)
      },
      flush() {
        const stats = summarise(lastEventOf(tail), { startedAt, firstAt, endedAt: Date.now() })
        if (stats) record(stats)
      },
    }),
  )
  return new Response(watched, response)
}

/** The text may begin in the middle of an event. */
function lastEventOf(text: string): Record<string, unknown> | undefined {
  for (const line of text.split('\n').toReversed()) {
    const [, json] = /^\s*data:\s*(\{.*)$/.exec(line) ?? []
    try {
      if (json) return JSON.parse(json)
    } catch {
      // The one before may be whole.
    }
  }
  return undefined
}

function summarise(
  event: Record<string, unknown> | undefined,
  { startedAt, firstAt, endedAt }: { startedAt: number; firstAt?: number; endedAt: number },
): CallStats | undefined {
  const { timings, usage } = event ?? {}
  if (isRecord(timings) && timings.predicted_per_second !== undefined) {
    return {
      prefillTokensPerSecond: numberOf(timings.prompt_per_second),
      generationTokensPerSecond: numberOf(timings.predicted_per_second),
      promptMs: numberOf(timings.prompt_ms),
      predictedMs: numberOf(timings.predicted_ms),
      cacheTokens: numberOf(timings.cache_n),
    }
  }
  if (!isRecord(usage) || firstAt === undefined) return undefined
  const promptMs = firstAt - startedAt
  const predictedMs = endedAt - firstAt
  return {
    prefillTokensPerSecond: speed(numberOf(usage.prompt_tokens), promptMs),
    generationTokensPerSecond: speed(numberOf(usage.completion_tokens), predictedMs),
    promptMs,
    predictedMs,
  }
}

function speed(tokens = 0, ms: number): number | undefined {
  return tokens > 0 && ms > 0 ? (tokens / ms) * 1000 : undefined
}

function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' ? value : undefined
}
