/** MCP servers as the settings show them and as their configuration file stores them. */
import type { CodedText } from '../lib/codedTexts.ts'

export type McpConnectionState = 'stopped' | 'starting' | 'running' | 'error'

export interface McpStatus {
  state: McpConnectionState
  /** What is being downloaded for a server that starts. */
  fetching?: string
  /** Only with the state "error". */
  lastError?: string
  /** The same as the window says it. */
  coded?: CodedText
}

export interface McpToolInfo {
  name: string
  description?: string
  /** The tool's JSON Schema as the server gave it. */
  inputSchema: Record<string, unknown>
}

export interface McpServerInfo {
  id: string
  name: string
  /** Given to the model. */
  instructions?: string
  /** Help for the user, never given to the model. */
  description?: string
}

/** A refused or failed call is an answer too: `isError` with one text part in `content`. */
export interface McpToolCallResult {
  isError?: boolean
  content?: unknown
  structuredContent?: unknown
}

interface McpServerNotes {
  displayName?: string
  instructions?: string
  description?: string
}

/** An entry with a `command` is started as a program, whatever its `type` says. */
export type McpServerConfig =
  | (McpServerNotes & { type?: 'stdio'; command: string; args?: string[]; env?: Record<string, string> })
  | (McpServerNotes & { type: 'http'; url: string; headers?: Record<string, string> })
