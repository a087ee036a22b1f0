/** What the cards of tool calls say. Arguments still arrive while they are shown, so anything may be missing. */
import { MCP_TOOL_PREFIX, toolPartNameOf } from '../../../common/lib/chat/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ZmbxUiMessagePart } from '../../../common/types/message.ts'

/** What the cards read of a tool part, whoever made it. */
export interface ToolCall {
  type: string
  toolName?: string
  toolCallId: string
  state: string
  input?: unknown
  output?: unknown
  errorText?: string
}

export function isToolCall(part: ZmbxUiMessagePart): part is Extract<ZmbxUiMessagePart, ToolCall> {
  return toolPartNameOf(part) !== undefined
}

export interface ToolState {
  text: string
  tone: 'good' | 'wait' | 'alarm' | undefined
}

/** The first that has a text says what a call is about. */
const SUBJECT_KEYS = ['path', 'file_path', 'filePath', 'command', 'pattern', 'url', 'query', 'request', 'prompt']
const LONGEST_SUBJECT = 72
const SHOWN_SIZE = 200
const SIZE_IN_K = 10_000

export function toolSubject(input: unknown): string {
  if (!isRecord(input)) return ''
  const value = SUBJECT_KEYS.map((key) => input[key]).find((text) => typeof text === 'string' && text !== '')
  const subject = String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  return subject.length > LONGEST_SUBJECT ? `${subject.slice(0, LONGEST_SUBJECT)}…` : subject
}

/** How much of a long argument has arrived, such as a file that is being written. */
export function streamedSize(state: string, input: unknown): string {
  if (state !== 'input-streaming' || !isRecord(input)) return ''
  const size = Object.values(input).reduce<number>(
    (sum, value) => sum + (typeof value === 'string' ? value.length : 0),
    0,
  )
  if (size < SHOWN_SIZE) return ''
  return size < SIZE_IN_K ? `${size.toLocaleString()} chars` : `${(size / 1024).toFixed(1)}K chars`
}

export function toolState(state: string): ToolState {
  switch (state) {
    case 'input-streaming':
      return { text: 'Preparing', tone: 'wait' }
    case 'input-available':
      return { text: 'Running', tone: 'wait' }
    default:
      return settledState(state)
  }
}

export function mcpToolState(state: string): ToolState {
  switch (state) {
    case 'input-streaming':
      return { text: 'Running', tone: 'wait' }
    case 'input-available':
      return { text: 'Queued', tone: 'wait' }
    default:
      return settledState(state)
  }
}

function settledState(state: string): ToolState {
  if (state === 'output-available') return { text: 'Completed', tone: 'good' }
  return state === 'output-error' ? { text: 'Failed', tone: 'alarm' } : { text: state, tone: undefined }
}

/** Names the server and its tool, whose own name may hold the separator. */
export function mcpToolName(name: string): string {
  if (!name.startsWith(MCP_TOOL_PREFIX)) return name
  const [, server, ...tool] = name.split('__')
  return tool.length > 0 ? `${server} MCP - ${tool.join('__')}` : `unknown MCP - ${name}`
}

export function payloadText(value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined) return ''
  try {
    return JSON.stringify(value, null, 2) ?? String(value)
  } catch {
    return String(value)
  }
}
