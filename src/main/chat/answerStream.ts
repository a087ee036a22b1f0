/**
 * From the model client's stream to the chunks that the window, the channels and the thread file read. An answer ends
 * once: with `finish`, with `abort`, or with a failure that the caller tells. Whatever the client sends behind that is
 * dropped.
 */
import { toUIMessageStream, type TextStreamPart, type ToolSet } from 'ai'
import { ANSWER_FAILURES } from '../../common/lib/chat/answerFailures.ts'
import { patchUiToolOutputs, type PendingToolOutputs } from '../../common/lib/chat/tools/toolOutputs.ts'
import type { ZmbxMetadata, ZmbxUiMessage, ZmbxUiMessageChunk } from '../../common/types/message.ts'
import { describeChatError } from './describeChatError.ts'

export interface AnswerStreamOptions {
  /** The id of the answer's message. */
  messageId: string
  tools: ToolSet
  /** Results of running tools, which the client may announce before they exist. */
  pending: PendingToolOutputs
  metadata(options: { part: TextStreamPart<ToolSet> }): ZmbxMetadata | undefined
  signal: AbortSignal
  send(chunk: ZmbxUiMessageChunk): void
  now(): number
}

export type AnswerEnding = { kind: 'completed' } | { kind: 'stopped' } | { kind: 'failed'; text: string }

type ToolInputDelta = Extract<ZmbxUiMessageChunk, { type: 'tool-input-delta' }>

/** A reader parses a tool's whole input again for every piece, so the pieces grow with it by this share. */
const INPUT_GROWTH = 1 / 8

export async function streamAnswer(
  parts: ReadableStream<TextStreamPart<ToolSet>>,
  options: AnswerStreamOptions,
): Promise<AnswerEnding> {
  const { tools, pending, metadata, signal, send } = options
  const shaper = createChunkShaper(options)
  let hasWords = false
  let hasText = false
  let hasCalls = false
  const chunks = toUIMessageStream<ToolSet, ZmbxUiMessage>({
    stream: parts,
    tools,
    messageMetadata: metadata,
    redactToolErrors: false,
    onError: describeChatError,
  })
  try {
    for await (const chunk of patchUiToolOutputs(chunks, pending)) {
      if (chunk.type === 'abort') break
      if (chunk.type === 'error') return fail(chunk.errorText)
      if (chunk.type === 'finish' && !hasText && !hasCalls) {
        // Some providers withhold what their filter doesn't like, and say nothing about it.
        if (!hasWords) return fail(ANSWER_FAILURES.noAnswer)
        if (chunk.finishReason === 'length') return fail(ANSWER_FAILURES.onlyThoughts)
      }
      for (const shaped of shaper.shape(chunk)) send(shaped)
      hasCalls ||= chunk.type === 'tool-input-start'
      hasText ||= chunk.type === 'text-delta' && chunk.delta.trim() !== ''
      if (!hasWords && (chunk.type === 'text-delta' || chunk.type === 'reasoning-delta')) {
        hasWords = true
        // The event stream holds words back until more come or something follows: the first one shall show at once.
        send({ type: 'message-metadata', messageMetadata: {} })
      }
      if (chunk.type === 'finish') return { kind: 'completed' }
    }
    if (!signal.aborted) return fail(describeChatError(''))
  } catch (error) {
    if (!signal.aborted) return fail(describeChatError(error))
  }
  for (const chunk of shaper.close()) send(chunk)
  send({ type: 'abort' })
  return { kind: 'stopped' }

  function fail(text: string): AnswerEnding {
    for (const chunk of shaper.close()) send(chunk)
    return { kind: 'failed', text }
  }
}

/** Adds what only the engine knows: the message's id, and when each stretch of thinking began and last went on. */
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
        return [chunk.type === 'reasoning-end' ? withThinkingTimes(chunk) : chunk]
      case 'tool-input-delta':
        return holdInput(chunk)
      case 'tool-input-available':
      case 'tool-input-error':
        inputs.delete(chunk.toolCallId)
        return [chunk]
      default:
        return [chunk]
    }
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
    const ends = openParts.entries().map(([id, type]) => withThinkingTimes({ type, id }))
    return [...rest, ...ends]
  }

  return { shape, close }
}
