/** The MCP servers that agents can be given, as far as sessions ask for them. */
import { shallowReactive } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { McpServerInfo } from '../../../common/types/mcp.ts'

export const mcpServers = shallowReactive({
  all: [] as readonly McpServerInfo[],
  /** Absent until they are listed. */
  ids: undefined as readonly string[] | undefined,
  error: '',
  async refresh(): Promise<void> {
    try {
      mcpServers.all = await hostApi.mcp.listServers()
      mcpServers.ids = mcpServers.all.map(({ id }) => id)
      mcpServers.error = ''
    } catch (error) {
      mcpServers.error = extractMessage(error)
    }
  },
})
