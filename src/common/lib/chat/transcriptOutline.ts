/**
 * What a list of sessions shows of a transcript: its first prompt, its media, and with whose words it ends. All that an
 * agent's tools have read stays on the disk.
 */
import { isRecord } from '../isRecord.ts'
import { extractToolMedia } from './tools/toolMedia.ts'

/** The messages may come from old files. */
export function outlineOf(messages: readonly unknown[]): unknown[] {
  const opening = messages.findIndex((message) => isRecord(message) && message.role === 'user')
  return messages.flatMap((message, index) => {
    if (index === opening) return [message]
    if (!isRecord(message) || !Array.isArray(message.parts)) return []
    const parts = message.parts.filter((part) => extractToolMedia(part).length > 0)
    return parts.length > 0 || index === messages.length - 1 ? [{ ...message, parts }] : []
  })
}
