/** The tools of one MCP server, over the connection that chat and settings use as well. */
import { mcpCapabilityId } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { Log } from '../../observability/log.ts'
import { jsonResult, type AgentTool } from '../tools/agentTool.ts'
import type { AgentCapability } from './capability.ts'

export interface McpTool {
  name: string
  description?: string
  inputSchema: Record<string, unknown>
  execute(input: Record<string, unknown>, options?: { signal?: AbortSignal }): Promise<unknown>
}

export interface McpCapabilityDeps {
  /** Starts the server when needed; fails when it doesn't come up in time. */
  getMcpServerTools(serverId: string, options?: { signal?: AbortSignal }): Promise<McpTool[]>
  log: Log
}

const SOURCE = 'capabilities/mcp'

export function createMcpCapability({ getMcpServerTools, log }: McpCapabilityDeps) {
  /** A server that can't be reached costs its tools, never the turn. */
  async function buildTools(serverId: string, signal?: AbortSignal): Promise<AgentTool[]> {
    try {
      const tools = await getMcpServerTools(serverId, { signal })
      log.info(`attached ${tools.length} MCP tool(s) from '${serverId}'`, SOURCE)
      return tools.map((tool) => toAgentTool(serverId, tool))
    } catch (error) {
      log.warn(`failed to attach MCP server '${serverId}': ${extractMessage(error)}`, SOURCE)
      return []
    }
  }

  return (serverId: string): AgentCapability => ({
    id: mcpCapabilityId(serverId),
    label: `MCP: ${serverId}`,
    summary: `Tools from the '${serverId}' MCP server.`,
    lazyEligible: true,
    buildTools: (_host, signal) => buildTools(serverId, signal),
  })
}

function toAgentTool(serverId: string, { name, description, inputSchema, execute }: McpTool): AgentTool {
  return {
    name,
    label: name,
    description: description ?? `MCP tool ${name} from ${serverId}`,
    parameters: inputSchema,
    execute: async (_id, input, signal) => jsonResult(await execute(input, { signal })),
  }
}
