/** The processes of the model server, one for each kind of model that is wanted. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { KSRV_MTP_GRAPH_FILE, resolveKsrvMtpLaunch } from '../../../../common/lib/chat/draftDecoding.ts'
import { KARVEX_NPU_MAX_PROMPT_LEN } from '../../../../common/lib/models/choices.ts'
import { servedModelName } from '../../../../common/lib/models/modelLibrary.ts'
import type { Model } from '../../../../common/types/models.ts'
import { findFreePort } from '../../install/freePort.ts'
import { waitForServerReadyOrThrow } from '../../install/processes/processLifecycle.ts'
import { modelIdSegments } from '../llamaCpp/modelFiles.ts'
import { OnDemandServer, type OnDemandServerOptions, type ServerLaunch } from '../onDemandServer.ts'
import { SERVER_KINDS, serverArguments, type ServerKind, type ServerWish } from './serverKinds.ts'

/**
 * `label` is left out because each server gets the one of its kind.
 */
export interface KsrvServersOptions extends Omit<OnDemandServerOptions, 'label'> {
  installRoot: string
  executable: string
  tree: string
  /**
   * Takes the name that the settings use, such as `karvexLLM`, not the kind of server. Without an
   * answer the standard folder below `installRoot` is used.
   */
  modelFolder(kind: string): string | undefined
  catalogue(): Promise<Model[]>
  environment(): Promise<NodeJS.ProcessEnv>
  /** The chat's port, before its server starts; callers know the service by it. */
  claimChatPort(): Promise<number>
  /** How long the graph of a language model may take after its server is up. */
  graphMs?: number
}

export interface EnsureOptions {
  /** Ends the load. */
  unwanted?: AbortSignal
  /** Pictures are made beside the loaded language model. */
  keepsChat?: boolean
}

const kinds = Object.keys(SERVER_KINDS) as ServerKind[]

export class KsrvServers {
  readonly #options: KsrvServersOptions
  readonly #servers: Record<ServerKind, OnDemandServer<ServerWish>>
  /** Each kind keeps its own: a port is given out once, and a range would soon be used up. */
  readonly #ports: Partial<Record<ServerKind, number>> = {}

  constructor(options: KsrvServersOptions) {
    this.#options = options
    // `label` has to come after the spread options, which are the same for all kinds.
    const server = (kind: ServerKind) => new OnDemandServer<ServerWish>({ ...options, label: SERVER_KINDS[kind].label })
    this.#servers = Object.fromEntries(kinds.map((kind) => [kind, server(kind)])) as Record<
      ServerKind,
      OnDemandServer<ServerWish>
    >
  }

  running(kind: ServerKind) {
    return this.#servers[kind].running
  }

  /**
   * Without a model, whichever one is running will do. With one, a server that runs another model
   * counts as none, so a request can't reach the wrong model.
   */
  url(kind: ServerKind, model?: string): string | null {
    const { running } = this.#servers[kind]
    return running && (model ?? running.wish.model) === running.wish.model
      ? `http://127.0.0.1:${running.port}/v3`
      : null
  }

  /** Aborted when servers of this kind are stopped. */
  stopSignal(kind: ServerKind): AbortSignal {
    return this.#servers[kind].stopSignal
  }

  /** Serves the model; a server that already does so, as its kind wants it, stays. */
  async ensure(kind: ServerKind, wish: ServerWish, options: EnsureOptions = {}): Promise<void> {
    if (kind === 'llm') return this.#ensureLlm(wish, options)
    await this.#ensure(kind, wish, options)
  }

  /**
   * Leaves the choice between keeping and starting to `OnDemandServer`, which gets a test for the
   * running server and a way to prepare a new one.
   */
  #ensure(kind: ServerKind, wish: ServerWish, { unwanted, keepsChat = false }: EnsureOptions): Promise<void> {
    // Stopping the chat belongs in this callback: done before `ensure`, it would also end the chat
    // when the image server already fits.
    const prepare = async (signal: AbortSignal) => {
      // The GPU has no room for both.
      if (kind === 'image' && !keepsChat) await this.#servers.llm.stop()
      return this.#prepare(kind, wish, signal)
    }
    // The model must agree for every kind, the rest is up to the kind. An embedding server stays
    // even when another device is wished for, while an image server restarts for another
    // resolution.
    const fits = (served: ServerWish) => served.model === wish.model && SERVER_KINDS[kind].isSame(served, wish)
    return this.#servers[kind].ensure(wish, fits, prepare, unwanted)
  }

  async #ensureLlm(wish: ServerWish, options: EnsureOptions): Promise<void> {
    const { log, owner } = this.#options
    // A model that isn't in the catalogue and a catalogue that can't be read end alike: no
    // drafting, and parsers left undefined, for which `serverArguments` puts in its defaults.
    const { toolParser, reasoningParser, enableMtp = false } = (await this.#catalogueEntry(wish.model)) ?? {}
    const folder = this.#modelFolder('llm', wish.model)
    const { draftModelPath, stale } = resolveKsrvMtpLaunch({
      enableMtp,
      deviceId: wish.device,
      folderExists: existsSync(folder),
      mtpGraphExists: existsSync(join(folder, KSRV_MTP_GRAPH_FILE)),
    })
    if (stale)
      log.info(
        `${wish.model} supports MTP but ${KSRV_MTP_GRAPH_FILE} is missing from the downloaded snapshot. Delete the model in Model management and download it again to pick up the graph.`,
        owner,
      )
    // Only a note. The start goes on, and `npuPromptLen` settles the length when the arguments are
    // built.
    if (wish.device.startsWith('NPU') && (wish.contextSize ?? 0) > KARVEX_NPU_MAX_PROMPT_LEN)
      log.info(`Context size ${wish.contextSize} exceeds what an NPU is started with`, owner)
    // What was found here is spread last and replaces what the caller put into the wish, even with
    // undefined. A draft path that differs from the running server's makes that server unfit;
    // `isStale` isn't compared.
    await this.#ensure('llm', { ...wish, toolParser, reasoningParser, draftModelPath, isStale: stale }, options)
  }

  async stop(...which: ServerKind[]): Promise<void> {
    // No arguments means all kinds, so spreading an empty list into this call stops everything.
    await Promise.all((which.length > 0 ? which : kinds).map((kind) => this.#servers[kind].stop()))
  }

  async #catalogueEntry(model: string): Promise<Model | undefined> {
    try {
      // The `await` has to stay inside the `try`; a returned promise would carry its rejection
      // past the `catch`.
      return (await this.#options.catalogue()).find(({ name }) => name === model)
    } catch (error) {
      this.#options.log.warn(
        `Nothing is known about ${model}, so it runs with the usual parsers: ${error}`,
        this.#options.owner,
      )
    }
  }

  /**
   * For embeddings a folder `/m` from the settings gives `/m/karvex`; without one it is
   * `models/LLM/embedding/karvex` in the installation.
   */
  #repository(kind: ServerKind): string {
    const { setting, standard, below } = SERVER_KINDS[kind].folder
    const folder = this.#options.modelFolder(setting) ?? join(this.#options.installRoot, 'models', ...standard)
    return below ? join(folder, below) : folder
  }

  /**
   * A language model lies in one folder, named as it is served. For other kinds the segments `o`,
   * `m` and `x` give `o---m/x`; a single segment falls back to the served name.
   */
  #modelFolder(kind: ServerKind, model: string): string {
    const [owner, repository, ...below] = modelIdSegments(model)
    return join(
      this.#repository(kind),
      kind === 'llm' || !repository ? servedModelName(model) : `${owner}---${repository}`,
      ...(kind === 'llm' ? [] : below),
    )
  }

  async #prepare(kind: ServerKind, wish: ServerWish, signal: AbortSignal): Promise<ServerLaunch> {
    const { executable, tree, environment, claimChatPort } = this.#options
    const { ports, missing } = SERVER_KINDS[kind]
    if (kind === 'image' && wish.device.startsWith('NPU') && !wish.resolution)
      throw new Error('KSRV image generation on NPU requires a static resolution but none was provided')
    const folder = this.#modelFolder(kind, wish.model)
    // Language and image models have no `missing` name, so their servers start even when the
    // folder isn't there yet.
    if (missing && !existsSync(folder)) throw new Error(`${missing} model directory not found: ${folder}`)
    const env = await environment()
    // A start that was called off while the environment was being gathered ends here, before it
    // takes a port.
    signal.throwIfAborted()
    // The port of the last start goes along, so that a restart can ask for the same one again
    // instead of using up the range.
    const port = ports ? await findFreePort(...ports, this.#ports[kind]) : await claimChatPort()
    this.#ports[kind] = port
    return {
      port,
      executable,
      args: serverArguments(kind, wish, port, this.#repository(kind)),
      cwd: tree,
      env,
      ready: (child, _, stopped) => this.#awaitReady(kind, wish, port, child, stopped),
    }
  }

  async #awaitReady(
    kind: ServerKind,
    wish: ServerWish,
    port: number,
    child: Parameters<ServerLaunch['ready']>[0],
    signal: AbortSignal,
  ): Promise<void> {
    const { owner, log, graphMs = 60_000 } = this.#options
    const wait = { name: owner, log, captureExitDiagnostics: true }
    const address = `http://127.0.0.1:${port}/v2`
    const maxAttempts = SERVER_KINDS[kind].patience
    // A failure here is always passed on, unlike that of the second wait below, which may end in a
    // mere warning.
    await waitForServerReadyOrThrow(`${address}/health/ready`, child, { ...wait, maxAttempts, signal })
    if (kind !== 'llm') return
    // The server is up before its model can write; a question in between would be refused.
    const name = servedModelName(wish.model)
    // The clock starts only once the server is up, so a slow start takes nothing from the time for
    // the graph.
    const patience = AbortSignal.timeout(graphMs)
    try {
      const either = AbortSignal.any([signal, patience])
      await waitForServerReadyOrThrow(`${address}/models/${name}/ready`, child, { ...wait, signal: either })
    } catch (error) {
      // Only a wait that ran out of time is forgiven, and the server then counts as ready. A stop,
      // or a failure before the time was up, still fails the start, even if the time has run out
      // by then as well.
      if (!patience.aborted || signal.aborted) throw error
      log.warn(`KSRV graph readiness probe for "${name}" did not confirm within budget: ${error}`, owner)
    }
  }
}
