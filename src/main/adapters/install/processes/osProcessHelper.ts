/** Runs a command to its end and gives its output, or fails with everything that is known about the run. */
import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { killTree } from '../../../kernel/processes/processTree.ts'
import { spawnOwned } from './ownedProcesses.ts'

export interface ProcessResult {
  stdout: string
  stderr: string
  /** -1 when a signal ended the process, time ran out or it didn't start. */
  exitCode: number
  command: string
  args: string[]
  /** Milliseconds. */
  duration: number
  /** ISO 8601, of the call. */
  timestamp: string
  /** Why the process didn't start, such as `ENOENT`. */
  spawnCode?: string
  spawnSyscall?: string
  /** It was killed because its time had run out. */
  isLate?: true
}

export class ProcessError extends Error {
  readonly result: ProcessResult

  constructor(result: ProcessResult) {
    super(`Command failed: ${[result.command, ...result.args].join(' ')} (exit code: ${result.exitCode})`)
    this.name = 'ProcessError'
    this.result = result
  }
}

interface SpawnProcessOptions {
  /** Gets the command line and every piece of output. */
  log?(text: string): void
  /** Laid over the application's own environment. */
  env?: NodeJS.ProcessEnv
  cwd?: string
  /** For a program of Windows that reads its command line in a way of its own: the arguments stand there as they are given. */
  windowsVerbatimArguments?: boolean
  /** After this time the command and everything it started is killed. */
  timeoutMs?: number
  signal?: AbortSignal
}

/** Gives the standard output of a command that exits with 0; every other end fails with a `ProcessError`. */
export async function spawnProcessAsync(
  command: string,
  args: string[] = [],
  options: SpawnProcessOptions = {},
): Promise<string> {
  return (await runCommand(command, args, options)).stdout
}

/** The same, for programs that answer on their error output. */
export function runCommand(command: string, args: string[], options: SpawnProcessOptions = {}): Promise<ProcessResult> {
  const { log = () => {}, env, cwd, windowsVerbatimArguments, timeoutMs = 0, signal } = options
  const started = Date.now()
  log(`Spawning command ${[command, ...args].join(' ')}`)
  if (env) log(`Extra env: ${JSON.stringify(maskCredentials(env))}`)

  return new Promise((succeed, fail) => {
    const output = { stdout: '', stderr: '' }
    const result = (exitCode: number): ProcessResult => ({
      ...output,
      exitCode,
      command,
      args,
      duration: Date.now() - started,
      timestamp: new Date(started).toISOString(),
    })
    const failWith = (
      exitCode: number,
      note = '',
      { code, syscall, isLate }: { code?: string; syscall?: string; isLate?: true } = {},
    ) =>
      fail(
        new ProcessError({
          ...result(exitCode),
          stderr: output.stderr + note,
          ...(code && { spawnCode: code }),
          ...(syscall && { spawnSyscall: syscall }),
          ...(isLate && { isLate }),
        }),
      )

    let child: ChildProcess
    try {
      child = spawnOwned(command, args, {
        owner: command,
        cwd,
        windowsVerbatimArguments,
        env: { ...process.env, ...env },
        stdio: ['ignore', 'pipe', 'pipe'],
      })
    } catch (error) {
      // Windows refuses some programs at once instead of by the `error` event.
      return failWith(-1, `\nProcess error: ${(error as Error).message}`, error as NodeJS.ErrnoException)
    }
    for (const name of ['stdout', 'stderr'] as const) {
      child[name]!.setEncoding('utf8').on('data', (text: string) => {
        output[name] += text
        log(text)
      })
    }
    const kill = (note: string, how: { isLate?: true } = {}) => {
      killTree(child)
      failWith(-1, note, how)
    }
    const abort = () => kill('\nProcess cancelled')
    const timer =
      timeoutMs > 0
        ? setTimeout(() => kill(`\nProcess timeout after ${timeoutMs}ms`, { isLate: true }), timeoutMs)
        : undefined
    const settle = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
    }
    if (signal?.aborted) abort()
    else signal?.addEventListener('abort', abort, { once: true })

    child.once('error', (error: NodeJS.ErrnoException) => {
      settle()
      failWith(-1, `\nProcess error: ${error.message}`, error)
    })
    child.once('close', (exitCode, ending) => {
      settle()
      if (exitCode === 0) succeed(result(0))
      else failWith(exitCode ?? -1, ending ? `\nerror: ended by ${ending}` : '')
    })
  })
}

const credential = /token|key|secret|password/i

/** Values that give access never reach a log. */
export function maskCredentials(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(env).map(([name, value]) => [name, value && credential.test(name) ? '***' : value]),
  )
}

export function existingFileOrError(path: string): string {
  const absolute = resolve(path)
  if (!existsSync(absolute)) throw new Error(`File at ${absolute} does not exist`)
  return absolute
}
