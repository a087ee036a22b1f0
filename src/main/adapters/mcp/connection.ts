/**
 * One open connection to an MCP server. It comes with the protocol's library, which is large: only a start of a server
 * loads it. Answers are checked here and no further than needed, since a server with one odd tool is still of use.
 */
import {
  Client,
  SdkHttpError,
  StreamableHTTPClientTransport,
  type RequestOptions,
  type Transport,
} from '@modelcontextprotocol/client'
import { z } from 'zod'
import { failure } from '../../../common/lib/codedTexts.ts'
import { isTooDeep } from '../../../common/lib/nesting.ts'
import type { McpServerConfig } from '../../../common/types/mcp.ts'
import type { Log } from '../../observability/log.ts'
import { createServerProcess, resolveStdioCommand } from './serverProcess.ts'

export interface McpConnection {
  /** One page of the tools, as the server gave it. */
  listTools(cursor: string | undefined, options: { signal: AbortSignal; timeoutMs: number }): Promise<McpToolPage>
  /** The protocol's result, as the server gave it. Fails for one that nobody could read. */
  callTool(name: string, args: Record<string, unknown>, options: { signal?: AbortSignal }): Promise<unknown>
  /** Tells why the server has ended or can't be reached any more. It never settles for one that was closed. */
  lost: Promise<Error>
  close(): Promise<void>
}

export interface McpToolPage {
  tools?: unknown
  nextCursor?: unknown
}

export interface ConnectOptions {
  /** Ends an attempt, and the server that it has started. */
  signal: AbortSignal
  /** The application's own uv. */
  uv: string
  log: Log
  /** The server offers other tools now. */
  onToolsChanged(): void
}

/** The longest that a call may take without any sign of progress. */
const SILENT_CALL_MS = 10 * 60_000
/** A server that `uvx` fetches first takes minutes on a slow line. */
const CONNECT_MS = 5 * 60_000

/** Letters of a result, without its pictures and recordings: every chat and session that has it keeps it whole. */
const LONGEST_RESULT = 1_000_000

const anything = z.looseObject({})

export async function connectMcpServer(
  id: string,
  config: McpServerConfig,
  { signal, uv, log, onToolsChanged }: ConnectOptions,
): Promise<McpConnection> {
  const transport = createTransport(id, config, uv, log)
  const client = new Client(
    { name: `zembrix-${id}-mcp-client`, version: '1.0.0' },
    // Without one it writes to the console.
    { logger: {} },
  )
  const lost = Promise.withResolvers<Error>()
  let isClosed = false
  const lose = (reason: Error) => {
    if (!isClosed) lost.resolve(reason)
  }
  client.onclose = () => lose(transport.ending ?? new Error('The connection was closed'))
  client.setNotificationHandler('notifications/tools/list_changed', onToolsChanged)

  try {
    await client.connect(transport, { signal, timeout: CONNECT_MS })
  } catch (error) {
    await transport.close()
    throw transport.ending ?? whyRefused(error) ?? whyUnreachable(error, config) ?? error
  }

  /** A server over HTTP is only known to be gone once somebody needs it. */
  async function ask(method: 'tools/list' | 'tools/call', params: Record<string, unknown>, limits: RequestOptions) {
    try {
      return await client.request({ method, params }, anything, limits)
    } catch (error) {
      const hasForgotten = error instanceof SdkHttpError && error.status === 404
      const reason = hasForgotten ? failure('mcp/forgotten') : whyUnreachable(error, config)
      if (reason === undefined) throw error
      lose(reason)
      throw reason
    }
  }

  return {
    listTools: (cursor, { signal: ended, timeoutMs }) =>
      ask('tools/list', cursor === undefined ? {} : { cursor }, { signal: ended, timeout: timeoutMs }),
    async callTool(name, args, options) {
      const result = await ask(
        'tools/call',
        { name, arguments: args },
        { signal: options.signal, timeout: SILENT_CALL_MS, resetTimeoutOnProgress: true, onprogress() {} },
      )
      if (isTooDeep(result) || lettersIn(result) > LONGEST_RESULT)
        throw new Error('The answer is too long. Ask for less at once.')
      return result
    },
    lost: lost.promise,
    async close() {
      isClosed = true
      await client.close()
    },
  }
}

function createTransport(id: string, config: McpServerConfig, uv: string, log: Log): Transport & { ending?: Error } {
  if ('command' in config && config.command) {
    const env = Object.entries({ ...process.env, ...config.env }).filter(([, value]) => typeof value === 'string')
    // People also write one argument without a list, and numbers without quotation marks.
    const args = [config.args ?? []].flat().map(String)
    const command = resolveStdioCommand(config.command, args, uv)
    return createServerProcess(id, { ...command, env: Object.fromEntries(env) as Record<string, string> }, log)
  }
  if ('url' in config && config.url) {
    return new StreamableHTTPClientTransport(new URL(config.url), { requestInit: { headers: config.headers } })
  }
  throw new Error('Invalid MCP server config: missing command (stdio) or url (http)')
}

/** Fails for a result that is nested too deeply to be written down. */
function lettersIn(result: unknown): number {
  const isMedia = (name: string) => name === 'data' || name === 'blob'
  return JSON.stringify(result, (name, value) => (isMedia(name) && typeof value === 'string' ? '' : value)).length
}

/** Some other program answers at the address, or the server wants a key. */
function whyRefused(error: unknown): Error | undefined {
  const status = error instanceof SdkHttpError ? error.status : undefined
  return status ? failure('server/http', { status }, { cause: error }) : undefined
}

/** Nobody answers at the address. */
function whyUnreachable(error: unknown, config: McpServerConfig): Error | undefined {
  if (!(error instanceof TypeError) || !(error.cause instanceof Error) || !('url' in config)) return undefined
  const { message: reason } = error.cause
  return failure('server/unreachable', { server: new URL(config.url).host, reason }, { cause: error })
}
