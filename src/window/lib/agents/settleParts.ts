/**
 * A stopped or interrupted turn loses its closing chunks, so its last parts would go on streaming, and its reasoning go on
 * counting, for ever.
 */
import { reasoningTimingOf } from '../../../common/lib/chat/reasoningTimings.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../../common/types/message.ts'

/** Without `stoppedAt` (milliseconds since 1970) no duration is invented. What has nothing open stays the same object. */
export function settleStreamingParts(messages: readonly ZmbxUiMessage[], stoppedAt?: number): ZmbxUiMessage[] {
  return messages.map((message) =>
    message.parts.some(isStreaming)
      ? { ...message, parts: message.parts.map((part) => (isStreaming(part) ? settle(part, stoppedAt) : part)) }
      : message,
  )
}

type StreamingPart = Extract<ZmbxUiMessagePart, { type: 'text' | 'reasoning' }>

function isStreaming(part: ZmbxUiMessagePart): part is StreamingPart {
  return 'state' in part && part.state === 'streaming'
}

function settle(part: StreamingPart, stoppedAt: number | undefined): StreamingPart {
  const settled: StreamingPart = { ...part, state: 'done' }
  const { startedAt, finishedAt } = reasoningTimingOf(part)
  if (part.type !== 'reasoning' || stoppedAt === undefined || !startedAt || finishedAt) return settled
  const own = isRecord(part.providerMetadata?.zmbx) ? part.providerMetadata.zmbx : {}
  return {
    ...settled,
    providerMetadata: { ...part.providerMetadata, zmbx: { ...own, reasoningFinished: stoppedAt } },
  }
}
