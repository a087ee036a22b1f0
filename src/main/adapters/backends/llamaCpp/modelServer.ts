/**
 * One llama-server process, launched when a caller asks for a model and relaunched when the wish changes. It is owned
 * from its spawn on: `stop` also ends a server that still loads, and a failed launch leaves nothing running.
 */
import type { ChildProcess } from 'node:child_process'
import { failure } from '../../../../common/lib/codedTexts.ts'
import type { BackendServiceName } from '../../../../common/types/services.ts'
import { hasEnded } from '../../../kernel/processes/processTree.ts'
import { spawnBackend } from '../../install/processes/ownedProcesses.ts'
import {
  probeHealth,
  terminateProcessTree,
  waitForServerReadyOrThrow,
} from '../../install/processes/processLifecycle.ts'
import type { BackendHost } from '../apiService.ts'
import { adviceFromError, createApplicationControlWatch } from '../applicationControl.ts'
import { exitFailure, memoryFailure, refusalIn, type Refusal } from './loadFailures.ts'
import { isGpuLayerFlag } from './parameters.ts'
import { ServerOutput } from './serverOutput.ts'

const memoryFailureMarkers = ['failed to allocate', 'out of memory', 'failed to create context']
/** How the server says that the model would fill the card. It then chooses by itself what the flags leave open. */
const FULL_CARD = 'cannot meet free memory target'

/** What a server was launched with; another wish means another launch. */
export interface LaunchKey {
  model: string
  contextSize?: number
  modelArgs?: string
  deviceId?: string
}

export interface Launch<Key extends LaunchKey> {
  key: Key
  port: number
  executable: string
  args: string[]
  cwd: string
  env: NodeJS.ProcessEnv
  signal: AbortSignal
  /** Seconds until it counts as failed, where that isn't the usual time. */
  patience?: number
}

export interface ModelServerOptions extends Pick<BackendHost, 'leftoversGone' | 'log'> {
  owner: BackendServiceName
  label: 'LLM' | 'embedding'
  /** How the wait for the loaded model goes, and the one for a sign of life; tests shorten them. */
  polling?: { maxAttempts?: number; delayMs?: number; aliveMs?: number }
}

export class ModelServer<Key extends LaunchKey = LaunchKey> {
  readonly #options: ModelServerOptions
  #child: ChildProcess | undefined
  #ready: { key: Key; port: number; args: string[] } | undefined
  #refusal: Refusal | undefined
  /** The end of the server before. Until then it has the memory that the next one needs. */
  #ended: Promise<void> = Promise.resolve()

  constructor(options: ModelServerOptions) {
    this.#options = options
  }

  /** The server that serves now; nothing while one loads. */
  get running(): { key: Key; port: number; args: string[] } | undefined {
    return this.#ready
  }

  /** What kept the last launch from going well, if it can go without that. */
  get refusal(): Refusal | undefined {
    return this.#refusal
  }

  /** llama-server answers in the middle of a generation too, so a busy server passes; one that hangs doesn't. */
  async isAlive(): Promise<boolean> {
    const { owner, label, log, polling } = this.#options
    if (!this.#ready) return false
    const { port } = this.#ready
    const status = await probeHealth(`http://127.0.0.1:${port}/health`, polling?.aliveMs ?? 3000)
    if (status === undefined) log.warn(`${label} server on port ${port} failed health probe; will relaunch`, owner)
    return status !== undefined && status >= 200 && status < 300
  }

  /** Ends the server before, and settles when the new one has loaded its model. */
  async launch({ key, port, executable, args, cwd, env, signal, patience }: Launch<Key>): Promise<void> {
    const { owner, label, leftoversGone, log, polling } = this.#options
    await this.stop()
    await leftoversGone()
    signal.throwIfAborted()
    this.#refusal = undefined

    const control = createApplicationControlWatch()
    let outOfMemory = false
    const output = new ServerOutput(log, owner, `[${label === 'LLM' ? label : 'Embedding'}]`, (line) => {
      control.noteText(line)
      outOfMemory ||= tellsMemoryFailure(line.toLowerCase(), key, args)
    })
    log.info(`Launching ${label} server: ${args.join(' ')}`, owner)
    const child = spawnOrExplain(executable, args, { owner, cwd, env, stdio: ['ignore', 'pipe', 'pipe'] })
    this.#child = child
    output.follow(child)
    child.on('error', (error) => {
      control.noteError(error)
      log.error(`${label} server process error: ${error}`, owner)
    })
    child.on('exit', (code) => {
      log.info(`${label} server process exited with code: ${code}`, owner)
      if (child === this.#child) this.#child = this.#ready = undefined
    })

    const getStartupError = () => {
      // Until then the rest of its last line may still come.
      if (hasEnded(child)) output.flush()
      if (control.advice().hint) return failure('program/blocked')
      if (outOfMemory) return memoryFailure(key)
      return hasEnded(child) ? exitFailure(key, child.exitCode, output.tail) : undefined
    }
    try {
      await waitForServerReadyOrThrow(`http://127.0.0.1:${port}/health`, child, {
        name: owner,
        log,
        signal,
        getStartupError,
        maxAttempts: patience,
        ...polling,
      })
      this.#ready = { key, port, args }
      log.info(`${label} server ready for model: ${key.model}`, owner)
    } catch (error) {
      if (!signal.aborted) log.error(`Failed to start ${label} server for model ${key.model}: ${error}`, owner)
      this.#refusal = hasEnded(child) ? refusalIn(output.tail) : undefined
      await terminateProcessTree(child, { name: owner, label, log })
      throw error
    }
  }

  /** Whatever of this server runs, loaded or not. Never fails. */
  async stop(): Promise<void> {
    const child = this.#child
    if (!child) return this.#ended
    const { owner, label, log } = this.#options
    log.info(`Stopping ${label} server for model: ${this.#ready?.key.model ?? 'still loading'}`, owner)
    this.#child = this.#ready = undefined
    this.#ended = terminateProcessTree(child, { name: owner, label, log })
    await this.#ended
  }
}

function tellsMemoryFailure(line: string, { contextSize }: LaunchKey, args: string[]): boolean {
  if (line.includes(FULL_CARD)) return contextSize !== undefined && args.some(isGpuLayerFlag)
  // Where there is no pinned memory the server takes other memory, and goes on.
  return !line.includes('pinned memory') && memoryFailureMarkers.some((marker) => line.includes(marker))
}

/** A program that Windows blocks throws here, and not by the `error` event. */
function spawnOrExplain(...launch: Parameters<typeof spawnBackend>): ChildProcess {
  try {
    return spawnBackend(...launch)
  } catch (error) {
    throw adviceFromError(error).hint ? failure('program/blocked', undefined, { cause: error }) : error
  }
}
