/**
 * Bad servers are normal, and the model client takes some of their answers for complete or says nothing useful about
 * them. Here an answer becomes a proper event stream: whatever goes wrong on the way ends it with an error event of
 * its own, so that it reaches the user as an error that the server told, behind everything that had arrived.
 */
import { inEnglish, type TextCode } from '../../../common/lib/codedTexts.ts'
import { failureTextOf } from '../../../common/lib/failureText.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { readPromptProgress, type TellPromptProgress } from './promptProgress.ts'
import { createRepetitionWatch, IN_INPUTS, IN_WORDS } from './repetition.ts'

/** What to hand on, and whether the answer ends with it. */
interface Progress {
  text: string
  ended?: boolean
  /** Why it ended; its words are the last event of the text. */
  failure?: TextCode
}

/** Far longer than any event: what comes without a line's end is no event stream. */
const MAX_LINE_LENGTH = 32 * 1024 * 1024

/** Hardly an event is longer; one that is counts for several, or an answer could fill the memory in a few of them. */
const EVENT_LENGTH = 1000

interface EventStreamOptions {
  /** An answer that goes on beyond them is one that never ends. */
  maxEvents: number
  signal?: AbortSignal | null
  /** The stream can only carry the words of a failure; here comes its code, before them. */
  onFailure?(failure: TextCode): void
  /** Gets what the server tells of it; nobody else does. */
  onPromptProgress?: TellPromptProgress
}

export function mendEventStream(
  body: ReadableStream<Uint8Array>,
  { maxEvents, signal, onFailure, onPromptProgress }: EventStreamOptions,
): ReadableStream<Uint8Array> {
  const source = body.getReader()
  const decoder = new TextDecoder()
  const encoder = new TextEncoder()
  const lines = createAnswerReader(maxEvents, onPromptProgress)

  async function next(): Promise<Progress> {
    try {
      const { done, value } = await source.read()
      return done ? lines.end() : lines.push(decoder.decode(value, { stream: true }))
    } catch (error) {
      onPromptProgress?.(undefined)
      if (signal?.aborted) throw error
      return lines.end('answer/connection-lost')
    }
  }

  return new ReadableStream<Uint8Array>({
    async pull(controller) {
      let progress: Progress
      do progress = await next()
      while (!progress.text && !progress.ended)
      if (progress.failure) onFailure?.(progress.failure)
      if (progress.text) controller.enqueue(encoder.encode(progress.text))
      if (!progress.ended) return
      controller.close()
      await source.cancel().catch(() => {})
    },
    cancel(reason) {
      onPromptProgress?.(undefined)
      return source.cancel(reason)
    },
  })
}

/** Reads an answer piece by piece, whatever it turns out to be. */
function createAnswerReader(maxEvents: number, onPromptProgress?: TellPromptProgress) {
  let kind: 'unknown' | 'events' | 'document' = 'unknown'
  /** The line that isn't complete yet, or the whole document. */
  let rest = ''
  let events = 0
  let hasFinishReason = false
  /** The server has said why itself. */
  let hasFailed = false
  const isCircling = createRepetitionWatch(IN_WORDS)
  const isInputCircling = createRepetitionWatch(IN_INPUTS)

  function push(piece: string): Progress {
    if (kind === 'unknown') {
      const start = piece.trimStart()[0]
      if (start === undefined) return { text: '' }
      if (start === '<') return fail('answer/web-page')
      kind = start === '{' || start === '[' ? 'document' : 'events'
    }
    const lineEnd = kind === 'events' ? piece.lastIndexOf('\n') + 1 : 0
    const complete = lineEnd > 0 ? rest + piece.slice(0, lineEnd) : ''
    rest = lineEnd > 0 ? piece.slice(lineEnd) : rest + piece
    return rest.length > MAX_LINE_LENGTH ? fail('answer/unreadable', complete) : readLines(complete)
  }

  /** `failure`: what has ended an answer that isn't complete, where that is known. */
  function end(failure?: TextCode): Progress {
    if (kind === 'document') {
      const said = failureTextOf(rest)
      return said ? { text: `\n\n${errorEvent(said)}`, ended: true } : fail(failure ?? 'answer/no-stream')
    }
    const last = readLines(isWholeEvent(rest) ? `${rest}\n\n` : '')
    const isOver = last.ended || hasFinishReason || hasFailed
    return isOver ? { ...last, ended: true } : fail(failure ?? 'answer/broken-off', last.text)
  }

  function readLines(text: string): Progress {
    const read: string[] = []
    for (const line of text.split('\n')) {
      if (/^data: ?\[DONE\]/.test(line)) return { text: [...read, finishEvent()].join('\n'), ended: true }
      if (line.startsWith('data:')) {
        const share = line.includes('"prompt_progress":') ? readPromptProgress(eventIn(line)) : undefined
        onPromptProgress?.(share)
        if (share !== undefined) continue
        events += Math.ceil(line.length / EVENT_LENGTH)
        // Some name an empty reason until there is one.
        hasFinishReason ||= /"finish_reason"\s*:\s*"[^"]/.test(line)
        if (events > maxEvents) return fail('answer/endless', read.join('\n'))
      }
      // llama.cpp tells some failures in a field of that name, which event streams don't have.
      const told = line.replace(/^error: ?(\{.*\})/, 'data: {"error":$1}')
      hasFailed ||= tellsFailure(told)
      read.push(told)
      const { words, input } = writtenIn(line)
      if (isCircling(words) || isInputCircling(input)) return fail('answer/repeats', read.join('\n'))
    }
    return { text: read.join('\n') }
  }

  /** Some servers only ever say that they are done. */
  function finishEvent(): string {
    return hasFinishReason ? '' : event({ choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] })
  }

  return { push, end }
}

function fail(failure: TextCode, before = ''): Progress {
  return { text: `${before}\n\n${errorEvent(inEnglish({ code: failure }))}`, ended: true, failure }
}

function errorEvent(message: string): string {
  return event({ error: { message } })
}

function event(value: unknown): string {
  return `data: ${JSON.stringify(value)}\n\n`
}

function tellsFailure(line: string): boolean {
  const told = /^data:.*"error" ?: ?[{"]/.test(line) ? eventIn(line) : undefined
  return isRecord(told) && Boolean(told.error)
}

/** What the model says or thinks, and what it writes into the inputs of tools. */
function writtenIn(line: string): { words: string; input: string } {
  if (!/"(?:content|reasoning\w*|arguments)" ?: ?"./.test(line)) return { words: '', input: '' }
  const answer = eventIn(line)
  const choice: unknown = isRecord(answer) && Array.isArray(answer.choices) ? answer.choices[0] : undefined
  const { content, ...others } = isRecord(choice) && isRecord(choice.delta) ? choice.delta : {}
  const thought = others.reasoning_content ?? others.reasoning
  const calls = Array.isArray(others.tool_calls) ? others.tool_calls.filter(isRecord) : []
  const inputs = calls.map(({ function: called }) => isRecord(called) && called.arguments)
  const join = (pieces: unknown[]) => pieces.filter((piece) => typeof piece === 'string').join('')
  return { words: join([thought, content]), input: join(inputs) }
}

/** The last line may lack its end, but a line that was cut is nothing. */
function isWholeEvent(line: string): boolean {
  const [, data] = /^(?:data|error): ?(.+)/.exec(line) ?? []
  return data !== undefined && (data.startsWith('[DONE]') || parse(data) !== undefined)
}

function eventIn(line: string): unknown {
  return parse(line.slice(line.indexOf('{')))
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
