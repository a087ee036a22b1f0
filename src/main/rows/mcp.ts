/** The window's way to the MCP servers and to the file that lists them. */
import type { mcpRows } from '../../common/types/rows/mcp.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { McpConfigFile } from '../adapters/mcp/configFile.ts'
import type { Mcp } from '../adapters/mcp/mcp.ts'
import type { InvokeHandlers, SendHandlers } from '../kernel/wire/ipc.ts'

/**
 * The two omitted methods are the ones that no row needs, so whoever builds the registry need not
 * supply them.
 */
export interface McpDeps extends Omit<Mcp, 'getMcpServerTools'>, Omit<McpConfigFile, 'loadMcpServers'> {
  /** The machine's settings as they are now, changed in place. */
  settings: Pick<LocalSettings, 'mcpAutoDetectionDismissed'>
  updateSettings(changes: Pick<LocalSettings, 'mcpAutoDetectionDismissed'>): unknown
  /** Whether the application adds this server by itself. */
  isAutoDetectId(id: string): boolean
}

export function buildMcpRegistry(deps: McpDeps): InvokeHandlers<typeof mcpRows> {
  return {
    'mcp:listServers': () => deps.listMcpServers(),
    'mcp:startServer': (_context, id) => deps.startMcpServer(id),
    'mcp:stopServer': (_context, id) => deps.stopMcpServer(id),
    'mcp:getServerStatus': (_context, id) => deps.getMcpServerStatus(id),
    'mcp:listServerTools': (_context, id) => deps.listMcpServerTools(id),
    'mcp:invokeServerTool': (_context, id, tool, args) => deps.invokeMcpServerTool(id, tool, args),
    async 'mcp:reloadConfig'() {
      // The list is taken only after the stops have finished. Nothing here starts a server again.
      await deps.stopAllMcpServers()
      return deps.listMcpServers()
    },
    'mcp:addServer': (_context, id, config) => deps.addMcpServer(id, config),
    'mcp:getServerConfig': (_context, id) => deps.getMcpServerConfig(id),
    async 'mcp:updateServer'(_context, id, config) {
      // Stopping comes first and is awaited: if it rejects, the stored configuration stays as it
      // was. The new one is not started here, since mcp:startServer is a row of its own.
      await deps.stopMcpServer(id)
      deps.updateMcpServer(id, config)
    },
    async 'mcp:removeServer'(_context, id) {
      // As with an update, a stop that fails keeps the entry in the file.
      await deps.stopMcpServer(id)
      deps.removeMcpServer(id)
      const { mcpAutoDetectionDismissed: dismissed } = deps.settings
      // Otherwise the next start would bring it back.
      if (!deps.isAutoDetectId(id) || dismissed.includes(id)) return
      // Builds a new list instead of pushing into the one in the settings: with ['a'] dismissed,
      // removing 'b' hands over ['a', 'b']. The check above keeps an id from being listed twice.
      await deps.updateSettings({ mcpAutoDetectionDismissed: [...dismissed, id] })
    },
  }
}

interface McpSendDeps {
  getMcpConfigPath(): string
  openFileWithSystem(path: string): void
  revealFileInFolder(path: string): unknown
}

/**
 * These rows send without waiting for an answer, so what revealFileInFolder returns is dropped.
 * The path is asked for at each call.
 */
export function buildMcpSendRegistry(deps: McpSendDeps): SendHandlers<typeof mcpRows> {
  return {
    'mcp:openConfig': () => deps.openFileWithSystem(deps.getMcpConfigPath()),
    'mcp:openConfigInFolder': () => void deps.revealFileInFolder(deps.getMcpConfigPath()),
  }
}
