/**
 * One program that serves one model, started when somebody asks for it and kept until another is wanted. It is owned from
 * its spawn on: `stop` also ends a server that still loads, together with whoever waits for it, and two never overlap.
 */
import type { ChildProcess } from 'node:child_process'
import { failure } from '../../../common/lib/codedTexts.ts'
import type { BackendServiceName } from '../../../common/types/services.ts'
import { spawnBackend } from '../install/processes/ownedProcesses.ts'
import { probeHealth, terminateProcessTree } from '../install/processes/processLifecycle.ts'
import type { BackendHost } from './apiService.ts'
import { adviceFromError } from './applicationControl.ts'
import { ServerOutput } from './llamaCpp/serverOutput.ts'

export interface ServerLaunch {
  port: number
  executable: string
  args: string[]
  cwd: string
  env: NodeJS.ProcessEnv
  /** Settles when the server serves; what it fails with is the reason that callers hear. */
  ready(child: ChildProcess, output: ServerOutput, signal: AbortSignal): Promise<void>
}

export interface OnDemandServerOptions extends Pick<BackendHost, 'leftoversGone' | 'log'> {
  owner: BackendServiceName
  /** As in "embedding server". */
  label: string
}

interface RunningServer<Wish> {
  wish: Wish
  port: number
  args: string[]
}

export class OnDemandServer<Wish extends { model: string }> {
  readonly #options: OnDemandServerOptions
  #child: ChildProcess | undefined
  #running: RunningServer<Wish> | undefined
  #starts: Promise<unknown> = Promise.resolve()
  #cancel = new AbortController()
  /** The end of the server before. Until then it has the memory that the next one needs. */
  #ended: Promise<void> = Promise.resolve()

  constructor(options: OnDemandServerOptions) {
    this.#options = options
  }

  /** Nothing while it loads. */
  get running(): RunningServer<Wish> | undefined {
    return this.#running
  }

  /** A llama-server answers in the middle of a generation too, so a busy one passes; one that hangs doesn't. */
  async isAlive(patienceMs = 3000): Promise<boolean> {
    const { owner, label, log } = this.#options
    if (!this.#running) return false
    const { port } = this.#running
    const status = await probeHealth(`http://127.0.0.1:${port}/health`, patienceMs)
    if (status === undefined) log.warn(`${label} on port ${port} failed health probe; will relaunch`, owner)
    return status !== undefined && status >= 200 && status < 300
  }

  /** Aborted by the next `stop`: for what a caller does before it asks for a server. */
  get stopSignal(): AbortSignal {
    return this.#cancel.signal
  }

  /**
   * Leaves a server alone that `fits`. Otherwise that one ends before the next is prepared, so what preparing fails with
   * leaves none.
   */
  ensure(
    wish: Wish,
    fits: (served: Wish) => boolean,
    prepare: (signal: AbortSignal) => Promise<ServerLaunch>,
    unwanted?: AbortSignal,
  ): Promise<void> {
    const { owner, label, leftoversGone, log } = this.#options
    const signal = AbortSignal.any([this.#cancel.signal, ...(unwanted ? [unwanted] : [])])
    const start = this.#starts.then(async () => {
      signal.throwIfAborted()
      if (this.#running && fits(this.#running.wish))
        return log.info(`${label} already running with model: ${wish.model}`, owner)
      try {
        await this.#end()
        await leftoversGone()
        const launch = await prepare(signal)
        signal.throwIfAborted()
        await this.#launch(wish, launch, signal)
      } catch (error) {
        if (!signal.aborted) log.error(`Failed to start ${label} for model ${wish.model}: ${error}`, owner)
        throw error
      }
    })
    this.#starts = start.catch(() => undefined)
    return start
  }

  async #launch(wish: Wish, launch: ServerLaunch, signal: AbortSignal): Promise<void> {
    const { owner, label, log } = this.#options
    const { port, executable, args, cwd, env } = launch
    log.info(`Starting ${label} for model ${wish.model}: ${args.join(' ')}`, owner)
    const child = spawnOrExplain(executable, args, { owner, cwd, env, stdio: ['ignore', 'pipe', 'pipe'] })
    this.#child = child
    const output = new ServerOutput(log, owner, `[${label}]`)
    output.follow(child)
    child.on('error', (error) => log.error(`${label} process error: ${error}`, owner))
    child.on('exit', (code, killedBy) => {
      log.info(`${label} process exited with ${killedBy ? `signal ${killedBy}` : `code ${code}`}`, owner)
      if (child === this.#child) this.#child = this.#running = undefined
    })
    try {
      await launch.ready(child, output, signal)
      signal.throwIfAborted()
      this.#running = { wish, port, args }
      log.info(`${label} ready for model: ${wish.model}`, owner)
    } catch (error) {
      await terminateProcessTree(child, { name: owner, label, log })
      throw error
    }
  }

  /** Whatever of it runs or loads. Never fails. */
  async stop(): Promise<void> {
    this.#cancel.abort(new Error('Loading the model was stopped'))
    this.#cancel = new AbortController()
    await this.#end()
  }

  async #end(): Promise<void> {
    const child = this.#child
    if (!child) return this.#ended
    const { owner, label, log } = this.#options
    log.info(`Stopping ${label} for model: ${this.#running?.wish.model ?? 'still loading'}`, owner)
    this.#child = this.#running = undefined
    this.#ended = terminateProcessTree(child, { name: owner, label, log })
    await this.#ended
  }
}

/** A program that Windows blocks throws here, and not by the `error` event. */
function spawnOrExplain(...launch: Parameters<typeof spawnBackend>): ChildProcess {
  try {
    return spawnBackend(...launch)
  } catch (error) {
    throw adviceFromError(error).hint ? failure('program/blocked', undefined, { cause: error }) : error
  }
}
