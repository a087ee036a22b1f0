/** What language models answer, on a clock that the test holds: an event stream as their servers send it. */
import type { TestClock } from '../kernel/orchestrator/testing/clock.ts'

/** What a model does with the conversation that it gets: one step for each of its calls. */
export type Step =
  | { do: 'say'; ms: number }
  | { do: 'call'; ms: number; tools: { name: string; input: object }[] }
  | { do: 'fail' }

const TOKENS = 4

/** Breaks off when the signal fires. */
export function answer(clock: TestClock, step: Step, ended?: AbortSignal): Response {
  if (step.do === 'fail') return Response.json({ error: { message: 'out of slots' } }, { status: 500 })
  const encoder = new TextEncoder()
  let sent = 0
  const event = (delta: object, finish_reason: string | null = null) =>
    encoder.encode(`data: ${JSON.stringify({ id: 'a', choices: [{ index: 0, delta, finish_reason }] })}\n\n`)
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      await clock.sleep(step.ms / TOKENS, ended)
      sent += 1
      if (sent < TOKENS) return controller.enqueue(event({ role: 'assistant', content: 'word ' }))
      if (step.do === 'call') {
        const tool_calls = step.tools.map(({ name, input }, index) => ({
          index,
          id: `call-${index}`,
          type: 'function',
          function: { name, arguments: JSON.stringify(input) },
        }))
        controller.enqueue(event({ tool_calls }))
      }
      controller.enqueue(event({}, step.do === 'call' ? 'tool_calls' : 'stop'))
      controller.enqueue(encoder.encode('data: [DONE]\n\n'))
      controller.close()
    },
  })
  return new Response(body, { headers: { 'content-type': 'text/event-stream' } })
}
