/**
 * Some web pages, or one long answer of a tool server, may be more than a model takes, and every later question would fail with
 * them. So where a conversation is refused for its length, the longest of its results lose their middle.
 */
import { readRefusedLength } from '../../../common/lib/chat/refusedLength.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { withoutMiddle } from '../../../common/lib/withoutMiddle.ts'
import type { Reply, Send } from './refusal.ts'

/** In letters: where that is too much, it isn't the results that take the room. */
const SHORTEST = 200

/** One for each turn, whose later requests are shorter at once. */
export function createResultShortener() {
  /** In letters. */
  let longest = Infinity

  return async function sendFitting(body: string, send: Send): Promise<Reply> {
    const reply = await send(longest < Infinity ? withShortResults(body, longest) : body)
    const refused = reply.refusal && readRefusedLength(reply.refusal.words)
    if (!refused) return reply
    const { contextWindow = 1, promptTokens = 1 } = refused
    const lengths = resultsIn(JSON.parse(body)).map(({ content }) => content.length)
    const length = Math.min(longest, Math.max(0, ...lengths))
    if (length <= SHORTEST) return reply
    // Half of the context is for the answer, and for what comes next.
    const fitting = (length * Math.min(1, contextWindow / promptTokens)) / 2
    // In large steps: cut elsewhere with each question, all would have to be read anew.
    longest = Math.max(SHORTEST, 2 ** Math.floor(Math.log2(fitting)))
    return sendFitting(body, send)
  }
}

function withShortResults(body: string, longest: number): string {
  const request: Record<string, unknown> = JSON.parse(body)
  for (const result of resultsIn(request)) result.content = withoutMiddle(result.content, longest)
  return JSON.stringify(request)
}

function resultsIn({ messages }: Record<string, unknown>): { content: string }[] {
  return Array.isArray(messages) ? messages.filter(isResult) : []
}

function isResult(message: unknown): message is { content: string } {
  return isRecord(message) && message.role === 'tool' && typeof message.content === 'string'
}
