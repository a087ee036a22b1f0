/**
 * Turns what the agent runtime reports of one turn into the chunks of one streamed message, as chat turns send them.
 * The runtime counts content from 0 in every message, drops closing events when a stream breaks, and knows no times:
 * here every part gets an id of its own, is closed once, and reasoning is timed by the clock.
 */
import type { AgentSessionEvent } from '@mariozechner/pi-coding-agent'
import type { CodedText } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ZmbxMetadata, ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import { textIn } from '../runtime/textIn.ts'

interface ToolProgress {
  toolCallId: string
  toolName: string
  text: string
}

interface TranslatorOptions {
  emit(chunk: ZmbxUiMessageChunk): void
  onToolProgress?(progress: ToolProgress): void
  /** Milliseconds since 1970. */
  now?(): number
}

export type TurnSummary = Pick<ZmbxMetadata, 'usage' | 'contextUsage' | 'lastStep'>
export type StreamTranslator = ReturnType<typeof createStreamTranslator>

type MessageEvent = Extract<AgentSessionEvent, { type: 'message_update' }>['assistantMessageEvent']
type DictationEvent = Extract<MessageEvent, { type: 'toolcall_start' | 'toolcall_delta' }>
type CompactionEnd = Extract<AgentSessionEvent, { type: 'compaction_end' }> & { estimatedTokensAfter?: number }
export type TranslatedEvent = Exclude<AgentSessionEvent, { type: 'compaction_end' }> | CompactionEnd

type BlockKind = 'text' | 'reasoning'

/** A call that the model is still writing; some providers name it late. */
interface DictatedCall {
  toolCallId?: string
  toolName?: string
  heldBack: string
}

/** The name under which the transcript shows that a conversation was compacted. */
const COMPACTION_TOOL_NAME = 'compaction'

export function createStreamTranslator({ onToolProgress, now = Date.now, ...options }: TranslatorOptions) {
  /** What the streamed message consists of so far, by step, block or call. */
  const parts = new Set<string>()
  /** Where among them the model's newest reply begins. */
  let replyBegins = 0
  const abandoned: NonNullable<ZmbxMetadata['abandoned']> = []
  let message = 0
  let notices = 0
  let hasStarted = false
  let isInStep = false
  let isCompacting = false
  /** By id, in the order in which they were opened; `startedAt` of reasoning only. */
  const open = new Map<string, { kind: BlockKind; startedAt?: number }>()
  const dictated = new Map<string, DictatedCall>()

  function handle(event: TranslatedEvent) {
    switch (event.type) {
      case 'agent_start':
        return start()
      case 'turn_start':
        return startStep()
      case 'message_start':
        message += 1
        replyBegins = parts.size
        return
      case 'message_update':
        return handleMessage(event.assistantMessageEvent)
      case 'message_end':
        return closeBlocks()
      case 'tool_execution_start': {
        const { toolCallId, toolName, args } = event
        startStep()
        closeBlocks('reasoning')
        forgetDictated(toolCallId)
        return emit({ type: 'tool-input-available', toolCallId, toolName, input: args ?? {}, dynamic: true })
      }
      case 'tool_execution_update': {
        const text = textOfResult(event.partialResult)
        if (text) onToolProgress?.({ toolCallId: event.toolCallId, toolName: event.toolName, text })
        return
      }
      case 'tool_execution_end': {
        const { toolCallId, result, isError } = event
        forgetDictated(toolCallId)
        if (!isError) return emit({ type: 'tool-output-available', toolCallId, output: result, dynamic: true })
        const errorText = textOfResult(result) || 'Tool execution failed.'
        return emit({ type: 'tool-output-error', toolCallId, errorText, dynamic: true })
      }
      case 'compaction_start':
        isCompacting = true
        return
      case 'compaction_end':
        if (event.willRetry) abandonReply()
        // After a prompt that was too long, the runtime tells with the next one of a failure, and has tried nothing.
        if (isCompacting) showCompaction(event)
        isCompacting = false
        return
      case 'auto_retry_start':
        return abandonReply()
      default:
    }
  }

  function emit(chunk: ZmbxUiMessageChunk) {
    if (chunk.type === 'start-step') parts.add(chunk.type)
    else if (chunk.type === 'text-start' || chunk.type === 'reasoning-start') parts.add(chunk.id)
    else if ('toolCallId' in chunk) parts.add(chunk.toolCallId)
    options.emit(chunk)
  }

  /** The model is asked again, and what it had said would stand there twice. A stream can't take it back. */
  function abandonReply() {
    if (parts.size === replyBegins) return
    abandoned.push([replyBegins, parts.size])
    emit({ type: 'message-metadata', messageMetadata: { abandoned: [...abandoned] } })
  }

  function handleMessage(event: MessageEvent) {
    switch (event.type) {
      case 'text_start':
      case 'text_delta': {
        startStep()
        closeBlocks('reasoning')
        const id = openBlock('text', event.contentIndex)
        if (event.type === 'text_delta') emit({ type: 'text-delta', id, delta: event.delta ?? '' })
        return
      }
      case 'thinking_start':
      case 'thinking_delta': {
        startStep()
        const id = openBlock('reasoning', event.contentIndex)
        if (event.type === 'thinking_delta') emit({ type: 'reasoning-delta', id, delta: event.delta ?? '' })
        return
      }
      case 'text_end':
        return closeBlock(blockId('text', event.contentIndex))
      case 'thinking_end':
        return closeBlock(blockId('reasoning', event.contentIndex))
      case 'toolcall_start':
      case 'toolcall_delta':
        startStep()
        // Some providers end the thinking only after the whole answer, minutes of written arguments included.
        closeBlocks('reasoning')
        return dictate(event)
      default:
    }
  }

  function start() {
    if (!hasStarted) emit({ type: 'start' })
    hasStarted = true
  }

  /** A whole agent turn is one step. */
  function startStep() {
    start()
    if (!isInStep) emit({ type: 'start-step' })
    isInStep = true
  }

  function blockId(kind: BlockKind, contentIndex = 0): string {
    return `${kind}-${message}-${contentIndex}`
  }

  function openBlock(kind: BlockKind, contentIndex?: number): string {
    const id = blockId(kind, contentIndex)
    if (open.has(id)) return id
    if (kind === 'text') {
      open.set(id, { kind })
      emit({ type: 'text-start', id })
    } else {
      const startedAt = now()
      open.set(id, { kind, startedAt })
      emit({ type: 'reasoning-start', id, providerMetadata: { zmbx: { reasoningStarted: startedAt } } })
    }
    return id
  }

  function closeBlock(id: string) {
    const block = open.get(id)
    if (!block) return
    open.delete(id)
    if (block.startedAt === undefined) return emit({ type: 'text-end', id })
    const zmbx = { reasoningStarted: block.startedAt, reasoningFinished: now() }
    emit({ type: 'reasoning-end', id, providerMetadata: { zmbx } })
  }

  function closeBlocks(kind?: BlockKind) {
    for (const [id, block] of [...open]) if (!kind || block.kind === kind) closeBlock(id)
  }

  /** Writing a whole file into a call takes minutes, so the call shows while it is written. */
  function dictate(event: DictationEvent) {
    const key = `${message}-${event.contentIndex ?? 0}`
    const call = dictated.get(key) ?? { heldBack: '' }
    dictated.set(key, call)
    const wasNamed = call.toolCallId !== undefined
    const block = event.partial.content[event.contentIndex ?? 0]
    if (!wasNamed && block?.type === 'toolCall' && block.id && block.name) {
      call.toolCallId = block.id
      call.toolName = block.name
      emit({ type: 'tool-input-start', toolCallId: block.id, toolName: block.name, dynamic: true })
    }
    const written = event.type === 'toolcall_delta' ? (event.delta ?? '') : ''
    const text = wasNamed ? written : call.heldBack + written
    if (call.toolCallId === undefined) {
      call.heldBack = text
      return
    }
    call.heldBack = ''
    if (text) emit({ type: 'tool-input-delta', toolCallId: call.toolCallId, inputTextDelta: text })
  }

  function forgetDictated(toolCallId: string) {
    for (const [key, call] of dictated) if (call.toolCallId === toolCallId) dictated.delete(key)
  }

  /** A call that was written and never ran must not seem to be on its way for ever. */
  function settleDictated(errorText: string) {
    for (const { toolCallId, toolName } of dictated.values()) {
      if (toolCallId === undefined || toolName === undefined) continue
      emit({ type: 'tool-input-error', toolCallId, toolName, input: {}, errorText, dynamic: true })
    }
    dictated.clear()
  }

  function showCompaction({ reason, aborted, errorMessage, result, estimatedTokensAfter }: CompactionEnd) {
    const toolCallId = `compaction-${message}-${Date.now()}`
    emit({
      type: 'tool-input-available',
      toolCallId,
      toolName: COMPACTION_TOOL_NAME,
      input: { reason },
      dynamic: true,
    })
    if (aborted || errorMessage !== undefined || !result) {
      const errorText = errorMessage ?? 'Compaction aborted.'
      return emit({ type: 'tool-output-error', toolCallId, errorText, dynamic: true })
    }
    const { summary, tokensBefore } = result
    const output = { trigger: reason, summary, tokensBefore, tokensAfter: estimatedTokensAfter }
    emit({ type: 'tool-output-available', toolCallId, output, dynamic: true })
  }

  return {
    handle,

    /** What the turn has used so far. */
    update(summary: TurnSummary) {
      start()
      emit({ type: 'message-metadata', messageMetadata: summary })
    },

    /** Text of the application itself, as a part of its own. With a code, the window says it in the user's language. */
    notice(text: string, coded?: CodedText) {
      if (!text) return
      startStep()
      notices += 1
      const id = `notice-${notices}`
      emit({ type: 'text-start', id, ...(coded && { providerMetadata: { zmbx: { coded: { ...coded } } } }) })
      emit({ type: 'text-delta', id, delta: text })
      emit({ type: 'text-end', id })
    },

    finish(summary: TurnSummary) {
      start()
      closeBlocks()
      settleDictated('Tool call was not executed.')
      if (isInStep) emit({ type: 'finish-step' })
      isInStep = false
      emit({ type: 'finish', messageMetadata: summary })
    },

    /** With a code, the window says it in the user's language. */
    fail(errorText: string, coded?: CodedText) {
      closeBlocks()
      settleDictated('Turn ended before the tool call ran.')
      emit({ type: 'error', errorText, ...(coded && { coded }) })
    },
  }
}

/** The texts of a tool's result, without its pictures. */
export function textOfResult(result: unknown): string {
  return textIn(isRecord(result) ? result.content : result, '\n')
}
