/**
 * One open connection to an MCP server. It comes with the protocol's library, which is large: only a start of a server
 * loads it. Answers are checked here and no further than needed, since a server with one odd tool is still of use.
 */
import {
  Client,
  SdkHttpError,
  StreamableHTTPClientTransport,
  type Progress,
  type RequestOptions,
  type Transport,
} from '@modelcontextprotocol/client'
import { z } from 'zod'
import { failure } from '../../../common/lib/codedTexts.ts'
import { isTooDeep } from '../../../common/lib/nesting.ts'
import type { McpServerConfig } from '../../../common/types/mcp.ts'
import { startProgram, type McpProgram, type ProgramOptions } from './programStart.ts'
import type { ServerProcess } from './serverProcess.ts'

export interface McpConnection {
  /** One page of the tools, as the server gave it. */
  listTools(cursor: string | undefined, options: { signal: AbortSignal; timeoutMs: number }): Promise<McpToolPage>
  /** The protocol's result, as the server gave it. Fails for one that nobody could read. */
  callTool(name: string, args: Record<string, unknown>, options: McpCallOptions): Promise<unknown>
  /** Tells why the server has ended or can't be reached any more. It never settles for one that was closed. */
  lost: Promise<Error>
  /** What it says about its own use. */
  instructions?: string
  close(): Promise<void>
}

export interface McpCallOptions {
  signal?: AbortSignal
  /** How far a long call is, in the server's words or in percent. */
  onProgress?(text: string): void
}

export interface McpToolPage {
  tools?: unknown
  nextCursor?: unknown
}

export interface ConnectOptions extends ProgramOptions {
  /** The server offers other tools now. */
  onToolsChanged(): void
}

/** The longest that a call may take without any sign of progress. */
const SILENT_CALL_MS = 10 * 60_000
/** For a server over HTTP; a program has a limit of its own. */
const CONNECT_MS = 5 * 60_000
const NO_TIMEOUT = 2 ** 31 - 1

/** Letters of a result, without its pictures and recordings: every chat and session that has it keeps it whole. */
const LONGEST_RESULT = 1_000_000

const anything = z.looseObject({})

export function connectMcpServer(id: string, config: McpServerConfig, options: ConnectOptions): Promise<McpConnection> {
  if (!isProgram(config)) return connectBy(createHttpTransport(config), id, config, options)
  return startProgram(id, config, options, (server, signal) => connectBy(server, id, config, { ...options, signal }))
}

async function connectBy(
  transport: Transport & Partial<ServerProcess>,
  id: string,
  config: McpServerConfig,
  { signal, onToolsChanged }: Pick<ConnectOptions, 'signal' | 'onToolsChanged'>,
): Promise<McpConnection> {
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
    await client.connect(transport, { signal, timeout: isProgram(config) ? NO_TIMEOUT : CONNECT_MS })
  } catch (error) {
    await transport.close()
    if (signal.aborted) throw signal.reason
    throw transport.ending ?? whyRefused(error) ?? whyUnreachable(error, config) ?? error
  }

  /** A server over HTTP is only known to be gone once somebody needs it. */
  async function ask(method: 'tools/list' | 'tools/call', params: Record<string, unknown>, limits: RequestOptions) {
    try {
      return await client.request({ method, params }, anything, limits)
    } catch (error) {
      const reason = hasForgotten(error) ? failure('mcp/forgotten') : whyUnreachable(error, config)
      // The program's last words, when that is why nobody answers.
      if (reason === undefined) throw transport.ending ?? error
      lose(reason)
      throw reason
    }
  }

  const instructions = client.getInstructions()?.trim()
  return {
    ...(instructions && { instructions }),
    listTools: (cursor, { signal: ended, timeoutMs }) =>
      ask('tools/list', cursor === undefined ? {} : { cursor }, { signal: ended, timeout: timeoutMs }),
    async callTool(name, args, options) {
      const result = await ask(
        'tools/call',
        { name, arguments: args },
        {
          signal: options.signal,
          timeout: SILENT_CALL_MS,
          resetTimeoutOnProgress: true,
          onprogress: (sign) => tellProgress(sign, options),
        },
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

function isProgram(config: McpServerConfig): config is McpProgram {
  return 'command' in config && Boolean(config.command)
}

function createHttpTransport(config: McpServerConfig): Transport {
  if ('url' in config && config.url) {
    return new StreamableHTTPClientTransport(new URL(config.url), { requestInit: { headers: config.headers } })
  }
  throw new Error('Invalid MCP server config: missing command (stdio) or url (http)')
}

/** Whether the server has forgotten the session, as after a new start. The protocol has 404 for it; many answer 400. */
function hasForgotten(error: unknown): boolean {
  if (!(error instanceof SdkHttpError)) return false
  return error.status === 404 || (error.status === 400 && /session/i.test(error.message))
}

function tellProgress({ progress, total, message }: Progress, { onProgress }: McpCallOptions) {
  const text = message ?? (total ? `${Math.round((progress / total) * 100)} %` : '')
  if (text) onProgress?.(text)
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
