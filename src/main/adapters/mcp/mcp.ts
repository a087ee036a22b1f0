/**
 * The tools of MCP servers, for the settings, chats and agents. No server can hold any of them up: a start can be stopped,
 * lists have bounds, and a list that is known is answered at once while the server is asked for a newer one.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { CodedError, codedTextOf, failure } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { McpServerInfo, McpToolCallResult, McpToolInfo } from '../../../common/types/mcp.ts'
import type { McpCallOptions } from './connection.ts'
import { createMcpServers, type McpDeps, type Server } from './servers.ts'

/** A tool of a server, for an agent's session: it runs on whatever connection the server has by then. */
interface McpServerTool extends McpToolInfo {
  /** Gives the protocol's result, also one that tells of an error. Rejects when the call itself fails. */
  execute(args: Record<string, unknown>, options?: McpCallOptions): Promise<unknown>
}

export type Mcp = ReturnType<typeof createMcp>

interface ToolCallOptions extends McpCallOptions {
  folder?: string
}

/** An agent's session is built without a server that takes longer. Its start may go on. */
const LONGEST_WAIT_OF_A_SESSION_MS = 60_000

/** Letters of what a server says about itself, which every question carries. */
const LONGEST_INSTRUCTIONS = 6000

export function createMcp(deps: McpDeps) {
  const { config, log } = deps
  const servers = createMcpServers(deps)
  const { serverOf, usable, refreshTools, startMcpServer } = servers

  /** Never rejects: a failure becomes the server's state. */
  async function listMcpServerTools(id: string): Promise<McpToolInfo[]> {
    const server = servers.anyUsable(id)
    const open = server && usable(server)
    if (!open) return []
    const refreshed = refreshTools(id, open).catch((error) => {
      if (usable(server) !== open) return []
      servers.fail(server, error)
      log.error(`Failed to list MCP tools for ${id}: ${extractMessage(error)}`, 'mcp')
      return []
    })
    return open.tools ?? refreshed
  }

  /** A server that was started anew in the meantime has done nothing with the call, so it can be made again. */
  async function callTool(
    id: string,
    tool: string,
    args: Record<string, unknown>,
    { folder, ...options }: ToolCallOptions,
    isAgain = false,
  ): Promise<unknown> {
    await abortable(servers.comesBack(id, folder), options.signal)
    const server = serverOf(id, folder)
    const open = usable(server)
    if (!open) throw new Error(whyNotRunning(server))
    open.openCalls += 1
    try {
      const schema = open.tools?.find(({ name }) => name === tool)?.inputSchema
      return await open.connection.callTool(tool, withNumbers(args, schema), options)
    } catch (error) {
      if (isAgain || codedTextOf(error)?.code !== 'mcp/forgotten') throw error
      servers.lose(server, open, error as Error)
    } finally {
      open.openCalls -= 1
      open.usedAt = performance.now()
    }
    await abortable(startMcpServer(id, folder), options.signal)
    return callTool(id, tool, args, { folder, ...options }, true)
  }

  /** Never rejects: the model reads what went wrong. */
  async function invokeMcpServerTool(
    id: string,
    tool: string,
    args: Record<string, unknown>,
    options: McpCallOptions = {},
  ): Promise<McpToolCallResult> {
    try {
      await abortable(servers.comesBack(id), options.signal)
      const server = serverOf(id)
      const open = usable(server)
      if (!open) return refusal(whyNotRunning(server))
      const isOffered = (tools: McpToolInfo[] = []) => tools.some(({ name }) => name === tool)
      if (!isOffered(open.tools) && !isOffered(await refreshTools(id, open))) {
        return refusal(`MCP tool not found: ${tool}`)
      }
      return { isError: false, structuredContent: await callTool(id, tool, args, options) }
    } catch (error) {
      log.error(`Failed to call MCP tool ${tool} on ${id}: ${extractMessage(error)}`, 'mcp')
      return refusal(`Failed to call MCP tool ${tool}: ${extractMessage(error)}`)
    }
  }

  /** Starts the server when needed. `folder`: where the tools' user looks for files. */
  async function getMcpServerTools(id: string, options: ToolCallOptions = {}): Promise<McpServerTool[]> {
    const folder = servers.folderFor(id, options.folder)
    const limit = AbortSignal.timeout(LONGEST_WAIT_OF_A_SESSION_MS)
    const signal = options.signal ? AbortSignal.any([limit, options.signal]) : limit
    const { state, lastError, coded } = await inTime(startMcpServer(id, folder), signal)
    if (state !== 'running') {
      throw coded ? new CodedError(coded) : new Error(lastError ?? `MCP server ${id} failed to start`)
    }
    const { open } = serverOf(id, folder)
    if (!open) throw new Error(`MCP server ${id} has no active client`)
    const tools = await inTime(refreshTools(id, open), signal)
    return tools.map((tool) => ({
      ...tool,
      execute: (args, call = {}) => callTool(id, tool.name, args, { ...call, folder }),
    }))
  }

  return {
    listMcpServers(): McpServerInfo[] {
      return Object.entries(config.loadMcpServers())
        .filter(([, entry]) => entry !== null)
        .map(([id, { displayName, instructions, description }]) => ({
          id,
          name: displayName ?? id,
          ...(instructions !== undefined && { instructions }),
          ...(description !== undefined && { description }),
        }))
    },
    getMcpServerStatus: servers.statusOf,
    startMcpServer: (id: string) => startMcpServer(id),
    stopMcpServer: servers.stopMcpServer,
    stopAllMcpServers: servers.stopAllMcpServers,
    /** How a running server is to be used, in the user's words and in its own. */
    instructionsOf(id: string): string | undefined {
      const open = servers.anyUsable(id)?.open
      if (!open) return undefined
      const texts = [
        config.loadMcpServers()[id]?.instructions,
        open.connection.instructions?.slice(0, LONGEST_INSTRUCTIONS),
      ]
      return (
        texts
          .map((text) => text?.trim())
          .filter(Boolean)
          .join('\n\n') || undefined
      )
    },
    listMcpServerTools,
    invokeMcpServerTool,
    getMcpServerTools,
  }
}

/** The signal of a limit says only that the time is over. */
function inTime<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return abortable(work, signal).catch((error) => {
    throw error instanceof DOMException && error.name === 'TimeoutError' ? failure('mcp/late') : error
  })
}

/** Models also write a number as text, and servers refuse that without saying what would fit. */
function withNumbers(args: Record<string, unknown>, schema: Record<string, unknown> = {}): Record<string, unknown> {
  const { properties } = schema
  const isNumber = (name: string) => {
    const property = isRecord(properties) ? properties[name] : undefined
    return isRecord(property) && (property.type === 'number' || property.type === 'integer')
  }
  // A long one, such as an id, would become another.
  const isWritten = (value: unknown) =>
    typeof value === 'string' && /^-?\d+(?:\.\d+)?$/.test(value) && Math.abs(Number(value)) <= Number.MAX_SAFE_INTEGER
  return Object.fromEntries(
    Object.entries(args).map(([name, value]) => [name, isNumber(name) && isWritten(value) ? Number(value) : value]),
  )
}

function whyNotRunning({ id, status: { lastError } }: Server): string {
  return `MCP server ${id} is not running${lastError ? `: ${lastError}` : ''}`
}

function refusal(text: string): McpToolCallResult {
  return { isError: true, content: [{ type: 'text', text }] }
}
