/**
 * Starts a server that is a program on this computer. One that ends for a reason which lies outside of it is started once
 * more in another way; what has helped is done at once the next time.
 */
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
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

export type McpProgram = Extract<McpServerConfig, { command: string }>

export interface ProgramOptions extends UvPlaces {
  /** Ends an attempt, and the server that it has started. */
  signal: AbortSignal
  /** Where it writes files that it is given by name alone. */
  folder: string
  log: Log
  /** What is being fetched for it; nothing once all is there. */
  onFetching(fetching: string | undefined): void
  /** What has helped, by the servers' ids. */
  secondStarts: Map<string, SecondStart[]>
}

/** Packages may take hours on a slow line, and a fetch that is ended begins anew: this counts only while none is known of. */
const LONGEST_START_MS = 5 * 60_000

/** A company's network may sign for every server, and uv would trust only a list of its own. */
const TRUST_AS_THE_SYSTEM_DOES = { UV_SYSTEM_CERTS: '1' }

export async function startProgram<Connection>(
  id: string,
  config: McpProgram,
  options: ProgramOptions,
  connect: (server: ServerProcess, signal: AbortSignal) => Promise<Connection>,
): Promise<Connection> {
  const { uv, pythons, folder, log, secondStarts } = options
  // People also write one argument without a list, and numbers without quotation marks.
  const args = [config.args ?? []].flat().map(String)
  const given = Object.entries({ ...TRUST_AS_THE_SYSTEM_DOES, ...process.env, ...config.env }).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  )
  const env = withOwnPython(Object.fromEntries(given), pythons)
  const cwd = existsSync(folder) ? folder : homedir()
  let remembered = secondStarts.get(id)
  let more = remembered ?? []
  let firstFailure: unknown
  for (;;) {
    const command = resolveStdioCommand(config.command, args, uv, more)
    const limit = createLimit(options)
    const place = { ...command, env: Object.assign({}, env, ...more.map((start) => start.env)), cwd }
    const server = createServerProcess(id, place, { log, onFetching: limit.noteFetching })
    try {
      const connection = await connect(server, limit.signal)
      const kept = more.filter(({ isForOnce }) => !isForOnce)
      if (kept.length > 0) secondStarts.set(id, kept)
      return connection
    } catch (error) {
      if (limit.signal.aborted) throw error
      if (remembered) {
        remembered = undefined
        more = []
        secondStarts.delete(id)
        continue
      }
      const next = secondStartAfter(server.output, command, more)
      if (!next) throw firstFailure && wasInVain(server.output) ? firstFailure : error
      firstFailure ??= error
      more = [...more, next]
      log.info(
        `MCP server ${id} did not start; once more with ${JSON.stringify(next.args ?? next.env ?? 'patience')}`,
        'mcp',
      )
    } finally {
      limit.end()
    }
  }
}

/** Ends a start that does nothing for too long. */
function createLimit({ signal, onFetching }: Pick<ProgramOptions, 'signal' | 'onFetching'>) {
  const late = new AbortController()
  const begin = () =>
    setTimeout(() => late.abort(new Error('The server did not answer within five minutes')), LONGEST_START_MS)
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
