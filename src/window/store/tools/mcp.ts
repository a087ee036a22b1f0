/**
 * The MCP servers as the window last heard of them. The main process owns their connections and their file; nothing is kept
 * here beyond the window's life.
 */
import { defineStore } from 'pinia'
import { readonly, ref, shallowRef } from 'vue'
import type { McpServerInfo, McpStatus, McpToolInfo } from '../../../common/types/mcp.ts'
import { explain, say } from '../../lib/codedTexts.ts'
import { t } from '../../lib/texts.ts'
import { toast } from '../toast.ts'

interface ServerState {
  status: McpStatus
  tools: McpToolInfo[]
}

/**
 * Shared by the ids of which nothing has been heard, so whoever gets it mustn't change it.
 */
const UNKNOWN: ServerState = { status: { state: 'stopped' }, tools: [] }

export const useMcp = defineStore('mcp', () => {
  const servers = ref<Record<string, ServerState>>({})
  const availableServers = shallowRef<McpServerInfo[]>([])
  const serversLoaded = ref(false)
  /** Why the list couldn't be read last time. */
  const configError = ref<string>()

  const getServerState = (id: string): ServerState => servers.value[id] ?? UNKNOWN
  const getServerStatus = (id: string) => getServerState(id).status
  const getServerTools = (id: string) => getServerState(id).tools
  const reasonOf = ({ coded, lastError }: McpStatus) => lastError && say(coded, lastError)
  // The id serves as the name for a server that isn't in the list, for instance before the list
  // has been read.
  const nameOf = (id: string) => availableServers.value.find((server) => server.id === id)?.name ?? id

  // Replaces the whole entry: a caller that leaves out `tools` empties them. Whoever wants to keep
  // the known ones has to pass them again.
  function keep(id: string, status: McpStatus, tools: McpToolInfo[] = []): McpStatus {
    servers.value[id] = { status, tools }
    return status
  }

  // Answers whether the reading worked. When it fails, the earlier list and `serversLoaded` stay
  // as they were, and only `configError` changes; the next success clears that.
  async function list(read: () => Promise<McpServerInfo[]>): Promise<boolean> {
    try {
      availableServers.value = await read()
      serversLoaded.value = true
      configError.value = undefined
      return true
    } catch (error) {
      configError.value = explain(error) || t('MCP_LIST_FAILED')
      return false
    }
  }

  async function refreshAvailableServers(): Promise<void> {
    await list(() => hostApi.mcp.listServers())
  }

  // Keeps the status as soon as it is there, and the tools in a second step, since naming them can
  // take longer. A failure in either step ends as the state 'error' without tools and isn't
  // thrown, so callers needn't catch it.
  async function refreshServerStatus(id: string): Promise<void> {
    try {
      const status = await hostApi.mcp.getServerStatus(id)
      // The tools known so far stay until the new ones have come.
      keep(id, status, getServerState(id).tools)
      if (status.state !== 'running') return
      const tools = await hostApi.mcp.listServerTools(id)
      // It may have been stopped, or have failed, while it named them.
      keep(id, getServerStatus(id), tools)
    } catch (error) {
      console.error(`Failed to refresh MCP status for ${id}:`, error)
      keep(id, { state: 'error', lastError: explain(error) })
    }
  }

  // Success is told only when the server still runs after naming its tools. If the start answers
  // 'running' and the second question 'error', the error is kept and no toast appears.
  async function startServer(id: string): Promise<McpStatus> {
    keep(id, { state: 'starting' })
    let status = await hostApi.mcp.startServer(id)
    let tools: McpToolInfo[] = []
    if (status.state === 'running') {
      tools = await hostApi.mcp.listServerTools(id)
      // A server that can't say what it offers has failed by now.
      status = await hostApi.mcp.getServerStatus(id)
    }
    if (status.state === 'running') toast.success(t('MCP_CONNECTED', { name: nameOf(id) }))
    return keep(id, status, tools)
  }

  async function stopServer(id: string): Promise<McpStatus> {
    const status = keep(id, await hostApi.mcp.stopServer(id))
    toast.success(t('MCP_DISCONNECTED', { name: nameOf(id) }))
    return status
  }

  // The new state shows at once, with the tools known so far. The event carries no tools, so a
  // server that now runs is asked for them.
  hostApi.mcp.onStatusChanged(({ serverId, status }) => {
    keep(serverId, status, getServerTools(serverId))
    if (status.state === 'running') void refreshServerStatus(serverId)
  })

  return {
    servers,
    availableServers,
    allServers: readonly(availableServers),
    serversLoaded,
    configError,
    getServerState,
    getServerStatus,
    getServerTools,
    isServerConnected: (id: string) => getServerStatus(id).state === 'running',
    isServerBusy: (id: string) => getServerStatus(id).state === 'starting',
    /** Why it doesn't run. One that was stopped hasn't failed. */
    failureOf(id: string): string | undefined {
      // A reason that was given comes first. An 'error' without one gets the general text, and
      // other states without one give undefined.
      const status = getServerStatus(id)
      return reasonOf(status) || (status.state === 'error' ? t('MCP_START_FAILED', { id: nameOf(id) }) : undefined)
    },
    refreshAvailableServers,
    refreshServerStatus,
    // The list comes first because the ids are taken from it; if it can't be read, the servers
    // listed before are asked. One server's failure doesn't stop the others, as each refresh
    // catches its own.
    async refreshAllServerStatuses(): Promise<void> {
      await refreshAvailableServers()
      await Promise.all(availableServers.value.map(({ id }) => refreshServerStatus(id)))
    },
    startServer,
    stopServer,
    toggleServer: (id: string) => (getServerStatus(id).state === 'running' ? stopServer(id) : startServer(id)),
    /** Ends all connections. */
    async reloadConfig(): Promise<void> {
      // The states are dropped only when the new list was read. From then on a server counts as
      // stopped until something is heard of it.
      if (await list(() => hostApi.mcp.reloadConfig())) servers.value = {}
    },
  }
})
