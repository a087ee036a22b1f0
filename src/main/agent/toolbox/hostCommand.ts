/**
 * Runs a command of the real computer to its end. The runtime has the same, but there a console comes up for each command
 * on Windows as soon as the application has none itself.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { finished } from 'node:stream/promises'
import { setImmediate as readOn, setTimeout as delay } from 'node:timers/promises'
import { killTree } from '../../kernel/processes/processTree.ts'

interface HostCommandOptions {
  cwd: string
  env: NodeJS.ProcessEnv
  onData(data: Buffer): void
  signal?: AbortSignal
  /** In seconds. */
  timeout: number
}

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
  const child = spawn(program, args, {
    cwd,
    env,
    detached: process.platform !== 'win32',
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const outputs = [child.stdout, child.stderr]
  const end = () => killTree(child)
  let timedOut = false
  const limit = setTimeout(() => {
    timedOut = true
    end()
  }, timeout * 1000)
  signal?.addEventListener('abort', end)
  try {
    const written = Promise.all(outputs.map((output) => finished(output.on('data', onData)).catch(() => undefined)))
    const [exitCode] = await once(child, 'exit')
    await Promise.race([written, delay(LAST_OUTPUT_MS).then(() => readOn())])
    if (signal?.aborted) throw new Error('aborted')
    return { exitCode: timedOut ? null : exitCode, timedOut }
  } finally {
    clearTimeout(limit)
    signal?.removeEventListener('abort', end)
    for (const output of outputs) output.destroy()
  }
}
