/** MCP servers, their tools and their configuration file. */
import type { McpServerConfig, McpServerInfo, McpStatus, McpToolCallResult, McpToolInfo } from '../mcp.ts'
import { invoke, lockable, push, send, withOptions, type IpcRow } from '../rows.ts'

/**
 * Covers running MCP servers, calling their tools and editing their configuration. Starting,
 * stopping and asking each answer with an `McpStatus`, the same type that `mcp:statusChanged`
 * pushes together with the server's id, so one update path can serve both. Adding and updating
 * take a complete `McpServerConfig`, so an edit starts from `mcp:getServerConfig`. They return
 * nothing, whereas `mcp:reloadConfig` answers with the server list itself.
 */
export const mcpRows = {
  'mcp:listServers': invoke<[], McpServerInfo[]>(),
  'mcp:startServer': invoke<[serverId: string], McpStatus>(),
  'mcp:stopServer': invoke<[serverId: string], McpStatus>(),
  'mcp:getServerStatus': invoke<[serverId: string], McpStatus>(),
  'mcp:listServerTools': invoke<[serverId: string], McpToolInfo[]>(),
  'mcp:invokeServerTool':
    lockable(invoke<[serverId: string, toolName: string, args: Record<string, unknown>], McpToolCallResult>()),
  'mcp:openConfig': lockable(send<[]>()),
  'mcp:openConfigInFolder': lockable(send<[]>()),
  'mcp:reloadConfig': invoke<[], McpServerInfo[]>(),
  'mcp:addServer': lockable(invoke<[serverId: string, config: McpServerConfig], void>()),
  'mcp:getServerConfig': lockable(invoke<[serverId: string], McpServerConfig>()),
  'mcp:updateServer': lockable(invoke<[serverId: string, config: McpServerConfig], void>()),
  'mcp:removeServer': lockable(invoke<[serverId: string], void>()),
  /** Also of servers that agents start, and of those that end by themselves. */
  'mcp:statusChanged': withOptions(push<{ serverId: string; status: McpStatus }>(), { raw: true }),
} satisfies Record<string, IpcRow>
