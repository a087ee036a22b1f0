/**
 * Messages come from files that other versions, other programs and failing disks have written. What can't be drawn is left
 * out of the transcript, and stays in the message as it was found: whoever saves the thread saves it, too.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'

type Part = ZmbxUiMessage['parts'][number]

const ROLES = ['user', 'assistant', 'system']
const NUMBERS = ['predicted_n', 'predicted_per_second', 'prompt_ms']

export function readStoredMessage(stored: unknown, position: number): ZmbxUiMessage {
  const message = isRecord(stored) ? stored : {}
  const parts = Array.isArray(message.parts) ? message.parts : []
  const usable = parts.filter(isUsable)
  const isWhole =
    typeof message.id === 'string' &&
    ROLES.includes(String(message.role)) &&
    parts === message.parts &&
    usable.length === parts.length &&
    hasUsableMetadata(message)
  // What was read with care once has its damage beside it already.
  if (isWhole) return stored as ZmbxUiMessage
  return {
    ...message,
    id: typeof message.id === 'string' ? message.id : `damaged-${position}`,
    role: ROLES.includes(String(message.role)) ? message.role : 'assistant',
    parts: usable,
    metadata: hasUsableMetadata(message) ? message.metadata : undefined,
    damaged: 'damaged' in message ? message.damaged : stored,
  } as ZmbxUiMessage
}

function isUsable(part: unknown): part is Part {
  if (!isRecord(part) || typeof part.type !== 'string') return false
  if (part.type === 'text' || part.type === 'reasoning') return typeof part.text === 'string'
  if (part.type === 'file') return typeof part.url === 'string' && typeof part.mediaType === 'string'
  const isTool = part.type === 'dynamic-tool' ? typeof part.toolName === 'string' : part.type.startsWith('tool-')
  return isTool ? typeof part.toolCallId === 'string' && typeof part.state === 'string' : part.type !== 'dynamic-tool'
}

function hasUsableMetadata({ metadata }: Record<string, unknown>): boolean {
  if (metadata === undefined || metadata === null) return true
  if (!isRecord(metadata)) return false
  const { timings } = metadata
  return timings === undefined || (isRecord(timings) && NUMBERS.every((name) => typeof timings[name] === 'number'))
}
