/** What the cards of tool calls say. Arguments still arrive while they are shown, so anything may be missing. */
import { withoutFiles } from '../../../common/lib/chat/tools/filesInResults.ts'
import { MCP_TOOL_PREFIX, toolPartNameOf } from '../../../common/lib/chat/tools/toolParts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ZmbxUiMessagePart } from '../../../common/types/message.ts'
import { groupedCount } from '../../lib/counts.ts'
import { localFigure, t } from '../../lib/texts.ts'
import { hasFailed, wasStopped } from '../../lib/tools/callEnds.ts'

/** What the cards read of a tool part, whoever made it. */
export interface ToolCall {
  /**
   * Holds the tool's name for built-in tools, as in `tool-bash`; parts of type `dynamic-tool`
   * carry it in `toolName` instead.
   */
  type: string
  toolName?: string
  toolCallId: string
  state: string
  input?: unknown
  output?: unknown
  errorText?: string
}

/**
 * Narrows the part for callers such as `webBrowseEntriesFor`, which filter by it before they read
 * call fields.
 */
export function isToolCall(part: ZmbxUiMessagePart): part is Extract<ZmbxUiMessagePart, ToolCall> {
  return toolPartNameOf(part) !== undefined
}

export interface ToolState {
  text: string
  /**
   * Undefined is the neutral tone, for a stopped call and for states without a wording of their
   * own.
   */
  tone: 'good' | 'wait' | 'alarm' | undefined
}

/** The first that has a text says what a call is about. */
const SUBJECT_KEYS = ['path', 'file_path', 'filePath', 'command', 'pattern', 'url', 'query', 'request', 'prompt']
const LONGEST_SUBJECT = 72
const SHOWN_SIZE = 200
const SIZE_IN_K = 10_000

export function toolSubject(input: unknown): string {
  if (!isRecord(input)) return ''
  // Key order decides, not the order of the arguments. Only an empty string is passed over, so a
  // path of blanks wins and ends up as no subject.
  const value = SUBJECT_KEYS.map((key) => input[key]).find((text) => typeof text === 'string' && text !== '')
  const subject = String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  // The ellipsis comes on top of the limit: 73 characters become 72 and the sign.
  return subject.length > LONGEST_SUBJECT ? `${subject.slice(0, LONGEST_SUBJECT)}…` : subject
}

/** How much of a long argument has arrived, such as a file that is being written. */
export function streamedSize(state: string, input: unknown): string {
  if (state !== 'input-streaming' || !isRecord(input)) return ''
  // Only top-level strings count; numbers and nested values add nothing.
  const size = Object.values(input).reduce<number>(
    (sum, value) => sum + (typeof value === 'string' ? value.length : 0),
    0,
  )
  if (size < SHOWN_SIZE) return ''
  // 9999 is still written out, while 10,000 is divided by 1024 and becomes 9.8K.
  return t('CHAT_TOOL_SIZE', {
    size: size < SIZE_IN_K ? groupedCount(size) : localFigure(`${(size / 1024).toFixed(1)}K`),
  })
}

/** Besides the states of a call, `stopped`. */
export function shownState({ errorText }: ToolCall, state: string): string {
  // The result is meant for `toolState` or `mcpToolState`, which pass `stopped` on to
  // `settledState`.
  return wasStopped({ state, errorText }) ? 'stopped' : state
}

export function toolState(state: string, output?: unknown): ToolState {
  // Asked before the state, because a call can end as `output-available` and still report failure
  // in its output.
  if (hasFailed({ state, output })) return settledState('output-error')
  switch (state) {
    case 'input-streaming':
      return { text: t('CHAT_TOOL_STATE_PREPARING'), tone: 'wait' }
    case 'input-available':
      return { text: t('HISTORY_STATUS_RUNNING'), tone: 'wait' }
    default:
      return settledState(state)
  }
}

export function mcpToolState(state: string, output?: unknown): ToolState {
  // Only a finished call is checked for failure; any other state goes by its name alone.
  if (state === 'output-available' && isMcpFailure(output)) return settledState('output-error')
  switch (state) {
    case 'input-streaming':
      return { text: t('HISTORY_STATUS_RUNNING'), tone: 'wait' }
    case 'input-available':
      return { text: t('HISTORY_STATUS_QUEUED'), tone: 'wait' }
    default:
      return settledState(state)
  }
}

function isMcpFailure(output: unknown): boolean {
  if (!isRecord(output)) return false
  const { isError, structuredContent: result } = output
  return isError === true || (isRecord(result) && result.isError === true)
}

function settledState(state: string): ToolState {
  if (state === 'stopped') return { text: t('MEDIA_AGENT_STOPPED'), tone: undefined }
  if (state === 'output-available') return { text: t('CHAT_TOOL_STATE_COMPLETED'), tone: 'good' }
  // An unknown state is shown by its raw name, so a new one stays visible instead of vanishing.
  return state === 'output-error'
    ? { text: t('BACKEND_STATUS_FAILED'), tone: 'alarm' }
    : { text: state, tone: undefined }
}

/** Names the server and its tool, whose own name may hold the separator. */
export function mcpToolName(name: string): string {
  if (!name.startsWith(MCP_TOOL_PREFIX)) return name
  // `mcp__files__read__all` splits into the server `files` and the rest, joined again as
  // `read__all`. With `mcp__files` no tool is left, so the whole name is shown as unknown.
  const [, server, ...tool] = name.split('__')
  return tool.length > 0 ? `${server} MCP - ${tool.join('__')}` : t('CHAT_TOOL_MCP_UNKNOWN', { name })
}

export function payloadText(value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined) return ''
  try {
    // `stringify` returns undefined for a function or a symbol, and the fallback then prints the
    // value itself.
    return JSON.stringify(value, withoutFiles, 2) ?? String(value)
  } catch {
    // Reached when `stringify` throws, as it does for cycles and for a `bigint`.
    return String(value)
  }
}
