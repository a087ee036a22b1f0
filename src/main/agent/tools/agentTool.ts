/**
 * A tool as capabilities write it: its parameters are a plain JSON Schema, which the runtime passes on unchanged, and
 * its `execute` answers with text for the model. What it throws reaches the model as the call's error.
 */
import type { ToolDefinition } from '@mariozechner/pi-coding-agent'
import { abortable } from '../../../common/lib/abortable.ts'

export interface AgentTool {
  name: string
  label: string
  description: string
  /** One line that names the tool in the system prompt. */
  promptSnippet?: string
  promptGuidelines?: string[]
  parameters: Record<string, unknown>
  /** Mends what models often get wrong, before the runtime holds it against the parameters. */
  prepareArguments?(input: unknown): unknown
  /** `onUpdate` shows on the call's card what goes on. */
  execute(
    toolCallId: string,
    input: Record<string, unknown>,
    signal?: AbortSignal,
    onUpdate?: (soFar: AgentToolResult) => void,
  ): Promise<AgentToolResult>
}

export interface AgentToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[]
  /** For the transcript; the model never sees it. */
  details: unknown
}

export function textResult(text: string, details?: unknown): AgentToolResult {
  return { content: [{ type: 'text', text }], details }
}

/** Text as it is, anything else as JSON. */
export function jsonResult(value: unknown, details?: unknown): AgentToolResult {
  return textResult(typeof value === 'string' ? value : (JSON.stringify(value) ?? 'null'), details)
}

/** A failure that the model reads as an answer. Its card shows it as one. */
export function failedResult(value: unknown): AgentToolResult {
  return jsonResult(value, { failed: true })
}

/** The runtime waits for a running tool when its turn is stopped. No tool may keep it waiting, whatever it is doing. */
export function stoppable(tool: ToolDefinition): ToolDefinition {
  return {
    ...tool,
    execute: (id, input, signal, ...rest) =>
      abortable(tool.execute(id, input, signal, ...rest), signal, 'Operation aborted'),
  }
}
