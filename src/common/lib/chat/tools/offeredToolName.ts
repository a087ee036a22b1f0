import { textHash } from '../../textHash.ts'
import { MCP_TOOL_PREFIX } from './toolParts.ts'

const TAKEN_EVERYWHERE = /^[\w-]{1,64}$/
const KEPT = 55

/**
 * Providers refuse a whole request for one tool whose name is too long or holds other letters, and MCP servers choose theirs
 * freely. Such a name is offered in another form, which is the same every time and ends with eight letters of its own.
 */
export function offeredToolName(name: string): string {
  if (TAKEN_EVERYWHERE.test(name)) return name
  const mark = textHash(name).toString(16).padStart(8, '0')
  return `${name.replace(/[^\w-]+/g, '_').slice(0, KEPT)}_${mark}`
}

/** Several servers may have a tool of one name. */
export function offeredMcpToolName(serverId: string, toolName: string): string {
  return offeredToolName(`${MCP_TOOL_PREFIX}${serverId}__${toolName}`)
}
