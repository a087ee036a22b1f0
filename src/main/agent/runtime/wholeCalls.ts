/**
 * A model that reaches its output limit stops in the middle of a tool call, and the runtime would run what it can guess:
 * half a file gets written. This extension lets no call run whose arguments didn't arrive whole.
 */
import type { ExtensionFactory } from '@mariozechner/pi-coding-agent'

export const CUT_OFF =
  'This call was cut off before all of its arguments had arrived, so nothing ran. Make it again; a long file can be written in several smaller pieces.'

export const runOnlyWholeCalls: ExtensionFactory = (api) => {
  /** Arguments as the model wrote them, by the place of the call in its message. */
  let written = new Map<number, string>()
  let cutOff = new Set<string>()

  api.on('message_start', () => {
    written = new Map()
  })
  api.on('message_update', ({ assistantMessageEvent: event }) => {
    if (event.type !== 'toolcall_delta') return
    written.set(event.contentIndex, (written.get(event.contentIndex) ?? '') + event.delta)
  })
  api.on('message_end', ({ message }) => {
    if (message.role !== 'assistant') return
    const calls = message.content.flatMap((part, index) => (part.type === 'toolCall' ? [{ id: part.id, index }] : []))
    cutOff = new Set(calls.filter(({ index }) => !isWhole(written.get(index) ?? '')).map(({ id }) => id))
  })
  api.on('tool_call', ({ toolCallId }) => (cutOff.has(toolCallId) ? { block: true, reason: CUT_OFF } : undefined))
}

/** A tool without parameters may be called with nothing. */
function isWhole(json: string): boolean {
  if (json.trim() === '') return true
  try {
    JSON.parse(json)
    return true
  } catch {
    return false
  }
}
