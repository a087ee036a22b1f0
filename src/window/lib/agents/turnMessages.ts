/** What an agent turn takes from the transcript, and what it leaves there. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { codedTextOf } from '../../../common/lib/codedTextOf.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'

/** What the main process writes on an agent's answers. */
interface TurnMetadata {
  /** What the whole session has used. */
  usage?: {
    inputTokens?: number
    outputTokens?: number
    cacheReadTokens?: number
    cacheWriteTokens?: number
    /** 0 for models of this computer. */
    costUsd?: number
  }
  /** `tokens` is null between a compaction and the next model call. */
  contextUsage?: { tokens: number | null; contextWindow: number; percent: number | null }
  /** The newest model call. */
  lastStep?: { inputTokens?: number; outputTokens?: number; cacheReadTokens?: number }
}

/** The words of the newest prompt. */
export function promptOf(messages: readonly ZmbxUiMessage[]): string {
  const prompt = messages.findLast(({ role }) => role === 'user')
  return (prompt?.parts ?? []).flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n\n')
}

/** An answer that broke off keeps the reason. Without an answer there is nothing to tell it by. */
export function withFailure(messages: readonly ZmbxUiMessage[], failure: unknown): ZmbxUiMessage[] {
  const last = messages.at(-1)
  if (last?.role !== 'assistant') return [...messages]
  const coded = codedTextOf(failure)
  const reason = { text: extractMessage(failure), ...(coded && { coded }) }
  return [...messages.slice(0, -1), { ...last, metadata: { ...last.metadata, failure: reason } }]
}

/** While it is written: whoever reads it after a kill or a power cut must see that there was more to come. */
export function withOpenEnd(messages: readonly ZmbxUiMessage[]): ZmbxUiMessage[] {
  return withFailure(messages, { message: 'Zembrix was closed.', coded: { code: 'answer/app-closed' } })
}

/** Of an answer that was stopped before its first word nothing is left, so its prompt can be sent again. */
export function withoutEmptyAnswer(messages: ZmbxUiMessage[]): ZmbxUiMessage[] {
  const last = messages.at(-1)
  const isEmpty = last?.role === 'assistant' && last.parts.every(({ type }) => type === 'step-start')
  return isEmpty ? messages.slice(0, -1) : messages
}

export function latestTurnMetadata<Key extends keyof TurnMetadata>(
  messages: readonly ZmbxUiMessage[],
  key: Key,
): TurnMetadata[Key] {
  const values = messages.toReversed().map(({ metadata }) => (isRecord(metadata) ? metadata[key] : undefined))
  return values.find((value) => value !== undefined && value !== null) as TurnMetadata[Key]
}
