/** MCP servers, their tools and their configuration file. */
import type { McpServerConfig, McpServerInfo, McpStatus, McpToolCallResult, McpToolInfo } from '../mcp.ts'
import { invoke, push, send, withOptions, type IpcRow } from '../rows.ts'

export const mcpRows = {
  'mcp:listServers': invoke<[], McpServerInfo[]>(),
  'mcp:startServer': invoke<[serverId: string], McpStatus>(),
  'mcp:stopServer': invoke<[serverId: string], McpStatus>(),
  'mcp:getServerStatus': invoke<[serverId: string], McpStatus>(),
  'mcp:listServerTools': invoke<[serverId: string], McpToolInfo[]>(),
  'mcp:invokeServerTool': invoke<
    [serverId: string, toolName: string, args: Record<string, unknown>],
    McpToolCallResult
  >(),
  'mcp:openConfig': send<[]>(),
  'mcp:openConfigInFolder': send<[]>(),
  'mcp:reloadConfig': invoke<[], McpServerInfo[]>(),
  'mcp:addServer': invoke<[serverId: string, config: McpServerConfig], void>(),
  'mcp:getServerConfig': invoke<[serverId: string], McpServerConfig>(),
  'mcp:updateServer': invoke<[serverId: string, config: McpServerConfig], void>(),
  'mcp:removeServer': invoke<[serverId: string], void>(),
  /** Also of servers that agents start, and of those that end by themselves. */
  'mcp:statusChanged': withOptions(push<{ serverId: string; status: McpStatus }>(), { raw: true }),
} satisfies Record<string, IpcRow>
