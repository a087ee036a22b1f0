/** Ends a server with everything it started, and waits for one to answer its health address. */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { finished } from 'node:stream/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { hasEnded, signalGroup, taskkillArguments } from '../../../kernel/processes/processTree.ts'
import type { Log } from '../../../observability/log.ts'
import { measureAwakeTime } from './awakeTime.ts'
import { spawnProcessAsync } from './osProcessHelper.ts'
import { isOwnPort } from './portOwner.ts'

interface TerminateProcessTreeOptions {
  /** The service id; with the label it names the process in the log. */
  name: string
  label?: string
  log: Log
  /** Grace after the termination signal. */
  gracefulMs?: number
  /** Windows has no such signal: only a program that ends with its input gets a grace there. */
  endsWithInput?: boolean
  forceMs?: number
}

/** Never fails: what can't be ended is reported in the log and left. */
export async function terminateProcessTree(child: ChildProcess, options: TerminateProcessTreeOptions): Promise<void> {
  const { name, label, log, gracefulMs = 2000, forceMs = 5000, endsWithInput = false } = options
  const tag = label ? `${name} ${label}` : name
  const signal = (kind: NodeJS.Signals) => {
    if (signalGroup(child, kind) || hasEnded(child)) return
    if (!child.kill(kind)) log.warn(`${kind} for ${tag} failed`, name)
  }

  if (hasEnded(child)) return
  if (process.platform === 'win32' && child.pid !== undefined) {
    if (endsWithInput) {
      child.stdin?.end()
      if (await exitsWithin(child, gracefulMs)) return
    }
    await spawnProcessAsync('taskkill', taskkillArguments(child.pid)).catch((error) => {
      log.warn(`taskkill for ${tag} reported: ${error}`, name)
      child.kill()
    })
    if (!(await exitsWithin(child, forceMs))) log.warn(`${tag} not confirmed exited after taskkill`, name)
    return
  }
  signal('SIGTERM')
  if (await exitsWithin(child, gracefulMs)) return
  log.warn(`${tag} did not exit within ${gracefulMs}ms, force killing`, name)
  signal('SIGKILL')
  if (!(await exitsWithin(child, forceMs))) log.warn(`${tag} not confirmed exited after SIGKILL`, name)
}

interface WaitForServerReadyOptions {
  name: string
  log: Log
  /** With the pause it gives the time limit. */
  maxAttempts?: number
  /** The longest pause; at first they are shorter, so that the wait costs at most a tenth of what the start takes. */
  delayMs?: number
  requestTimeoutMs?: number
  /** Also for a server that says time and again that it still loads. */
  longestLoadMs?: number
  /** Why the server can't start, from what it has reported itself; it ends the wait. */
  getStartupError?(): Error | undefined
  /** Adds the reason of an exit and the end of the error output to the failure. */
  captureExitDiagnostics?: boolean
  /** Ends the wait at once, with the signal's reason as the failure. */
  signal?: AbortSignal
}

const SHORTEST_PAUSE_MS = 50
const STILL_STARTING = 503
/** Whoever waits behind a load that hangs may not be there to stop it. */
const LONGEST_LOAD_MS = 30 * 60 * 1000

/** Settles when the server answers its health address; every failure has a text for the user. */
export async function waitForServerReadyOrThrow(
  url: string,
  child: ChildProcess,
  options: WaitForServerReadyOptions,
): Promise<void> {
  const {
    name,
    log,
    maxAttempts = 120,
    delayMs = 1000,
    requestTimeoutMs = 1000,
    longestLoadMs = LONGEST_LOAD_MS,
    signal,
  } = options
  const errorOutput: string[] = []
  const collect = (chunk: Buffer | string) => {
    errorOutput.push(String(chunk))
    if (errorOutput.length > 20) errorOutput.shift()
  }
  if (options.captureExitDiagnostics) child.stderr?.on('data', collect)
  const exited = hasEnded(child) ? Promise.resolve() : once(child, 'exit').catch(() => undefined)

  const limitMs = maxAttempts * delayMs
  const inAll = measureAwakeTime(requestTimeoutMs + delayMs)
  let elapsed = measureAwakeTime(requestTimeoutMs + delayMs)
  let exitMoment = 'exited before server became ready'
  try {
    while (elapsed() < limitMs && inAll() < longestLoadMs) {
      signal?.throwIfAborted()
      if (isDead(child)) await outputRead(child)
      const startupError = options.getStartupError?.()
      if (startupError) {
        log.error(startupError.message, name)
        throw startupError
      }
      if (isDead(child)) {
        const text = `Process for ${name} ${exitMoment}`
        const message = options.captureExitDiagnostics ? crashMessage(name, child, errorOutput.join('')) : text
        log.warn(`Process for ${name} is not alive, aborting health check: ${message}`, name)
        throw new Error(message)
      }

      const status = await probeHealth(url, requestTimeoutMs, signal)
      const healthy = status !== undefined && status >= 200 && status < 300
      if (isDead(child))
        exitMoment = healthy ? 'exited after health check succeeded' : 'exited during health check wait'
      else if (healthy) {
        log.info(`Server ready at ${url}`, name)
        return
      } else {
        // It is alive and says that it isn't ready: a large model on a slow disk takes its time.
        if (status === STILL_STARTING) elapsed = measureAwakeTime(requestTimeoutMs + delayMs)
        const pause = Math.min(delayMs, Math.max(SHORTEST_PAUSE_MS, elapsed() / 10))
        await Promise.race([delay(pause, undefined, { signal }).catch(() => undefined), exited])
      }
    }
    const waitedMs = inAll() < longestLoadMs ? limitMs : longestLoadMs
    throw new Error(`Server failed to start within ${waitedMs / 1000} seconds`)
  } finally {
    child.stderr?.off('data', collect)
  }
}

/** The status that a local server answers. Nothing when it doesn't answer in time, or when it is another user's. */
export async function probeHealth(url: string, timeoutMs: number, signal?: AbortSignal): Promise<number | undefined> {
  const limit = AbortSignal.timeout(timeoutMs)
  try {
    const response = await fetch(url, { signal: signal ? AbortSignal.any([limit, signal]) : limit })
    await response.body?.cancel()
    return (await isOwnPort(Number(new URL(url).port))) ? response.status : undefined
  } catch {
    return undefined
  }
}

function isDead(child: ChildProcess): boolean {
  return hasEnded(child) || child.killed
}

/** An exit can be reported before the last output has been read, and that output says why. */
export async function outputRead(child: ChildProcess): Promise<void> {
  const ends = [child.stdout, child.stderr].map((stream) => stream && finished(stream).catch(() => undefined))
  await Promise.race([Promise.all(ends), delay(500, undefined, { ref: false })])
}

async function exitsWithin(child: ChildProcess, ms: number): Promise<boolean> {
  if (hasEnded(child)) return true
  const settled = new AbortController()
  const exited = once(child, 'exit', { signal: settled.signal }).then(
    () => true,
    () => hasEnded(child),
  )
  const expired = delay(ms, false, { signal: settled.signal }).catch(() => false)
  const outcome = await Promise.race([exited, expired])
  settled.abort()
  return outcome
}

function crashMessage(name: string, child: ChildProcess, errorOutput: string): string {
  const reason = child.signalCode
    ? `killed by signal ${child.signalCode}`
    : child.exitCode !== null
      ? `exit code ${child.exitCode}`
      : 'exit code null (killed by OS signal, possibly OOM)'
  const tail = errorOutput.trim().slice(-2000)
  return `${name} process crashed during startup (${reason})${tail ? `\nLast stderr output:\n${tail}` : ''}`
}
