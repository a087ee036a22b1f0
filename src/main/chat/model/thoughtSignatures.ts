/**
 * Some providers sign what a model thought before it called a tool, and go on only with that signature: Gemini's stands at the
 * call, OpenRouter's beside it. The clients of chats and agents hand back some of them at best, so what was sent is kept here,
 * for the requests of one turn, and put back where it stood.
 */
import { parseJson } from '../../../common/lib/failureText.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'

type Json = Record<string, unknown>

interface Answer {
  calls: Map<unknown, { name: string; extra?: unknown }>
  details: Json[]
  isComplete: boolean
}

export function createThoughtSignatures() {
  /** In the order of the answers. */
  const answers: Answer[] = []

  /** Notes the signatures of an answer that passes. */
  function watch(answer: ReadableStream<Uint8Array>): ReadableStream<Uint8Array> {
    const decoder = new TextDecoder()
    const noted: Answer = { calls: new Map(), details: [], isComplete: false }
    answers.push(noted)
    let rest = ''
    const read = (line: string) => {
      if (!/"(?:tool_calls|reasoning_details)"|"finish_reason": ?"/.test(line)) return
      const event = parseJson(line.replace(/^data:/, ''))
      const choice: unknown = isRecord(event) && Array.isArray(event.choices) ? event.choices[0] : undefined
      if (!isRecord(choice)) return
      noted.isComplete ||= Boolean(choice.finish_reason)
      const delta = isRecord(choice.delta) ? choice.delta : {}
      for (const detail of recordsIn(delta.reasoning_details)) addDetail(noted.details, detail)
      for (const { index, id, function: called, extra_content: extra } of recordsIn(delta.tool_calls)) {
        const known = noted.calls.get(index ?? id)
        noted.calls.set(index ?? id, { name: known?.name || nameOf(called), extra: extra ?? known?.extra })
      }
    }
    const watched = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        controller.enqueue(piece)
        const text = decoder.decode(piece, { stream: true })
        const lines = text.includes('\n') ? (rest + text).split('\n') : [rest + text]
        rest = lines.pop() ?? ''
        lines.forEach(read)
      },
      flush: () => read(rest),
    })
    return answer.pipeThrough(watched)
  }

  /** Clients may give the calls other ids, so they are found by their order, from the end: the history has calls as well. */
  function restore(body: string): string {
    const left = answers.filter(({ calls, isComplete }) => isComplete && calls.size > 0)
    const isSigned = ({ calls, details }: Answer) => details.length > 0 || calls.values().some(({ extra }) => extra)
    const request: unknown = left.some(isSigned) ? JSON.parse(body) : undefined
    if (!isRecord(request) || !Array.isArray(request.messages)) return body
    const messages = request.messages.toReversed().map((message: Json) => {
      const called = recordsIn(message.tool_calls)
      const names = called.map((call) => nameOf(call.function)).join(' ')
      const index = left.findLastIndex(
        ({ calls }) => Array.from(calls.values(), ({ name }) => name).join(' ') === names,
      )
      if (called.length === 0 || index < 0) return message
      const [{ calls, details }] = left.splice(index)
      const extras = Array.from(calls.values(), ({ extra }) => extra)
      return {
        ...message,
        ...(details.length > 0 && { reasoning_details: details }),
        tool_calls: called.map((call, at) => (extras[at] ? { ...call, extra_content: extras[at] } : call)),
      }
    })
    return JSON.stringify({ ...request, messages: messages.toReversed() })
  }

  return { watch, restore }
}

const IN_PIECES = ['text', 'summary', 'data']

/** A thought comes in pieces, and goes back whole. */
function addDetail(details: Json[], piece: Json): void {
  const last = details.at(-1)
  if (!last || last.type !== piece.type || last.index !== piece.index || (piece.id && last.id !== piece.id)) {
    details.push({ ...piece })
    return
  }
  for (const [name, value] of Object.entries(piece)) {
    if (IN_PIECES.includes(name) && typeof value === 'string') last[name] = String(last[name] ?? '') + value
    else if (value !== null) last[name] = value
  }
}

function nameOf(called: unknown): string {
  return isRecord(called) ? String(called.name ?? '') : ''
}

function recordsIn(value: unknown): Json[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}
