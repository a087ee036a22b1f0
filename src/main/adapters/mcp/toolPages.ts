/** Reads a server's list of tools page by page, within bounds that no server can stretch. */
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { McpToolInfo } from '../../../common/types/mcp.ts'
import type { Log } from '../../observability/log.ts'
import type { McpConnection, McpToolPage } from './connection.ts'

const MAX_MCP_TOOL_LIST_PAGES = 50
const MAX_MCP_TOOL_LIST_TOOLS = 500
/**
 * Holds for one page, not the whole list: 50 pages that each take just under 15 seconds may need
 * about twelve and a half minutes.
 */
const MCP_TOOL_LIST_PAGE_TIMEOUT_MS = 15_000

export type ReadToolPage = (cursor: string | undefined, signal: AbortSignal) => Promise<McpToolPage>

export function listClientTools(id: string, connection: Pick<McpConnection, 'listTools'>, log: Pick<Log, 'warn'>) {
  const read: ReadToolPage = (cursor, signal) =>
    connection.listTools(cursor, { signal, timeoutMs: MCP_TOOL_LIST_PAGE_TIMEOUT_MS })
  return collectMcpToolPages(id, read, log)
}

/**
 * Pages are read one after another, as each cursor comes from the page before. A page that fails,
 * is late or is malformed rejects the whole list, while reaching a bound only cuts it short with a
 * warning.
 */
export async function collectMcpToolPages(
  id: string,
  readPage: ReadToolPage,
  log: Pick<Log, 'warn'>,
): Promise<McpToolInfo[]> {
  const kept: unknown[] = []
  let cursor: string | undefined
  for (let page = 1; ; page += 1) {
    // Reached only when page 50 still named a next one, so a server that keeps sending empty pages
    // with cursors ends here too.
    if (page > MAX_MCP_TOOL_LIST_PAGES) {
      log.warn(`Tool list for ${id} truncated after ${MAX_MCP_TOOL_LIST_PAGES} pages`, 'mcp')
      break
    }
    const { tools, nextCursor } = await inTime(id, (signal) => readPage(cursor, signal))
    if (!Array.isArray(tools)) throw new Error(`Tool list for ${id} returned a malformed page`)
    // With 480 kept and a page of 30, there is room for 20 and the last 10 are dropped.
    const room = MAX_MCP_TOOL_LIST_TOOLS - kept.length
    kept.push(...tools.slice(0, room))
    cursor = typeof nextCursor === 'string' && nextCursor !== '' ? nextCursor : undefined
    if (kept.length === MAX_MCP_TOOL_LIST_TOOLS) {
      // Exactly 500 tools with no further cursor are a complete list and need no warning.
      if (tools.length > room || cursor !== undefined) {
        log.warn(`Tool list for ${id} truncated at ${MAX_MCP_TOOL_LIST_TOOLS} tools`, 'mcp')
      }
      break
    }
    if (cursor === undefined) break
  }
  // Unusable entries are dropped only now, so they have counted towards the 500.
  return kept.flatMap(readTool)
}

/** The request is told to end, and what it still answers is nobody's business. */
async function inTime(id: string, read: (signal: AbortSignal) => Promise<McpToolPage>): Promise<McpToolPage> {
  const ending = new AbortController()
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => {
    const failure = new Error(`Tool list for ${id} timed out after ${MCP_TOOL_LIST_PAGE_TIMEOUT_MS}ms`)
    // Rejecting before the abort lets the timeout's error win the race, and it ends the wait even
    // if the read ignores its signal.
    late.reject(failure)
    ending.abort(failure)
  }, MCP_TOOL_LIST_PAGE_TIMEOUT_MS)
  const page = read(ending.signal)
  page.catch(() => {})
  try {
    return await Promise.race([page, late.promise])
  } finally {
    clearTimeout(timer)
  }
}

/** One without a name can't be called, nor one that only runs as a task of its own. */
function readTool(tool: unknown): McpToolInfo[] {
  if (!isRecord(tool) || typeof tool.name !== 'string' || tool.name === '') return []
  const { name, description, inputSchema, execution } = tool
  if (isRecord(execution) && execution.taskSupport === 'required') return []
  return [
    {
      name,
      ...(typeof description === 'string' && { description }),
      inputSchema: isRecord(inputSchema) ? inputSchema : { type: 'object' },
    },
  ]
}
