/**
 * The connections to MCP servers: one for each server, whoever uses it, and one more for each folder of an agent in which it may
 * stand. Here they begin and end, whether somebody wants it or a server ends by itself, and here stands what is known of each.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { codedTextOf } from '../../../common/lib/codedTexts.ts'
import type { McpServerConfig, McpStatus, McpToolInfo } from '../../../common/types/mcp.ts'
import type { Log } from '../../observability/log.ts'
import { hasServer, type McpConfigFile } from './configFile.ts'
import type { ConnectOptions, McpConnection } from './connection.ts'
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

type ConnectMcpServer = (id: string, config: McpServerConfig, options: ConnectOptions) => Promise<McpConnection>

export interface Server {
  id: string
  /** Of an agent; nothing for the connection that all others share. */
  folder: string | undefined
  status: McpStatus
  open?: OpenServer
  starting?: { settled: Promise<McpStatus>; cancel: AbortController }
}

interface OpenServer {
  connection: McpConnection
  openCalls: number
  /** When the latest call ended. */
  usedAt: number
  /** As last heard. */
  tools?: McpToolInfo[]
  listing?: Promise<McpToolInfo[]>
}

/** An agent's own connection ends when nobody has used it for so long and another agent wants one. */
const UNUSED_MS = 60 * 60_000

/** Its library is large, and most starts of the application need no server. */
const connectLater: ConnectMcpServer = async (...call) => (await import('./connection.ts')).connectMcpServer(...call)

export function createMcpServers({
  config,
  uvPlaces,
  documentsFolder,
  log,
  onStatusChanged,
  connect = connectLater,
}: McpDeps) {
  const servers = new Map<string, Server>()
  const secondStarts: ConnectOptions['secondStarts'] = new Map()
  const keyOf = (id: string, folder = '') => JSON.stringify([id, folder])
  const allOf = (id: string) => [...servers.values()].filter((server) => server.id === id)

  function serverOf(id: string, folder?: string): Server {
    const key = keyOf(id, folder)
    const known = servers.get(key) ?? { id, folder, status: { state: 'stopped' } }
    servers.set(key, known)
    return known
  }

  /** As its users see it, who know of one server only: while any of its connections works, it does. */
  function statusOf(id: string): McpStatus {
    const { status } = serverOf(id)
    if (status.state !== 'stopped') return status
    const all = allOf(id).map((server) => server.status)
    return all.find(({ state }) => state === 'running') ?? all.find(({ state }) => state !== 'stopped') ?? status
  }

  function usable({ status, open }: Server): OpenServer | undefined {
    return status.state === 'running' ? open : undefined
  }

  function setStatus(server: Server, status: McpStatus) {
    server.status = status
    onStatusChanged?.(server.id, statusOf(server.id))
  }

  function fail(server: Server, error: unknown) {
    const coded = codedTextOf(error)
    setStatus(server, { state: 'error', lastError: extractMessage(error), ...(coded && { coded }) })
  }

  /** Never rejects; the status tells how it went. */
  function startMcpServer(id: string, folder?: string): Promise<McpStatus> {
    const server = serverOf(id, folder)
    if (server.status.state === 'running') return Promise.resolve(server.status)
    if (server.starting) return server.starting.settled
    if (folder !== undefined) endUnused(id)
    const cancel = new AbortController()
    const starting = { cancel, settled: begin(server, cancel.signal) }
    server.starting = starting
    void starting.settled.then(() => {
      if (server.starting === starting) server.starting = undefined
    })
    return starting.settled
  }

  function endUnused(id: string) {
    for (const { folder, open } of allOf(id)) {
      if (!folder || !open || open.openCalls > 0 || performance.now() - open.usedAt < UNUSED_MS) continue
      servers.delete(keyOf(id, folder))
      void close(id, open)
    }
  }

  async function begin(server: Server, signal: AbortSignal): Promise<McpStatus> {
    const { id, folder = documentsFolder() } = server
    const stale = server.open
    server.open = undefined
    try {
      const all = config.loadMcpServers()
      if (!hasServer(all, id)) throw new Error(`Unknown MCP server id: ${id}`)
      setStatus(server, { state: 'starting' })
      // One whose list couldn't be read still has its connection.
      if (stale) await close(id, stale)
      const onToolsChanged = () => {
        if (!server.open) return
        // Whoever shows the server counts its tools anew.
        refreshTools(id, server.open).then(
          () => onStatusChanged?.(id, statusOf(id)),
          () => {},
        )
      }
      const onFetching = (fetching: string | undefined) => {
        if (!signal.aborted) setStatus(server, { state: 'starting', ...(fetching && { fetching }) })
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
      const open: OpenServer = { connection, openCalls: 0, usedAt: performance.now() }
      if (signal.aborted) {
        await close(id, open)
        return { state: 'stopped' }
      }
      void connection.lost.then((reason) => lose(server, open, reason))
      server.open = open
      setStatus(server, { state: 'running' })
      log.info(`MCP server started: ${id}`, 'mcp')
      // Whoever asks for the tools next needn't wait for them.
      refreshTools(id, open).catch(() => {})
    } catch (error) {
      if (signal.aborted) return { state: 'stopped' }
      fail(server, error)
      log.error(`Failed to start MCP server ${id}: ${extractMessage(error)}`, 'mcp')
    }
    return server.status
  }

  function lose(server: Server, open: OpenServer, reason: Error) {
    if (server.open !== open) return
    server.open = undefined
    fail(server, reason)
    log.warn(`Lost MCP server ${server.id}: ${reason.message}`, 'mcp')
    // What is left of it would go on trying to reach the server.
    void close(server.id, open)
  }

  async function stop(server: Server): Promise<void> {
    const { id, open, starting } = server
    server.open = undefined
    server.starting = undefined
    setStatus(server, { state: 'stopped' })
    starting?.cancel.abort(new Error('The server was stopped'))
    if (open) {
      await close(id, open)
      log.info(`MCP server stopped: ${id}`, 'mcp')
    }
    await starting?.settled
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

  /**
   * For whoever calls a server. One that has ended by itself, or was long unused, starts again; one that the user has stopped
   * stays as it is. One that runs for anybody runs for all.
   */
  async function comesBack(id: string, folder?: string): Promise<void> {
    const { status, starting } = servers.get(keyOf(id, folder)) ?? {}
    const isMissing = status ? status.state === 'error' : folder !== undefined
    const runsForOthers = status?.state !== 'running' && statusOf(id).state === 'running'
    if (isMissing || runsForOthers) await startMcpServer(id, folder)
    else await starting?.settled
  }

  function mayMove(id: string): boolean {
    const all = config.loadMcpServers()
    return hasServer(all, id) && mayStandAnywhere(all[id])
  }

  async function stopMcpServer(id: string): Promise<McpStatus> {
    await Promise.all(allOf(id).map(stop))
    return statusOf(id)
  }

  return {
    serverOf,
    statusOf,
    usable,
    /** The one that all share, or else any. */
    anyUsable: (id: string) => [serverOf(id), ...allOf(id)].find(usable),
    fail,
    lose,
    refreshTools,
    comesBack,
    /** A server writes where its user looks for files; nothing for one that stands where it always does. */
    folderFor: (id: string, folder?: string) =>
      folder !== undefined && folder !== documentsFolder() && mayMove(id) ? folder : undefined,
    startMcpServer,
    stopMcpServer,
    async stopAllMcpServers() {
      const active = [...servers.values()].filter(({ open, starting }) => open ?? starting)
      await Promise.all(active.map(stop))
    },
  }
}
