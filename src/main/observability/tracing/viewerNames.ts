/**
 * What a span was given and what came of it, under the names by which viewers of traces know them: a model call as a
 * conversation, a tool by its arguments and its result, anything else as plain text for the list of traces.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'

export type SpanType = 'LLM' | 'TOOL'
type Side = 'input' | 'output'
type Part = Record<string, unknown>

export function viewerNames(type: SpanType | undefined, side: Side, value: unknown): Record<string, unknown> {
  if (type === 'LLM') return { [`gen_ai.${side}.messages`]: side === 'input' ? asMessages(value) : [asAnswer(value)] }
  if (type === 'TOOL') return { [`gen_ai.tool.call.${side === 'input' ? 'arguments' : 'result'}`]: value }
  return { [`${side}.value`]: newestText(value) }
}

/** Messages of the model client, and of the protocol that model servers speak. */
function asMessages(messages: unknown): unknown[] {
  if (!Array.isArray(messages)) return [{ role: 'user', parts: partsOf(messages) }]
  return messages.filter(isRecord).map((message) => {
    const { role, content, tool_calls: calls = [], tool_call_id: answered } = message
    if (typeof answered === 'string') {
      return { role: 'tool', parts: [{ type: 'tool_call_response', id: answered, response: content }] }
    }
    return { role, parts: [...partsOf(content), ...partsOf(calls)] }
  })
}

function asAnswer(content: unknown) {
  return { role: 'assistant', parts: partsOf(content) }
}

function partsOf(content: unknown): Part[] {
  if (typeof content === 'string') return content ? [{ type: 'text', content }] : []
  return Array.isArray(content) ? content.filter(isRecord).map(partOf) : []
}

function partOf(part: Part): Part {
  const { type, text } = part
  const call = isRecord(part.function) ? part.function : part
  switch (type) {
    case 'text':
      return { type, content: text }
    case 'reasoning':
    case 'thinking':
      return { type: 'reasoning', content: text ?? part.thinking }
    case 'tool-call':
    case 'toolCall':
    case 'function':
      return {
        type: 'tool_call',
        id: part.toolCallId ?? part.id,
        name: part.toolName ?? call.name,
        arguments: part.input ?? call.arguments,
      }
    case 'tool-result':
      return { type: 'tool_call_response', id: part.toolCallId, response: part.output }
    default:
      return part
  }
}

/** The history begins with the oldest, and a reader looks for what was asked last. Anything else stays what it is. */
function newestText(value: unknown): unknown {
  if (typeof value === 'string') return value
  const asked = Array.isArray(value) && value.filter(isRecord).findLast(({ role }) => role === 'user')
  if (!asked) return value
  return partsOf(asked.content)
    .flatMap(({ type, content }) => (type === 'text' ? [content] : []))
    .join('\n')
}
