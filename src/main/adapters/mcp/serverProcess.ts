/**
 * Speaks with an MCP server that is a program on this computer: one JSON message a line, over its input and output. The
 * protocol's own package could start it as well, but wouldn't end what the server itself has started, as `uvx` does.
 */
import type { ChildProcess } from 'node:child_process'
import { ReadBuffer, serializeMessage, type JSONRPCMessage, type Transport } from '@modelcontextprotocol/client'
import parseCommand from 'cross-spawn/lib/parse.js'
import { failure } from '../../../common/lib/codedTexts.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import type { Log } from '../../observability/log.ts'
import { spawnBackend } from '../install/processes/ownedProcesses.ts'
import { outputRead, terminateProcessTree } from '../install/processes/processLifecycle.ts'
import { createFetchWatch, reasonIn } from './lastWords.ts'

interface ServerCommand {
  command: string
  args: string[]
  env: Record<string, string>
  /** Where it writes files that it is given by name alone. */
  cwd: string
}

interface ServerProcessOptions {
  log: Log
  /** What uv fetches for it; nothing once all is there. */
  onFetching(fetching: string | undefined): void
}

export interface ServerProcess extends Transport {
  /** Why it ended, in the server's own last words when it left any. */
  readonly ending: Error | undefined
  /** What it has written beside its messages. */
  readonly output: string
}

/** A result may hold pictures. */
const LONGEST_MESSAGE = 64 * 1024 * 1024
const KEPT_ERRORS = 20_000
/** A server may still want to write something down once its input ends. */
const GRACE_MS = 500

export function createServerProcess(
  id: string,
  { command, args, env, cwd }: ServerCommand,
  { log, onFetching }: ServerProcessOptions,
): ServerProcess {
  const watchFetches = createFetchWatch(onFetching)
  const received = new ReadBuffer({ maxBufferSize: LONGEST_MESSAGE })
  let child: ChildProcess | undefined
  let errors = ''
  let ending: Error | undefined
  let closed: Promise<void> | undefined

  function receive(transport: Transport, chunk: Buffer) {
    try {
      received.append(chunk)
    } catch (error) {
      transport.onerror?.(error as Error)
      return void transport.close()
    }
    for (;;) {
      try {
        const message = received.readMessage()
        if (message === null) return
        transport.onmessage?.(message)
      } catch (error) {
        // Some servers also print what is no message.
        transport.onerror?.(error as Error)
      }
    }
  }

  return {
    get ending() {
      return ending
    },
    get output() {
      return errors
    },
    async start() {
      const parsed = parseCommand(command, args, { env })
      // The command interpreter would say so in words of its own.
      if (process.platform === 'win32' && !parsed.file) throw failure('mcp/no-program', { program: command })
      const started = spawnBackend(parsed.command, parsed.args, {
        env: parsed.options.env,
        cwd,
        windowsVerbatimArguments: parsed.options.windowsVerbatimArguments,
        owner: `mcp:${id}`,
        stdio: 'pipe',
      })
      child = started
      started.stderr!.setEncoding('utf8').on('data', (text: string) => {
        errors = (errors + text).slice(-KEPT_ERRORS)
        watchFetches(text)
      })
      started.stdout!.on('data', (chunk: Buffer) => receive(this, chunk))
      for (const stream of [started.stdin!, started.stdout!, started.stderr!]) stream.on('error', () => {})
      started.once('exit', (code, signal) => {
        void outputRead(started).then(() => {
          ending ??= describeEnd(code, signal, errors)
          this.onclose?.()
        })
      })
      await new Promise<void>((resolve, reject) =>
        started
          .once('spawn', resolve)
          .once('error', (error) =>
            reject(hasErrorCode(error, 'ENOENT') ? failure('mcp/no-program', { program: command }) : error),
          ),
      )
    },
    async send(message: JSONRPCMessage) {
      if (!child?.stdin?.writable) throw new Error('The server has ended')
      // A server that doesn't read must not hold up its caller: that one has a time limit of its own.
      child.stdin.write(serializeMessage(message))
    },
    close() {
      child?.stdin?.end()
      closed ??=
        child && terminateProcessTree(child, { name: 'mcp', label: id, log, gracefulMs: GRACE_MS, endsWithInput: true })
      return closed ?? Promise.resolve()
    },
  }
}

function describeEnd(exitCode: number | null, signal: string | null, errors: string): Error {
  const words = reasonIn(errors)
  const code = signal ?? String(exitCode)
  // Most such commands do something else than serve, and are done.
  if (!words && exitCode === 0) return failure('mcp/ended-early')
  return words ? failure('mcp/ended-words', { code, words }) : failure('mcp/ended', { code })
}
