/**
 * The connections to MCP servers, one for each server, whoever uses it. Here they begin and end, whether somebody wants it or a
 * server ends by itself, and here stands what is known of each.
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

interface Server {
  status: McpStatus
  open?: OpenServer
  starting?: { settled: Promise<McpStatus>; cancel: AbortController }
  moving?: Promise<void>
}

interface OpenServer {
  connection: McpConnection
  /** The folder in which the server runs. */
  folder: string
  openCalls: number
  /** As last heard. */
  tools?: McpToolInfo[]
  listing?: Promise<McpToolInfo[]>
}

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

  async function stop(id: string): Promise<McpStatus> {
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

  /** A server writes where its user looks for files: it starts anew in another folder once nobody is calling it. */
  function standIn(id: string, folder: string): Promise<void> {
    const server = serverOf(id)
    const open = usable(id)
    if (server.moving || !open || open.folder === folder || open.openCalls > 0 || !mayMove(id)) return comesBack(id)
    const moving = stop(id).then(async () => {
      // Somebody else has stopped it meanwhile.
      if (server.moving !== moving) return
      await startMcpServer(id, folder)
      server.moving = undefined
    })
    server.moving = moving
    return moving
  }

  /** Whoever calls a server while it starts anew, for another call of the same model or in another folder, waits for it. */
  async function comesBack(id: string): Promise<void> {
    const { moving, starting } = serverOf(id)
    await (moving ?? starting?.settled)
  }

  function mayMove(id: string): boolean {
    const all = config.loadMcpServers()
    return hasServer(all, id) && mayStandAnywhere(all[id])
  }

  function stopMcpServer(id: string): Promise<McpStatus> {
    serverOf(id).moving = undefined
    return stop(id)
  }

  return {
    serverOf,
    usable,
    fail,
    lose,
    refreshTools,
    standIn,
    comesBack,
    folderFor: (id: string, folder?: string) => (folder !== undefined && mayMove(id) ? folder : documentsFolder()),
    startMcpServer,
    stopMcpServer,
    async stopAllMcpServers() {
      const active = [...servers].filter(([, { open, starting, moving }]) => open ?? starting ?? moving)
      await Promise.all(active.map(([id]) => stopMcpServer(id)))
    },
  }
}
