/** The tools of one MCP server, over the connection that chat and settings use as well. */
import { mcpCapabilityId } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { offeredToolName } from '../../../common/lib/chat/tools/offeredToolName.ts'
import { codedTextOf, labelled, told } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { Mcp } from '../../adapters/mcp/mcp.ts'
import type { EventBus } from '../../kernel/events/eventBus.ts'
import type { Log } from '../../observability/log.ts'
import { jsonResult, type AgentTool, type AgentToolResult } from '../tools/agentTool.ts'
import type { AgentCapability } from './capability.ts'
import { whileShown, type ShownWorkDeps } from './shownWork.ts'

export interface McpTool {
  name: string
  description?: string
  inputSchema: Record<string, unknown>
  execute(input: Record<string, unknown>, options?: { signal?: AbortSignal }): Promise<unknown>
}

export interface McpCapabilityDeps
  extends
    ShownWorkDeps,
    Pick<Mcp, 'getMcpServerTools' | 'getMcpServerStatus' | 'listMcpServers'>,
    Pick<EventBus, 'emitFailure'> {
  log: Log
}

const SOURCE = 'capabilities/mcp'

export function createMcpCapability(deps: McpCapabilityDeps) {
  const { log } = deps

  /** A server that can't be reached costs its tools, never the turn. */
  async function buildTools(serverId: string, sessionId: string, signal?: AbortSignal): Promise<AgentTool[]> {
    const server = nameOf(serverId)
    try {
      const start = () => deps.getMcpServerTools(serverId, { signal })
      const isRunning = deps.getMcpServerStatus(serverId).state === 'running'
      // A start may take a minute.
      const starting = labelled('doing/start-server', { server })
      const tools = await (isRunning ? start() : whileShown(deps, sessionId, starting, start))
      log.info(`attached ${tools.length} MCP tool(s) from '${serverId}'`, SOURCE)
      return tools.map((tool) => toAgentTool(serverId, tool))
    } catch (error) {
      const reason = extractMessage(error)
      log.warn(`failed to attach MCP server '${serverId}': ${reason}`, SOURCE)
      if (!signal?.aborted) {
        deps.emitFailure({
          category: 'backend',
          code: 'backend/mcp-server-missing',
          severity: 'warning',
          ...told('mcp/missing', { server, reason: codedTextOf(error) ?? reason }),
        })
      }
      return []
    }
  }

  function nameOf(serverId: string): string {
    try {
      return deps.listMcpServers().find(({ id }) => id === serverId)?.name ?? serverId
    } catch {
      return serverId
    }
  }

  return (serverId: string): AgentCapability => ({
    id: mcpCapabilityId(serverId),
    label: `MCP: ${serverId}`,
    summary: `Tools from the '${serverId}' MCP server.`,
    lazyEligible: true,
    buildTools: ({ sessionId }, signal) => buildTools(serverId, sessionId, signal),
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
