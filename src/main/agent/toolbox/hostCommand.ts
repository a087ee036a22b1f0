/**
 * Runs a command of the real computer to its end. The runtime has the same, but there a console comes up for each command
 * on Windows as soon as the application has none itself. What a command leaves in the background stays, such as a server to
 * try; the command itself ends with the application, also when that is killed. On Windows both do.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import type { Socket } from 'node:net'
import { constants } from 'node:os'
import { finished } from 'node:stream/promises'
import { setImmediate as readOn, setTimeout as delay } from 'node:timers/promises'
import { killTree } from '../../kernel/processes/processTree.ts'
import { createWindowsJob } from '../../kernel/processes/windowsJob.ts'

interface HostCommandOptions {
  cwd: string
  env: NodeJS.ProcessEnv
  onData(data: Buffer): void
  signal?: AbortSignal
  /** In seconds. */
  timeout: number
}

/** Runs its arguments, and kills its group when the application's end of the fourth pipe closes, however that comes about. */
const GUARDED = `
  (read -r _ <&3; kill -s KILL 0) >/dev/null 2>&1 &
  "$@" 3<&-
  code=$?
  { kill $!; wait $!; } 2>/dev/null
  exit $code`

/** What a command leaves running may hold on to its output. */
const LAST_OUTPUT_MS = 100

export async function runHostCommand(
  program: string,
  args: string[],
  { cwd, env, onData, signal, timeout }: HostCommandOptions,
): Promise<{ exitCode: number | null; timedOut: boolean }> {
  if (signal?.aborted) throw new Error('aborted')
  // Else the system would say that the shell is missing.
  if (!existsSync(cwd)) throw new Error(`There is no folder ${cwd} any more.`)
  const isWindows = process.platform === 'win32'
  const [first, ...rest] = isWindows ? [program, ...args] : ['/bin/sh', '-c', GUARDED, 'sh', program, ...args]
  const job = isWindows ? createWindowsJob() : undefined
  const child = spawn(first, rest, {
    cwd,
    env,
    detached: !isWindows,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe', 'pipe'],
  })
  if (child.pid !== undefined) job?.add(child.pid)
  const end = () => (job ? job.end() : killTree(child))
  let timedOut = false
  const limit = setTimeout(() => {
    timedOut = true
    end()
  }, timeout * 1000)
  signal?.addEventListener('abort', end)
  try {
    const outputs = [child.stdout!, child.stderr!]
    const written = Promise.all(outputs.map((output) => finished(output.on('data', onData)).catch(() => undefined)))
    const [code, killedBy] = (await once(child, 'exit')) as [number | null, NodeJS.Signals]
    await Promise.race([written, delay(LAST_OUTPUT_MS).then(() => readOn())])
    if (signal?.aborted) throw new Error('aborted')
    // As a shell tells it of its own children: it hasn't gone well.
    const exitCode = code ?? 128 + constants.signals[killedBy]
    return { exitCode: timedOut ? null : exitCode, timedOut }
  } finally {
    clearTimeout(limit)
    signal?.removeEventListener('abort', end)
    child.stdio[3]?.destroy()
    // What stays in the background may go on writing: without a reader, such as a server's log, it would fail.
    for (const output of [child.stdout, child.stderr]) (output?.off('data', onData).resume() as Socket | null)?.unref()
    job?.release()
  }
}
