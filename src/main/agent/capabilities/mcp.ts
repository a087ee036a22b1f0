/** The tools of one MCP server, over the connection that chat and settings use as well. */
import { mcpCapabilityId } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { offeredToolName } from '../../../common/lib/chat/tools/offeredToolName.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { Log } from '../../observability/log.ts'
import { jsonResult, type AgentTool, type AgentToolResult } from '../tools/agentTool.ts'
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
    name: offeredToolName(name),
    label: name,
    description: description ?? `MCP tool ${name} from ${serverId}`,
    parameters: inputSchema,
    execute: async (_id, input, signal) => toResult(await execute(input, { signal })),
  }
}

/** Pictures go as pictures: written out, one would fill the model's whole context. */
function toResult(answer: unknown): AgentToolResult {
  if (!isRecord(answer) || !Array.isArray(answer.content)) return jsonResult(answer)
  const parts = answer.content.filter(isRecord)
  if (answer.isError === true) {
    throw new Error(
      parts.flatMap(({ text }) => (typeof text === 'string' ? [text] : [])).join('\n') || 'The tool failed',
    )
  }
  const pictures = parts.filter(isPicture)
  if (pictures.length === 0) return jsonResult(answer)
  const { content, details } = jsonResult({ ...answer, content: parts.filter((part) => !isPicture(part)) })
  return { content: [...content, ...pictures.map(({ type, data, mimeType }) => ({ type, data, mimeType }))], details }
}

function isPicture(part: Record<string, unknown>): part is { type: 'image'; data: string; mimeType: string } {
  return part.type === 'image' && typeof part.data === 'string' && typeof part.mimeType === 'string'
}
