/**
 * Owns every connection to an MCP server, one for each server, whoever uses it: the settings, chats and agents. No server
 * can hold any of them up: a start can be stopped, lists have bounds, and a list that is known is answered at once while
 * the server is asked for a newer one.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { CodedError, codedTextOf, failure } from '../../../common/lib/codedTexts.ts'
import type {
  McpServerConfig,
  McpServerInfo,
  McpStatus,
  McpToolCallResult,
  McpToolInfo,
} from '../../../common/types/mcp.ts'
import type { Log } from '../../observability/log.ts'
import { hasServer, type McpConfigFile } from './configFile.ts'
import type { ConnectOptions, McpCallOptions, McpConnection } from './connection.ts'
import { listClientTools } from './toolPages.ts'
import { mayStandAnywhere, type UvPlaces } from './uvStart.ts'

export interface McpDeps {
  config: Pick<McpConfigFile, 'loadMcpServers'>
  uvPlaces(): UvPlaces
  /** Where servers write files that they are given by name alone, unless an agent has a folder for them. */
  documentsFolder(): string
  log: Log
  onStatusChanged?(serverId: string, status: McpStatus): void
  connect?: ConnectMcpServer
}

export type ConnectMcpServer = (id: string, config: McpServerConfig, options: ConnectOptions) => Promise<McpConnection>

/** A tool of a server, for an agent's session: it runs on whatever connection the server has by then. */
export interface McpServerTool extends McpToolInfo {
  /** Gives the protocol's result, also one that tells of an error. Rejects when the call itself fails. */
  execute(args: Record<string, unknown>, options?: McpCallOptions): Promise<unknown>
}

export type Mcp = ReturnType<typeof createMcp>

interface ToolCallOptions extends McpCallOptions {
  folder?: string
}

interface Server {
  status: McpStatus
  open?: OpenServer
  starting?: { settled: Promise<McpStatus>; cancel: AbortController }
  moving?: Promise<void>
}

interface OpenServer {
  connection: McpConnection
  /** In which it runs. */
  folder: string
  openCalls: number
  /** As last heard. */
  tools?: McpToolInfo[]
  listing?: Promise<McpToolInfo[]>
}

/** An agent's session is built without a server that takes longer. Its start may go on. */
const LONGEST_WAIT_OF_A_SESSION_MS = 60_000

/** Letters of what a server says about itself, which every question carries. */
const LONGEST_INSTRUCTIONS = 6000

/** Its library is large, and most starts of the application need no server. */
const connectLater: ConnectMcpServer = async (...call) => (await import('./connection.ts')).connectMcpServer(...call)

export function createMcp({
  config,
  uvPlaces,
  documentsFolder,
  log,
  onStatusChanged,
  connect = connectLater,
}: McpDeps) {
  const servers = new Map<string, Server>()
  const secondStarts: ConnectOptions['secondStarts'] = new Map()

  function serverOf(id: string): Server {
    const known = servers.get(id) ?? { status: { state: 'stopped' } }
    servers.set(id, known)
    return known
  }

  function usable(id: string): OpenServer | undefined {
    const { status, open } = serverOf(id)
    return status.state === 'running' ? open : undefined
  }

  function setStatus(id: string, status: McpStatus) {
    serverOf(id).status = status
    onStatusChanged?.(id, status)
  }

  function fail(id: string, error: unknown) {
    const coded = codedTextOf(error)
    setStatus(id, { state: 'error', lastError: extractMessage(error), ...(coded && { coded }) })
  }

  /** Never rejects; the status tells how it went. */
  function startMcpServer(id: string, folder = documentsFolder()): Promise<McpStatus> {
    const server = serverOf(id)
    if (server.status.state === 'running') return Promise.resolve(server.status)
    if (server.starting) return server.starting.settled
    const cancel = new AbortController()
    const starting = { cancel, settled: begin(id, server, folder, cancel.signal) }
    server.starting = starting
    void starting.settled.then(() => {
      if (server.starting === starting) server.starting = undefined
    })
    return starting.settled
  }

  async function begin(id: string, server: Server, folder: string, signal: AbortSignal): Promise<McpStatus> {
    const stale = server.open
    server.open = undefined
    try {
      const all = config.loadMcpServers()
      if (!hasServer(all, id)) throw new Error(`Unknown MCP server id: ${id}`)
      setStatus(id, { state: 'starting' })
      // One whose list couldn't be read still has its connection.
      if (stale) await close(id, stale)
      const onToolsChanged = () => {
        if (!server.open) return
        // Whoever shows the server counts its tools anew.
        refreshTools(id, server.open).then(
          () => onStatusChanged?.(id, server.status),
          () => {},
        )
      }
      const onFetching = (fetching: string | undefined) => {
        if (!signal.aborted) setStatus(id, { state: 'starting', ...(fetching && { fetching }) })
      }
      const connection = await connect(id, all[id], {
        ...uvPlaces(),
        secondStarts,
        signal,
        folder,
        log,
        onToolsChanged,
        onFetching,
      })
      const open: OpenServer = { connection, folder, openCalls: 0 }
      if (signal.aborted) {
        await close(id, open)
        return { state: 'stopped' }
      }
      void connection.lost.then((reason) => lose(id, open, reason))
      server.open = open
      setStatus(id, { state: 'running' })
      log.info(`MCP server started: ${id}`, 'mcp')
      // Whoever asks for the tools next needn't wait for them.
      refreshTools(id, open).catch(() => {})
    } catch (error) {
      if (signal.aborted) return { state: 'stopped' }
      fail(id, error)
      log.error(`Failed to start MCP server ${id}: ${extractMessage(error)}`, 'mcp')
    }
    return server.status
  }

  function lose(id: string, open: OpenServer, reason: Error) {
    const server = serverOf(id)
    if (server.open !== open) return
    server.open = undefined
    fail(id, reason)
    log.warn(`Lost MCP server ${id}: ${reason.message}`, 'mcp')
    // What is left of it would go on trying to reach the server.
    void close(id, open)
  }

  async function stopMcpServer(id: string): Promise<McpStatus> {
    const server = serverOf(id)
    const { open, starting } = server
    server.open = undefined
    server.starting = undefined
    setStatus(id, { state: 'stopped' })
    starting?.cancel.abort(new Error('The server was stopped'))
    if (open) {
      await close(id, open)
      log.info(`MCP server stopped: ${id}`, 'mcp')
    }
    await starting?.settled
    return server.status
  }

  async function close(id: string, { connection }: OpenServer) {
    try {
      await connection.close()
    } catch (error) {
      log.warn(`Error while stopping MCP server ${id}: ${extractMessage(error)}`, 'mcp')
    }
  }

  /** Asks the server, or joins who is asking it. */
  function refreshTools(id: string, open: OpenServer): Promise<McpToolInfo[]> {
    open.listing ??= listClientTools(id, open.connection, log)
      .then((tools) => (open.tools = tools))
      .finally(() => (open.listing = undefined))
    return open.listing
  }

  /** Never rejects: a failure becomes the server's state. */
  async function listMcpServerTools(id: string): Promise<McpToolInfo[]> {
    const open = usable(id)
    if (!open) return []
    const refreshed = refreshTools(id, open).catch((error) => {
      if (usable(id) !== open) return []
      fail(id, error)
      log.error(`Failed to list MCP tools for ${id}: ${extractMessage(error)}`, 'mcp')
      return []
    })
    return open.tools ?? refreshed
  }

  /** A server writes where its user looks for files: it starts anew in another folder once nobody is calling it. */
  function standIn(id: string, folder: string): Promise<void> {
    const server = serverOf(id)
    const open = usable(id)
    if (server.moving || !open || open.folder === folder || open.openCalls > 0 || !mayMove(id)) {
      return server.moving ?? Promise.resolve()
    }
    server.moving = stopMcpServer(id)
      .then(() => startMcpServer(id, folder))
      .then(() => (server.moving = undefined))
    return server.moving
  }

  function mayMove(id: string): boolean {
    const all = config.loadMcpServers()
    return hasServer(all, id) && mayStandAnywhere(all[id])
  }

  /** A server that was started anew in the meantime has done nothing with the call, so it can be made again. */
  async function callTool(
    id: string,
    tool: string,
    args: Record<string, unknown>,
    { folder = documentsFolder(), ...options }: ToolCallOptions,
    isAgain = false,
  ): Promise<unknown> {
    await abortable(standIn(id, folder), options.signal)
    const open = usable(id)
    if (!open) throw new Error(`MCP server ${id} is not running`)
    open.openCalls += 1
    try {
      return await open.connection.callTool(tool, args, options)
    } catch (error) {
      if (isAgain || codedTextOf(error)?.code !== 'mcp/forgotten') throw error
      lose(id, open, error as Error)
    } finally {
      open.openCalls -= 1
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
    const open = usable(id)
    if (!open) return refusal(`MCP server ${id} is not running`)
    try {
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
    const folder = options.folder !== undefined && mayMove(id) ? options.folder : documentsFolder()
    const limit = AbortSignal.timeout(LONGEST_WAIT_OF_A_SESSION_MS)
    const signal = options.signal ? AbortSignal.any([limit, options.signal]) : limit
    const { state, lastError, coded } = await inTime(
      standIn(id, folder).then(() => startMcpServer(id, folder)),
      signal,
    )
    if (state !== 'running') {
      throw coded ? new CodedError(coded) : new Error(lastError ?? `MCP server ${id} failed to start`)
    }
    const { open } = serverOf(id)
    if (!open) throw new Error(`MCP server ${id} has no active client`)
    const tools = await inTime(refreshTools(id, open), signal)
    return tools.map((tool) => ({
      ...tool,
      async execute(args, call = {}) {
        // One that has ended by itself is needed again; one that the user has stopped stays as it is.
        if (serverOf(id).status.state === 'error') await abortable(startMcpServer(id, folder), call.signal)
        return callTool(id, tool.name, args, { ...call, folder })
      },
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
    getMcpServerStatus: (id: string): McpStatus => serverOf(id).status,
    startMcpServer,
    stopMcpServer,
    async stopAllMcpServers() {
      const active = [...servers].filter(([, { open, starting }]) => open ?? starting)
      await Promise.all(active.map(([id]) => stopMcpServer(id)))
    },
    /** How a running server is to be used, in the user's words and in its own. */
    instructionsOf(id: string): string | undefined {
      const open = usable(id)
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

function refusal(text: string): McpToolCallResult {
  return { isError: true, content: [{ type: 'text', text }] }
}
