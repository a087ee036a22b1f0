/**
 * The two servers of the llama.cpp backend, one that chats and one that makes embeddings, and when each must be
 * relaunched. Loads run one after another; `stop` ends whatever runs or loads, and the loads that still wait.
 */
import { statSync } from 'node:fs'
import { availableParallelism, totalmem } from 'node:os'
import { dirname } from 'node:path'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import type { InferenceDevice, LoadedModel } from '../../../../common/types/services.ts'
import { makeServerKey } from '../../../kernel/loopback/serverKeys.ts'
import { hasEnded } from '../../../kernel/processes/processTree.ts'
import { vulkanDeviceSelectorEnv } from '../../hardware/deviceDetection.ts'
import { findFreePort } from '../../install/freePort.ts'
import { OnDemandServer, type OnDemandServerOptions, type ServerLaunch } from '../onDemandServer.ts'
import { awaitModel } from './awaitModel.ts'
import { askForLoadedModel } from './loadedModel.ts'
import { refusalIn, type ModelWish, type Refusal } from './loadFailures.ts'
import { existingModelFile, findProjectors, missingPooling, modelFilePath } from './modelFiles.ts'
import {
  LLAMACPP_DEFAULT_PARAMETERS,
  buildEmbeddingServerArgs,
  buildLlmServerArgs,
  onlyModelFlags,
  sanitizeUserLlamaCppParameters,
  splitParameterString,
  takeOutProjector,
  withCpuDeviceParameters,
  withFittingPromptCache,
  withoutDrafting,
  withoutOurs,
  withoutParameter,
  withoutPort,
} from './parameters.ts'
import { isCpuDevice } from './probes.ts'
import { getModelServerEnvAdditions, TREVANE_EMBEDDING_CONTEXT_SIZE, withConfigFileArg } from './ssdOffload.ts'

/** No other web page may read what the server answers. */
const WINDOW_ORIGIN = 'https://zembrix.localhost'
const defaultContextSize = 8192
const llmPorts = [39100, 39199] as const
/** Seconds: its first start fills the SSD. */
const OFFLOAD_PATIENCE = 500
const embeddingPorts = [39200, 39299] as const

export interface ModelServersOptions extends Omit<OnDemandServerOptions, 'label'> {
  /** How the wait for the loaded model goes, and the one for a sign of life; tests shorten them. */
  polling?: { maxAttempts?: number; delayMs?: number; aliveMs?: number }
  /** What holds at the moment of a launch. For a model that `isServed` already nothing is found out anew. */
  current(isServed: boolean): Promise<{
    executable: string
    llmFolder: string
    embeddingFolder: string
    /** The user's launch flags as typed. */
    parameters: string
    device: InferenceDevice | undefined
    /** The configuration files of the partner's build, when that one is in use. */
    offload?: { llm: string; embedding: string }
  }>
  /** The chat server's port, before it is launched. */
  onLlmPort(port: number): void
  onLlmLoaded(name: string, model: LoadedModel): void
}

interface Launch extends Omit<ServerLaunch, 'ready'> {
  /** Seconds until it counts as failed, where that isn't the usual time. */
  patience?: number
}

type LlmWish = ModelWish & { contextSize: number; modelArgs: string }

export class ModelServers {
  readonly #options: ModelServersOptions
  readonly #llm: OnDemandServer<LlmWish>
  readonly #embedding: OnDemandServer<ModelWish>
  /* Kept over relaunches: a port that moves costs each holder of the address a failed request. */
  #llmPort: number | undefined
  #embeddingPort: number | undefined
  #loads: Promise<unknown> = Promise.resolve()
  #cancel = new AbortController()
  readonly #unfitProjectors = new Set<string>()

  constructor(options: ModelServersOptions) {
    this.#options = options
    this.#llm = new OnDemandServer({ ...options, label: 'LLM server' })
    this.#embedding = new OnDemandServer({ ...options, label: 'embedding server' })
  }

  /** Serves the language model and, when one is named, the embedding model; what already fits stays untouched. */
  ensureReady(
    model: string,
    embeddingModel?: string,
    contextSize?: number,
    modelArgs = '',
    unwanted?: AbortSignal,
  ): Promise<void> {
    return this.#inTurn(async (signal) => {
      await this.#ensureLlm({ model, contextSize, modelArgs }, signal)
      if (embeddingModel) await this.#ensureEmbedding(embeddingModel, signal)
    }, unwanted)
  }

  ensureEmbeddingReady(model: string): Promise<void> {
    return this.#inTurn((signal) => this.#ensureEmbedding(model, signal))
  }

  embeddingUrl(model?: string): string | null {
    const { running } = this.#embedding
    return running && (model ?? running.wish.model) === running.wish.model ? `http://127.0.0.1:${running.port}` : null
  }

  llmArguments(): string[] | undefined {
    return this.#llm.running?.args
  }

  async stop(): Promise<void> {
    this.#cancel.abort(new Error('Loading the model was stopped'))
    this.#cancel = new AbortController()
    await Promise.all([this.#llm.stop(), this.#embedding.stop()])
  }

  #inTurn(work: (signal: AbortSignal) => Promise<void>, unwanted?: AbortSignal): Promise<void> {
    const signal = AbortSignal.any([this.#cancel.signal, ...(unwanted ? [unwanted] : [])])
    const load = this.#loads.then(async () => {
      signal.throwIfAborted()
      await work(signal)
      signal.throwIfAborted()
    })
    this.#loads = load.catch(() => undefined)
    return load
  }

  async #ensureLlm(
    wish: { model: string; contextSize: number | undefined; modelArgs: string },
    signal: AbortSignal,
  ): Promise<void> {
    const { owner, log, polling } = this.#options
    const isServed = this.#llm.running?.wish.model === wish.model
    const { executable, llmFolder, parameters, device, offload } = await this.#options.current(isServed)
    const served = this.#llm.running?.wish
    const fits =
      served?.model === wish.model &&
      served.modelArgs === wish.modelArgs &&
      served.deviceId === device?.id &&
      (!wish.contextSize || wish.contextSize === served.contextSize) &&
      !(await this.#lacksProjector(llmFolder, wish))
    if (fits && (await this.#llm.isAlive(polling?.aliveMs)))
      return log.info(`LLM server already running with model: ${wish.model}`, owner)

    const wanted = { ...wish, contextSize: wish.contextSize ?? defaultContextSize, deviceId: device?.id }
    let projectors: string[] = []
    const prepare = async () => {
      const modelPath = existingModelFile(llmFolder, wish.model)
      const port = (this.#llmPort = await findFreePort(...llmPorts, this.#llmPort))
      this.#options.onLlmPort(port)
      const { flags } = takeOutProjector(splitParameterString(wish.modelArgs))
      const modelFlags = onlyModelFlags(flags, (message) => log.warn(message, owner, true))
      if (modelFlags.length > 0)
        log.info(`Model ${wish.model} requests llama-server flags: ${modelFlags.join(' ')}`, owner)
      const args = buildLlmServerArgs(
        modelPath,
        port,
        wanted.contextSize,
        modelFlags,
        withCpuDeviceParameters(this.#sanitize(parameters, offload?.llm), device),
      )
      projectors = await this.#projectorsOf(llmFolder, wish)
      if (projectors[0]) args.push('--mmproj', projectors[0])
      const env = serverEnvironment(device, port, offload !== undefined)
      return { port, executable, args, cwd: dirname(executable), env, patience: offload && OFFLOAD_PATIENCE }
    }
    await this.#start(this.#llm, wanted, prepare, signal, (refusal, refused) => {
      if (refusal.kind === 'parameter') return withoutOurs(refused, refusal.parameter, parameters)
      if (refusal.kind === 'drafting') return withoutDrafting(refused)
      // Of another model, whose folder this one shares. So are those that were less likely.
      for (const path of projectors) this.#unfitProjectors.add(projectorKey(wish.model, path))
      return withoutParameter(refused, '--mmproj')
    })
    try {
      const address = `http://127.0.0.1:${this.#llmPort}`
      this.#options.onLlmLoaded(wish.model, await askForLoadedModel(address, wanted.contextSize))
    } catch (error) {
      log.warn(`The LLM server doesn't tell what it has loaded: ${extractMessage(error)}`, owner)
    }
  }

  /** A server that refuses a part of its start that can go is started again without it; it names one at a time. */
  async #start<Wish extends ModelWish>(
    server: OnDemandServer<Wish>,
    wish: Wish,
    prepare: () => Promise<Launch>,
    signal: AbortSignal,
    mend: (refusal: Refusal, refused: string[]) => string[] | undefined,
  ): Promise<void> {
    const { owner: name, log, polling } = this.#options
    let mended: Launch | undefined
    const launch = async () => {
      const prepared = await prepare()
      const { port, args, patience: maxAttempts } = prepared
      const ready: ServerLaunch['ready'] = async (child, output, stopped) => {
        try {
          await awaitModel(child, output, wish, { port, args, name, log, signal: stopped, maxAttempts, ...polling })
        } catch (error) {
          const refusal = hasEnded(child) && !stopped.aborted ? refusalIn(output.tail) : undefined
          const others = refusal && mend(refusal, args)
          mended = others && { ...prepared, args: others }
          throw error
        }
      }
      return { ...prepared, ready }
    }
    await server
      .ensure(wish, () => false, launch, signal)
      .catch(async (error) => {
        const next = mended
        if (!next) throw error
        await this.#start(server, wish, async () => next, signal, mend)
      })
  }

  /** It is downloaded only when the first picture is sent, and then the model runs already. */
  async #lacksProjector(llmFolder: string, wish: { model: string; modelArgs: string }): Promise<boolean> {
    const [projector] = await this.#projectorsOf(llmFolder, wish).catch(() => [])
    return projector !== undefined && !this.#llm.running?.args.includes(projector)
  }

  /** First the one that the model names, which may come from another repository, then what lies beside the model. */
  async #projectorsOf(
    llmFolder: string,
    { model, modelArgs }: { model: string; modelArgs: string },
  ): Promise<string[]> {
    const { projector } = takeOutProjector(splitParameterString(modelArgs))
    const found = await findProjectors(modelFilePath(llmFolder, model))
    try {
      if (projector) found.unshift(existingModelFile(llmFolder, projector))
    } catch {
      // Not downloaded yet, or a name that can't be one.
    }
    return found.filter((path) => !this.#unfitProjectors.has(projectorKey(model, path)))
  }

  async #ensureEmbedding(model: string, signal: AbortSignal): Promise<void> {
    const { owner, log, polling } = this.#options
    const isServed = this.#embedding.running?.wish.model === model
    const { executable, embeddingFolder, parameters, device, offload } = await this.#options.current(isServed)
    const served = this.#embedding.running?.wish
    if (served?.model === model && served.deviceId === device?.id && (await this.#embedding.isAlive(polling?.aliveMs)))
      return log.info(`Embedding server already running with model: ${model}`, owner)

    const prepare = async () => {
      const modelPath = existingModelFile(embeddingFolder, model, 'Embedding model')
      const port = (this.#embeddingPort = await findFreePort(...embeddingPorts, this.#embeddingPort))
      const flags = this.#sanitize(parameters, offload?.embedding)
      if (offload) flags.push('--ctx-size', String(TREVANE_EMBEDDING_CONTEXT_SIZE))
      const pooling = missingPooling(modelPath)
      if (pooling) flags.unshift('--pooling', pooling)
      return {
        port,
        executable,
        args: buildEmbeddingServerArgs(modelPath, port, withCpuDeviceParameters(flags, device)),
        cwd: dirname(executable),
        env: { ...embeddingThreads(), ...serverEnvironment(device, port, offload !== undefined) },
        patience: offload && OFFLOAD_PATIENCE,
      }
    }
    await this.#start(this.#embedding, { model, deviceId: device?.id }, prepare, signal, ({ parameter }, refused) =>
      withoutOurs(refused, parameter, parameters),
    )
  }

  #sanitize(parameters: string, configFile: string | undefined): string[] {
    const { owner, log } = this.#options
    const tokens = sanitizeUserLlamaCppParameters(parameters, (message) => log.warn(message, owner, true))
    const isOurs = parameters.trim() === LLAMACPP_DEFAULT_PARAMETERS
    const fitting = isOurs ? withFittingPromptCache(tokens, totalmem()) : withoutPort(tokens)
    return configFile === undefined ? fitting : withConfigFileArg(fitting, configFile)
  }
}

/** A file that was replaced is another one, whatever it is called. */
function projectorKey(model: string, path: string): string {
  const { size, mtimeMs } = statSync(path, { throwIfNoEntry: false }) ?? {}
  return JSON.stringify([model, path, size, mtimeMs])
}

/**
 * Threads wait for each other: with one on every core, a question takes a hundred times as long as soon as the computer does
 * anything else. A flag of the user's counts more than the variable.
 */
function embeddingThreads(): NodeJS.ProcessEnv {
  return { LLAMA_ARG_THREADS: String(Math.max(1, Math.floor(availableParallelism() / 2))) }
}

function serverEnvironment(
  device: InferenceDevice | undefined,
  port: number,
  isOffloading: boolean,
): NodeJS.ProcessEnv {
  return {
    ...process.env,
    // The CPU is no Vulkan device; naming it would make the build refuse the selector.
    ...(device && isCpuDevice(device) ? {} : vulkanDeviceSelectorEnv(device?.id)),
    // Builds that don't know a variable ignore it; an unknown flag would end them. And others could read the command line.
    LLAMA_API_KEY: makeServerKey(port),
    LLAMA_ARG_CORS_ORIGINS: WINDOW_ORIGIN,
    ...getModelServerEnvAdditions(isOffloading ? 'ssd-offload' : 'standard'),
  }
}
