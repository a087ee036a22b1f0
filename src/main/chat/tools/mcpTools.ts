/** The tools of the MCP servers that the user runs, and what these servers want a model to know. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { offeredMcpToolName, offeredToolName } from '../../../common/lib/chat/tools/offeredToolName.ts'
import { MCP_TOOL_PREFIX } from '../../../common/lib/chat/tools/toolParts.ts'
import { labelled } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { Mcp } from '../../adapters/mcp/mcp.ts'
import type { Orchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import type { ChatToolActivities } from './activities.ts'
import type { ChatToolBody } from './toolSet.ts'

export type ChatMcpServers = Pick<
  Mcp,
  'listMcpServers' | 'listMcpServerTools' | 'invokeMcpServerTool' | 'instructionsOf'
>

/** Makes the large ones among the parts of a result small. */
export type ShrinkPictures = (content: object[], signal: AbortSignal) => Promise<object[]>

const SEPARATOR = '__'

export function createMcpTool(
  servers: ChatMcpServers,
  { trackChatToolActivity, updateChatToolActivity }: ChatToolActivities,
  shrinkPictures: ShrinkPictures,
  withoutModel: Orchestrator['withoutModel'],
): ChatToolBody {
  return async (input, { toolName, abortSignal }, { request: { conversationKey } }) => {
    const ids = serverIds(servers)
    const changed = MAY_BE_CHANGED.test(toolName) ? await findServerOfTool(toolName, servers) : undefined
    const { server, tool } = changed ? { ...changed, server: changed.id } : readToolName(toolName, ids)
    const args = isRecord(input) ? input : {}
    return trackChatToolActivity(
      { category: 'tools', ...labelled('doing/run-tool', { tool }), conversationKey },
      async (activity) => {
        const onProgress = (progress: string) =>
          updateChatToolActivity(activity, labelled('doing/tool-progress', { tool, progress }))
        const result = await withoutModel(conversationKey, () =>
          servers.invokeMcpServerTool(server, tool, args, { signal: abortSignal, onProgress }),
        )
        const { structuredContent } = result
        if (!isRecord(structuredContent) || !Array.isArray(structuredContent.content)) return result
        const content = await shrinkPictures(structuredContent.content, abortSignal)
        return { ...result, structuredContent: { ...structuredContent, content } }
      },
    )
  }
}

const MAY_BE_CHANGED = /_[0-9a-f]{8}$/

/** By the name that a model knows. Agents get a tool without its server's id where no other has the same name. */
export async function findServerOfTool(
  offered: string,
  { listMcpServers, listMcpServerTools }: Pick<ChatMcpServers, 'listMcpServers' | 'listMcpServerTools'>,
): Promise<{ id: string; server: string; tool: string } | undefined> {
  for (const { id, name: server } of listMcpServers()) {
    const tools = await listMcpServerTools(id)
    const found = tools.find(
      ({ name }) => offered === offeredToolName(name) || offered === offeredMcpToolName(id, name),
    )
    if (found) return { id, server, tool: found.name }
  }
  return undefined
}

/** A server's id may hold the separator too, so the known ids decide, the longest first. */
export function readToolName(name: string, ids: readonly string[]): { server: string; tool: string } {
  const rest = name.slice(MCP_TOOL_PREFIX.length)
  const known = ids.filter((id) => rest.startsWith(id + SEPARATOR)).sort((a, b) => b.length - a.length)
  const server = known[0] ?? rest.slice(0, Math.max(0, rest.indexOf(SEPARATOR)))
  const tool = rest.slice(server.length + SEPARATOR.length)
  if (server === '' || tool === '') throw new Error(`Malformed MCP tool name: ${name}`)
  return { server, tool }
}

/** Empty when no running server has any. */
export function mcpInstructionsPrompt(servers: ChatMcpServers, warn: (message: string) => void): string {
  try {
    const sections = servers.listMcpServers().flatMap(({ id, name }) => {
      const text = servers.instructionsOf(id)
      return text ? [`## MCP server: ${name}\n\n${text}`] : []
    })
    return sections.length > 0 ? ['# MCP server instructions', ...sections].join('\n\n') : ''
  } catch (error) {
    warn(`Could not read the instructions of MCP servers: ${extractMessage(error)}`)
    return ''
  }
}

/** Without the list, the name alone has to do. */
function serverIds(servers: ChatMcpServers): string[] {
  try {
    return servers.listMcpServers().map(({ id }) => id)
  } catch {
    return []
  }
}
