/**
 * From the model client's stream to the chunks that the window, the channels and the thread file read. An answer ends
 * once: with `finish`, with `abort`, or with a failure that the caller tells. Whatever the client sends behind that is
 * dropped.
 */
import { toUIMessageStream, type TextStreamPart, type ToolSet } from 'ai'
import { patchUiToolOutputs, type PendingToolOutputs } from '../../common/lib/chat/tools/toolOutputs.ts'
import { inEnglish, type TextCode } from '../../common/lib/codedTexts.ts'
import { createNesting, DEEPEST } from '../../common/lib/nesting.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../common/types/message.ts'
import type { AnswerMetadata } from './answerMetadata.ts'
import { describeChatError, type ChatFailure } from './describeChatError.ts'

export interface AnswerStreamOptions {
  /** The id of the answer's message. */
  messageId: string
  tools: ToolSet
  /** Results of running tools, which the client may announce before they exist. */
  pending: PendingToolOutputs
  metadata: AnswerMetadata
  /** Why the answer broke off, when we know more of it than the stream can say. */
  failure(): TextCode | undefined
  signal: AbortSignal
  send(chunk: ZmbxUiMessageChunk): void
  now(): number
}

export type AnswerEnding = { kind: 'completed' } | { kind: 'stopped' } | ({ kind: 'failed' } & ChatFailure)

type ToolInputDelta = Extract<ZmbxUiMessageChunk, { type: 'tool-input-delta' }>

/** In letters, far beyond what any model writes at once; longer ones keep the window from answering. */
const LONGEST_ANSWER = 2_000_000
/** In 20 steps at most. Each is a card, and a thousand of them would keep the window busy for half a minute. */
const MOST_CALLS = 300

/** A reader parses a tool's whole input again for every piece, so the pieces grow with it by this share. */
const INPUT_GROWTH = 1 / 8

export async function streamAnswer(
  parts: ReadableStream<TextStreamPart<ToolSet>>,
  options: AnswerStreamOptions,
): Promise<AnswerEnding> {
  const { tools, pending, metadata, signal, send } = options
  let described: ChatFailure | undefined
  const shaper = createChunkShaper(options)
  let length = 0
  let hasWords = false
  let hasText = false
  let calls = 0
  const isTooDeep = watchInputs()
  const chunks = toUIMessageStream<ToolSet, ZmbxUiMessage>({
    stream: parts,
    tools,
    messageMetadata: metadata.of,
    redactToolErrors: false,
    onError: (error) => (described = describeChatError(error)).text,
  })
  try {
    for await (const chunk of patchUiToolOutputs(chunks, pending)) {
      if (chunk.type === 'abort') break
      if (chunk.type === 'error') return end(described ?? { text: chunk.errorText })
      if (chunk.type === 'finish' && !hasText && calls === 0) {
        // Some providers withhold what their filter doesn't like, and say nothing about it.
        return fail(hasWords && chunk.finishReason === 'length' ? 'answer/only-thoughts' : 'answer/none')
      }
      if ('delta' in chunk) length += chunk.delta.length
      if (chunk.type === 'tool-input-start') calls += 1
      if (length > LONGEST_ANSWER || calls > MOST_CALLS) return fail('answer/endless')
      // A conversation that holds such a call could never be sent or stored again.
      if (chunk.type === 'tool-input-delta' && isTooDeep(chunk)) return fail('answer/unreadable')
      for (const shaped of shaper.shape(chunk)) send(shaped)
      hasText ||= chunk.type === 'text-delta' && chunk.delta.trim() !== ''
      if (!hasWords && (chunk.type === 'text-delta' || chunk.type === 'reasoning-delta')) {
        hasWords = true
        // The event stream holds words back until more come or something follows: the first one shall show at once.
        send({ type: 'message-metadata', messageMetadata: {} })
      }
      if (chunk.type === 'finish') return { kind: 'completed' }
    }
    if (!signal.aborted) return end(describeChatError(''))
  } catch (error) {
    if (!signal.aborted) return end(describeChatError(error))
  }
  for (const chunk of shaper.close()) send(chunk)
  const messageMetadata = metadata.atStop()
  if (messageMetadata) send({ type: 'message-metadata', messageMetadata })
  send({ type: 'abort' })
  return { kind: 'stopped' }

  function fail(code: TextCode): AnswerEnding {
    return end({ text: inEnglish({ code }), coded: { code } })
  }

  function end(failure: ChatFailure): AnswerEnding {
    for (const chunk of shaper.close()) send(chunk)
    const code = options.failure()
    return { kind: 'failed', ...(code ? { text: inEnglish({ code }), coded: { code } } : failure) }
  }
}

function watchInputs() {
  const nestings = new Map<string, ReturnType<typeof createNesting>>()
  return ({ toolCallId, inputTextDelta }: ToolInputDelta) => {
    const nesting = nestings.get(toolCallId) ?? createNesting()
    nestings.set(toolCallId, nesting)
    return nesting(inputTextDelta) > DEEPEST
  }
}

/** Adds what only the engine knows: the message's id, and when each stretch of thinking began and ended. */
function createChunkShaper({ messageId, now }: Pick<AnswerStreamOptions, 'messageId' | 'now'>) {
  const openParts = new Map<string, 'text-end' | 'reasoning-end'>()
  const thinking = new Map<string, { reasoningStarted: number; reasoningFinished: number }>()
  const inputs = new Map<string, { sent: number; held: string }>()

  function shape(chunk: ZmbxUiMessageChunk): ZmbxUiMessageChunk[] {
    switch (chunk.type) {
      case 'start':
        return [{ ...chunk, messageId }]
      case 'text-start':
        openParts.set(chunk.id, 'text-end')
        return [chunk]
      case 'reasoning-start':
        openParts.set(chunk.id, 'reasoning-end')
        return [chunk]
      case 'reasoning-delta':
        thinking.set(chunk.id, {
          reasoningStarted: thinking.get(chunk.id)?.reasoningStarted ?? now(),
          reasoningFinished: now(),
        })
        return [withThinkingTimes(chunk)]
      case 'text-end':
      case 'reasoning-end':
        openParts.delete(chunk.id)
        // A closing chunk with a record of its own would replace the times.
        return [chunk.type === 'reasoning-end' ? endThinking(chunk) : chunk]
      case 'tool-input-delta':
        return holdInput(chunk)
      case 'tool-input-available':
        inputs.delete(chunk.toolCallId)
        return [chunk]
      case 'tool-input-error':
      case 'tool-output-error':
        inputs.delete(chunk.toolCallId)
        // The model client puts the names of its own errors in.
        return [{ ...chunk, errorText: chunk.errorText.replace(/\bAI_\w+: /g, '') }]
      default:
        return [chunk]
    }
  }

  /** Some models pause before they go on, and whoever watches has seen the time run until here. */
  function endThinking<Chunk extends { id: string; providerMetadata?: Record<string, object> }>(chunk: Chunk) {
    const times = thinking.get(chunk.id)
    if (times) thinking.set(chunk.id, { ...times, reasoningFinished: now() })
    return withThinkingTimes(chunk)
  }

  function withThinkingTimes<Chunk extends { id: string; providerMetadata?: Record<string, object> }>(chunk: Chunk) {
    const times = thinking.get(chunk.id)
    return times ? { ...chunk, providerMetadata: { ...chunk.providerMetadata, zmbx: times } } : chunk
  }

  function holdInput({ toolCallId, inputTextDelta }: ToolInputDelta): ToolInputDelta[] {
    const input = inputs.get(toolCallId) ?? { sent: 0, held: '' }
    inputs.set(toolCallId, input)
    input.held += inputTextDelta
    return input.held.length < input.sent * INPUT_GROWTH ? [] : releaseInput(toolCallId, input)
  }

  function releaseInput(toolCallId: string, input: { sent: number; held: string }): ToolInputDelta[] {
    const { held } = input
    input.sent += held.length
    input.held = ''
    return held ? [{ type: 'tool-input-delta', toolCallId, inputTextDelta: held }] : []
  }

  /** Ends what the client left open, so that nothing looks as if it were still being written. */
  function close(): ZmbxUiMessageChunk[] {
    const rest = inputs.entries().flatMap(([toolCallId, input]) => releaseInput(toolCallId, input))
    const ends = openParts
      .entries()
      .map(([id, type]) => (type === 'reasoning-end' ? endThinking({ type, id }) : { type, id }))
    return [...rest, ...ends]
  }

  return { shape, close }
}
