/**
 * Mends how servers send tool calls. Some give none an id, or begin to count anew with each answer, and then one call
 * would be taken for another. And with every piece of a call's arguments the runtime reads all of them again: a model
 * that writes a long file would keep the whole application busy for half a minute, so pieces that come fast are handed on
 * together.
 */
import { randomUUID } from 'node:crypto'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { createNesting, DEEPEST } from '../../../common/lib/nesting.ts'

/** Pieces of a call's arguments are joined for this long, which still shows them as they are written. */
const PAUSE_MS = 100
const MOST_OF_ONE_NAME = 100

type Json = Record<string, unknown>

interface Piece {
  event: Json
  index: unknown
  written: string
}

/** `taken`: the ids of all calls so far. */
export function mendWrittenCalls(answer: Response, taken: Set<string>): Response {
  if (!answer.ok || !answer.body) return answer
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  const nameCall = createNames(taken)
  const cutEndless = createCutter()
  let rest = ''
  let held: Piece | undefined
  let handedOnAt = 0

  function handOn(): string {
    if (!held) return ''
    const { event, index, written } = held
    held = undefined
    handedOnAt = Date.now()
    const delta = { tool_calls: [{ index, function: { arguments: written } }] }
    return eventOf({ ...event, choices: [{ index: 0, delta, finish_reason: null }] })
  }

  function read(line: string): string {
    // An empty line ends an event, and this one's is held back.
    if (held && line.trim() === '') return ''
    const event = callEventIn(line)
    if (!event) return `${handOn()}${line}\n`
    event.calls.forEach(nameCall)
    event.calls.forEach(cutEndless)
    const piece = pieceIn(event)
    if (!piece) return `${handOn()}data: ${JSON.stringify(event.event)}\n`
    const before = held && held.index !== piece.index ? handOn() : ''
    held = { ...piece, written: (held?.written ?? '') + piece.written }
    return before
  }

  const mended = answer.body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        const part = decoder.decode(chunk, { stream: true })
        // A line of many parts is looked through once, when its end has come.
        const lines = part.includes('\n') ? (rest + part).split('\n') : [rest + part]
        rest = lines.pop() ?? ''
        let text = lines.map(read).join('')
        if (Date.now() - handedOnAt >= PAUSE_MS) text += handOn()
        if (text) controller.enqueue(encoder.encode(text))
      },
      flush: (controller) => controller.enqueue(encoder.encode(handOn() + rest)),
    }),
  )
  return new Response(mended, answer)
}

/** Gives each call of an answer an id of its own, which it keeps in all its pieces. */
function createNames(taken: Set<string>) {
  const names = new Map<unknown, string>()
  return (call: Json) => {
    const begins = isRecord(call.function) && Boolean(call.function.name)
    if (!call.id && !begins) return
    const key = call.index ?? call.id
    const id = names.get(key) ?? freeName(call.id, taken)
    names.set(key, id)
    taken.add(id)
    call.id = id
  }
}

/**
 * Arguments that nest without end are cut off, and such a call never runs. Whole, it would stay in the session, which could not
 * be sent to a model or a window any more.
 */
function createCutter() {
  const nestings = new Map<unknown, ReturnType<typeof createNesting> | 'cut'>()
  return ({ index, function: called }: Json) => {
    if (!isRecord(called) || typeof called.arguments !== 'string') return
    const nesting = nestings.get(index) ?? createNesting()
    nestings.set(index, nesting)
    if (nesting !== 'cut' && nesting(called.arguments) <= DEEPEST) return
    // An open bracket, so that what is left is no whole value.
    called.arguments = nesting === 'cut' ? '' : '{'
    nestings.set(index, 'cut')
  }
}

function freeName(wanted: unknown, taken: Set<string>): string {
  const fresh = () => `call_${randomUUID()}`
  const id = typeof wanted === 'string' && wanted ? wanted : fresh()
  let name = id
  // A model that has lost itself makes thousands of calls of one name, and each would be compared with all before it.
  for (let count = 2; taken.has(name); count += 1) name = count > MOST_OF_ONE_NAME ? fresh() : `${id}_${count}`
  return name
}

interface CallEvent {
  event: Json
  choice: Json
  delta: Json
  calls: Json[]
}

function callEventIn(line: string): CallEvent | undefined {
  if (!line.startsWith('data:') || !line.includes('"tool_calls"')) return undefined
  try {
    const event: unknown = JSON.parse(line.slice('data:'.length))
    const choice: unknown = isRecord(event) && Array.isArray(event.choices) ? event.choices[0] : undefined
    if (!isRecord(event) || !isRecord(choice) || !isRecord(choice.delta)) return undefined
    const { delta } = choice
    return Array.isArray(delta.tool_calls)
      ? { event, choice, delta, calls: delta.tool_calls.filter(isRecord) }
      : undefined
  } catch {
    return undefined
  }
}

/** The piece of a call's arguments in an event that holds nothing else. */
function pieceIn({ event, choice, delta, calls }: CallEvent): Piece | undefined {
  const [{ id, index, function: called }] = calls.length === 1 ? calls : [{}]
  const isAlone = !choice.finish_reason && !delta.content && !delta.reasoning_content
  const isPiece = !id && isRecord(called) && !called.name && typeof called.arguments === 'string'
  return isAlone && isPiece ? { event, index, written: String(called.arguments) } : undefined
}

function eventOf(event: Json): string {
  return `data: ${JSON.stringify(event)}\n\n`
}
