/**
 * `mcp.json`, the list of MCP servers that the application can reach. People edit it by hand, so nothing of it is kept in
 * memory: every operation reads the file anew, and a change rewrites all of it with everything that it doesn't touch.
 */
import { existsSync } from 'node:fs'
import { withoutByteOrderMark } from '../../../common/lib/byteOrderMark.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { McpServerConfig } from '../../../common/types/mcp.ts'
import { readTextSync, replaceFileSync } from '../../kernel/files/atomicFile.ts'
import type { Log } from '../../observability/log.ts'

/** By the servers' ids. What people write by hand may lack anything: a server's start says what is missing. */
export type McpServers = Record<string, McpServerConfig>

export type McpConfigFile = ReturnType<typeof createMcpConfigFile>

interface Document {
  mcpServers: McpServers
  [other: string]: unknown
}

/** People write the keys of their servers into it. */
const KEYS_MODE = 0o600

export function createMcpConfigFile({ getMcpConfigPath, log }: { getMcpConfigPath(): string; log: Log }) {
  const info = (message: string) => log.info(message, 'mcp')

  function read(): Document {
    const path = getMcpConfigPath()
    if (!existsSync(path)) throw new Error(`MCP config file not found: ${path}`)
    const document = parse(path)
    if (!isDocument(document)) {
      throw new Error(`Invalid MCP config file: ${path}. Missing or invalid 'mcpServers' field.`)
    }
    return document
  }

  function readOrBegin(): Document {
    return existsSync(getMcpConfigPath()) ? read() : { mcpServers: {} }
  }

  function write(document: Document, mcpServers: McpServers) {
    replaceFileSync(getMcpConfigPath(), JSON.stringify({ ...document, mcpServers }, null, 2), KEYS_MODE)
  }

  function readWith(id: string): Document {
    const document = read()
    if (!hasServer(document.mcpServers, id)) throw new Error(`MCP server with ID "${id}" not found`)
    return document
  }

  return {
    getMcpConfigPath,

    loadMcpServers(): McpServers {
      const { mcpServers } = read()
      info(`Loaded MCP servers from ${getMcpConfigPath()}`)
      return mcpServers
    },

    /** The first server makes the file. */
    addMcpServer(id: string, config: McpServerConfig) {
      const document = readOrBegin()
      if (hasServer(document.mcpServers, id)) throw new Error(`MCP server with ID "${id}" already exists`)
      write(document, { ...document.mcpServers, [id]: config })
      info(`Added MCP server: ${id}`)
    },

    getMcpServerConfig(id: string): McpServerConfig {
      const { mcpServers } = readWith(id)
      info(`Retrieved MCP server config: ${id}`)
      return mcpServers[id]
    },

    updateMcpServer(id: string, config: McpServerConfig) {
      const document = readWith(id)
      write(document, { ...document.mcpServers, [id]: config })
      info(`Updated MCP server: ${id}`)
    },

    removeMcpServer(id: string) {
      const document = readWith(id)
      write(document, Object.fromEntries(Object.entries(document.mcpServers).filter(([name]) => name !== id)))
      info(`Removed MCP server: ${id}`)
    },

    /** Writes what `change` answers; nothing: the file stays as it is, or isn't made. */
    changeMcpServers(change: (servers: McpServers) => McpServers | undefined) {
      const document = readOrBegin()
      const changed = change(document.mcpServers)
      if (changed) write(document, changed)
    },
  }
}

export function hasServer(servers: McpServers, id: string): boolean {
  return Object.hasOwn(servers, id) && servers[id] !== null
}

function parse(path: string): unknown {
  try {
    return JSON.parse(withoutByteOrderMark(readTextSync(path)))
  } catch (error) {
    throw new Error(`Failed to parse MCP config file: ${path}. ${(error as Error).message}`, { cause: error })
  }
}

function isDocument(value: unknown): value is Document {
  return isRecord(value) && isRecord(value.mcpServers)
}
