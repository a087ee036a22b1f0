/** Which tool a part of the transcript belongs to, and what kind of tool that is. */
import { isRecord } from '../../isRecord.ts'

/** Tools of MCP servers are named by this prefix, the server's id, two underscores, and the tool's own name. */
export const MCP_TOOL_PREFIX = 'mcp__'

/** Their results hold generated media. */
export const MEDIA_TOOLS: ReadonlySet<string> = new Set(['comfyUI', 'comfyUiImageEdit', 'media'])
const WEB_BROWSE_TOOLS = new Set(['searchWeb', 'browseWeb', 'interactWithWebPage'])

/** Parts name their tool in two ways: built-in tools by their type, all others in a field. */
export function toolPartNameOf(part: unknown): string | undefined {
  if (!isRecord(part) || typeof part.type !== 'string') return undefined
  if (part.type === 'dynamic-tool') return typeof part.toolName === 'string' ? part.toolName : undefined
  return part.type.startsWith('tool-') ? part.type.slice('tool-'.length) : undefined
}

export function isChatMediaToolPart(part: unknown): boolean {
  return isZmbxChatToolPart(part, MEDIA_TOOLS)
}

export function isChatWebBrowseToolPart(part: unknown): boolean {
  return isZmbxChatToolPart(part, WEB_BROWSE_TOOLS)
}

export function isChatMcpToolPart(part: unknown): boolean {
  return toolPartNameOf(part)?.startsWith(MCP_TOOL_PREFIX) === true
}

export function isZmbxChatToolPart(part: unknown, toolNames: ReadonlySet<string>): boolean {
  const name = toolPartNameOf(part)
  return name !== undefined && toolNames.has(name)
}
