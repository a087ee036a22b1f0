/**
 * Repairs of a message history, made before it is stored and before a model reads it. The lists may come from files, so
 * nothing is assumed about a message. What needs no repair keeps its identity, up to the whole list: callers see by
 * identity whether anything changed, and views don't draw again for nothing.
 */
import { isRecord } from '../isRecord.ts'

export const ORPHAN_ERROR_TEXT = 'Tool call did not complete (interrupted).'

type Part = Record<string, unknown>

/**
 * Marks tool calls that never got a result as failed. A model client refuses a history with a call that has none, so a
 * single one, left by a stop or a reloaded window, would make every later turn of the conversation fail.
 */
export function completeOrphanedToolParts<Message>(messages: Message[]): Message[] {
  return mapAssistantParts(messages, (part) =>
    isToolPart(part) && (part.state === 'input-streaming' || part.state === 'input-available')
      ? { ...part, state: 'output-error', errorText: ORPHAN_ERROR_TEXT }
      : part,
  )
}

/**
 * Drops the inline audio of speech calls: the clip lies on the disk, and the copy would be stored and sent each time.
 */
export function sanitizeBulkyToolOutputs<Message>(messages: Message[]): Message[] {
  return mapAssistantParts(messages, (part) => {
    if (part.type !== 'tool-synthesizeTextToSpeech' || !isRecord(part.output)) return part
    if (!('audioDataUri' in part.output)) return part
    const { audioDataUri: _, ...output } = part.output
    return { ...part, output }
  })
}

/** Both repairs, as every stored history gets them. */
export function repairMessages<Message>(messages: Message[]): Message[] {
  return sanitizeBulkyToolOutputs(completeOrphanedToolParts(messages))
}

function isToolPart(part: Part): boolean {
  return typeof part.type === 'string' && (part.type.startsWith('tool-') || part.type === 'dynamic-tool')
}

function mapAssistantParts<Message>(messages: Message[], repair: (part: Part) => Part): Message[] {
  return mapChanged(messages, (message) => {
    if (!isAssistantMessage(message)) return message
    const parts = mapChanged(message.parts, (part) => (isRecord(part) ? repair(part) : part))
    return parts === message.parts ? message : { ...message, parts }
  })
}

function isAssistantMessage<Message>(message: Message): message is Message & { parts: unknown[] } {
  return isRecord(message) && message.role === 'assistant' && Array.isArray(message.parts)
}

/** Like `map`, but answers the list itself when no item changed. */
function mapChanged<Item>(items: Item[], change: (item: Item) => Item): Item[] {
  const changed = items.map(change)
  return changed.some((item, index) => item !== items[index]) ? changed : items
}
