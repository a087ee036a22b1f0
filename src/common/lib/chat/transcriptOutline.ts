/**
 * What a list shows of a transcript: how it begins, its media, and with whose words it ends. All that models have written
 * and tools have read stays on the disk.
 */
import { isRecord } from '../isRecord.ts'
import { RECORDING } from './messageHistory.ts'
import { extractToolMedia } from './tools/toolMedia.ts'

/** The messages may come from old files. */
export function outlineOf(messages: readonly unknown[]): unknown[] {
  const opening = messages.findIndex((message) => isRecord(message) && message.role === 'user')
  // A conversation's name lies on its first message, or is what was said in the recording with which it begins.
  const named = isSpoken(messages[0]) ? 2 : 1
  return messages.flatMap((message, index) => {
    if (index < named || index === opening) return [message]
    if (!isRecord(message) || !Array.isArray(message.parts)) return []
    const parts = message.parts.filter((part) => extractToolMedia(part).length > 0)
    return parts.length > 0 || index === messages.length - 1 ? [{ ...message, parts }] : []
  })
}

function isSpoken(message: unknown): boolean {
  if (!isRecord(message) || !Array.isArray(message.parts)) return false
  return message.parts.some((part) => isRecord(part) && String(part.text).startsWith(RECORDING))
}
