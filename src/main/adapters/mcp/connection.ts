/**
 * One open connection to an MCP server. It comes with the protocol's library, which is large: only a start of a server
 * loads it. Answers are checked here and no further than needed, since a server with one odd tool is still of use.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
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
import type { Log } from '../../observability/log.ts'
import { createServerProcess, type ServerProcess } from './serverProcess.ts'
import {
  resolveStdioCommand,
  secondStartAfter,
  wasInVain,
  withOwnPython,
  type SecondStart,
  type UvPlaces,
} from './uvStart.ts'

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

export interface ConnectOptions extends UvPlaces {
  /** Ends an attempt, and the server that it has started. */
  signal: AbortSignal
  /** Where a program writes files that it is given by name alone. */
  folder: string
  log: Log
  /** What is being fetched for a server; nothing once all is there. */
  onFetching(fetching: string | undefined): void
  /** The server offers other tools now. */
  onToolsChanged(): void
}

/** The longest that a call may take without any sign of progress. */
const SILENT_CALL_MS = 10 * 60_000
/** Packages may take hours on a slow line, and a fetch that is ended begins anew: this counts only while none is known of. */
const CONNECT_MS = 5 * 60_000
const NO_TIMEOUT = 2 ** 31 - 1

/** Letters of a result, without its pictures and recordings: every chat and session that has it keeps it whole. */
const LONGEST_RESULT = 1_000_000

const anything = z.looseObject({})

export async function connectMcpServer(
  id: string,
  config: McpServerConfig,
  options: ConnectOptions,
): Promise<McpConnection> {
  if (!isProgram(config)) return connectBy(createHttpTransport(config), id, config, options)
  // People also write one argument without a list, and numbers without quotation marks.
  const args = [config.args ?? []].flat().map(String)
  const more: SecondStart[] = []
  let firstFailure: unknown
  for (;;) {
    const command = resolveStdioCommand(config.command, args, options.uv, more)
    const given = Object.entries({ ...process.env, ...config.env }).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    )
    const env = Object.assign(
      withOwnPython(Object.fromEntries(given), options.pythons),
      ...more.map((start) => start.env),
    )
    const limit = createLimit(options)
    const server = createServerProcess(
      id,
      { ...command, env, cwd: existsSync(options.folder) ? options.folder : homedir() },
      { ...options, onFetching: limit.noteFetching },
    )
    try {
      return await connectBy(server, id, config, { ...options, signal: limit.signal })
    } catch (error) {
      const next = limit.signal.aborted ? undefined : secondStartAfter(server.output, command, more)
      if (!next) throw firstFailure && wasInVain(server.output) ? firstFailure : error
      firstFailure ??= error
      more.push(next)
      options.log.info(`MCP server ${id} did not start; once more with ${JSON.stringify(next.args ?? next.env)}`, 'mcp')
    } finally {
      limit.end()
    }
  }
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
      if (reason === undefined) throw error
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

/** Ends the start of a program that does nothing for too long. */
function createLimit({ signal, onFetching }: Pick<ConnectOptions, 'signal' | 'onFetching'>) {
  const late = new AbortController()
  const begin = () =>
    setTimeout(() => late.abort(new Error('The server did not answer within five minutes')), CONNECT_MS)
  let timer = begin()
  let isOver = false
  return {
    signal: AbortSignal.any([signal, late.signal]),
    noteFetching(fetching: string | undefined) {
      if (isOver) return
      clearTimeout(timer)
      if (fetching === undefined) timer = begin()
      onFetching(fetching)
    },
    end() {
      isOver = true
      clearTimeout(timer)
    },
  }
}

function isProgram(config: McpServerConfig): config is Extract<McpServerConfig, { command: string }> {
  return 'command' in config && Boolean(config.command)
}

function createHttpTransport(config: McpServerConfig): Transport {
  if ('url' in config && config.url) {
    return new StreamableHTTPClientTransport(new URL(config.url), { requestInit: { headers: config.headers } })
  }
  throw new Error('Invalid MCP server config: missing command (stdio) or url (http)')
}

/** One that was started anew. The protocol has 404 for it; many answer 400, as its first examples do. */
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
