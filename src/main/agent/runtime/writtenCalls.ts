/**
 * With every piece of a tool call's arguments the runtime reads all of them anew. A model that writes a long file into a
 * call would keep the whole application busy for half a minute, so pieces that come fast are handed on together.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'

/** Shows the text as it is written, without a hurry. */
const PAUSE_MS = 100

interface Held {
  event: Record<string, unknown>
  index: unknown
  written: string
}

export function gatherWrittenCalls(answer: Response): Response {
  if (!answer.ok || !answer.body) return answer
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  let rest = ''
  let held: Held | undefined
  let handedOnAt = 0

  function handOn(): string {
    if (!held) return ''
    const { event, index, written } = held
    held = undefined
    handedOnAt = Date.now()
    const delta = { tool_calls: [{ index, function: { arguments: written } }] }
    return `data: ${JSON.stringify({ ...event, choices: [{ index: 0, delta, finish_reason: null }] })}\n\n`
  }

  function read(line: string): string {
    // It ended an event that is held.
    if (held && line.trim() === '') return ''
    const piece = pieceIn(line)
    if (!piece) return `${handOn()}${line}\n`
    const before = held && held.index !== piece.index ? handOn() : ''
    held = { ...piece, written: (held?.written ?? '') + piece.written }
    return before
  }

  const gathered = answer.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n')
        rest = lines.pop() ?? ''
        let text = lines.map(read).join('')
        if (Date.now() - handedOnAt >= PAUSE_MS) text += handOn()
        if (text) controller.enqueue(encoder.encode(text))
      },
      flush: (controller) => controller.enqueue(encoder.encode(handOn() + rest)),
    }),
  )
  return new Response(gathered, answer)
}

/** Of an event that holds nothing else. */
function pieceIn(line: string): Held | undefined {
  if (!line.startsWith('data:') || !line.includes('"tool_calls"')) return undefined
  try {
    const event: unknown = JSON.parse(line.slice('data:'.length))
    const choice: unknown = isRecord(event) && Array.isArray(event.choices) ? event.choices[0] : undefined
    if (!isRecord(event) || !isRecord(choice) || !isRecord(choice.delta) || choice.finish_reason) return undefined
    const { content, reasoning_content: thought, tool_calls: calls } = choice.delta
    if (content || thought || !Array.isArray(calls) || calls.length !== 1) return undefined
    const { id, index, function: called } = calls[0]
    const isPiece = !id && isRecord(called) && !called.name && typeof called.arguments === 'string'
    return isPiece ? { event, index, written: String(called.arguments) } : undefined
  } catch {
    return undefined
  }
}
