/**
 * The backend for models in the maker's own format. What it installs is one program, the model server KSRV, which serves
 * language, embedding, transcription, speech and image models. `start` launches nothing; `running` means that a server can
 * be launched when a caller names a model (`ksrvServers.ts`).
 */
import { existsSync, readFileSync } from 'node:fs'
import { chmod, mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { BACKENDS } from '../../../../common/lib/backends.ts'
import { BackendVersionSchema } from '../../../../common/types/services.ts'
import type {
  ApiServiceInformation,
  BackendStatus,
  BackendVersionWire,
  InferenceDevice,
  ServiceSettings,
} from '../../../../common/types/services.ts'
import { findFreePort } from '../../install/freePort.ts'
import { resolvePackageList } from '../../install/linuxPackages.ts'
import { modelServerStorage } from '../../install/outsideAddresses.ts'
import { createPackageInstaller } from '../../install/packageInstaller.ts'
import { spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'
import type { ProcessSignature } from '../../install/processes/staleProcesses.ts'
import { installBackend } from '../../install/python/environments.ts'
import type { UvTools } from '../../install/python/uv.ts'
import { removeTree } from '../../install/tools.ts'
import { notInstalled, selectOnly, type ApiService, type BackendHost } from '../apiService.ts'
import { installRelease, move, restoreInterruptedReplacement } from '../installRelease.ts'
import { OnDemandService } from '../onDemandService.ts'
import type { InstallationStep } from '../recordInstallation.ts'
import { AUTO_DEVICE, chooseDevices, findDevices } from './devices.ts'
import { downloadKsrv } from './downloads.ts'
import { inPlaceOfInherited, ksrvEnvironment } from './environment.ts'
import { KsrvServers, type EnsureOptions, type KsrvServersOptions } from './ksrvServers.ts'
import { createKsrvRuntime } from './linuxRuntime.ts'
import type { ServerKind, ServerWish } from './serverKinds.ts'

/**
 * The folder below the install root that holds the server's tree, its archive and the version
 * marker. It also names the Python project that detects the devices.
 */
const PROJECT = BACKENDS['karvex-backend'].folder
const LINUX_PACKAGES = [
  'python3',
  'python3-venv',
  'libtbb12',
  'libhwloc15',
  'libgomp1',
  'libnuma1',
  'ocl-icd-libopencl1',
]
/** Releases name these differently; the first that apt knows is taken. */
const LINUX_ALTERNATIVES = [
  ['libfuse2t64', 'libfuse2'],
  ['libpython3.12t64', 'libpython3.12', 'python3.12', 'python3.12-minimal'],
]
/**
 * An installation without a known version writes a marker that lacks one. Such a marker fails
 * here, and the program itself is asked instead.
 */
const MarkerSchema = BackendVersionSchema.extend({ version: z.string().min(1) })

function ksrvExecutable(installRoot: string): string {
  const tree = join(installRoot, PROJECT, 'ksrv')
  return process.platform === 'win32' ? join(tree, 'ksrv.exe') : join(tree, 'bin', 'ksrv')
}

/** Its builds are for these systems, and only some builds of this application know where to get them. */
export function canRunKarvex({ installRoot }: BackendHost): boolean {
  // Without an address to download from, a server that is already on disk is enough to offer the
  // backend.
  const hasBuild = ['win32', 'linux'].includes(process.platform) && process.arch === 'x64'
  return hasBuild && (modelServerStorage() !== '' || existsSync(ksrvExecutable(installRoot)))
}

/**
 * Every request for a model, of whatever kind, goes through `#serve`, which checks the
 * installation, waits for the devices, sees to the Linux packages and then hands a wish to
 * `KsrvServers`. That class owns the processes and decides whether a running one fits. This one
 * keeps what the wishes are made of: the chosen devices, the cache precision and the release to
 * install.
 */
export class KarvexBackendService extends OnDemandService implements ApiService {
  readonly name = 'karvex-backend'
  protected readonly product = 'Karvex Model Server'
  devices: InferenceDevice[] = [AUTO_DEVICE]
  sttDevices: InferenceDevice[] = [AUTO_DEVICE]

  readonly #serviceFolder: string
  readonly #tree: string
  readonly #executable: string
  readonly #uv: UvTools
  readonly #runtime: ReturnType<typeof createKsrvRuntime>
  readonly #servers: KsrvServers
  readonly #packages: ReturnType<typeof createPackageInstaller>
  /**
   * The release to install next, which may differ from `#installedVersion`. It starts as the
   * bundled one, and settings replace parts of it.
   */
  #release: Partial<BackendVersionWire>
  /**
   * Empty means that the server's own default applies.
   */
  #kvCachePrecision = ''
  #installedVersion: BackendVersionWire | undefined
  /**
   * The latest detection, kept so that a start can wait for it, whether it still runs or has long
   * ended.
   */
  #detection: Promise<void> | undefined

  constructor(port: number, host: BackendHost, { graphMs }: Pick<KsrvServersOptions, 'graphMs'> = {}) {
    super(port, host)
    const { installRoot, toolsDir, log, isSharedInstall, settings } = host
    this.#serviceFolder = join(installRoot, PROJECT)
    this.#tree = join(this.#serviceFolder, 'ksrv')
    this.#executable = ksrvExecutable(installRoot)
    this.#uv = { root: installRoot, tools: toolsDir, log, isSharedInstall }
    this.#runtime = createKsrvRuntime({
      tree: this.#tree,
      executable: this.#executable,
      uv: this.#uv,
      source: this.name,
    })
    this.#packages = createPackageInstaller({
      product: 'Karvex',
      source: this.name,
      log,
      // Looked up at each question and not bound once, so that a host whose `askUser` is replaced
      // later is asked through the new one.
      ask: (question) => host.askUser(question),
    })
    this.#servers = new KsrvServers({
      owner: this.name,
      leftoversGone: host.leftoversGone,
      log,
      installRoot,
      executable: this.#executable,
      tree: this.#tree,
      modelFolder: host.modelFolder,
      // The catalogue and the environment are passed as functions, so that both reflect the
      // settings, variables and libraries of the moment they are needed and not those at
      // construction.
      catalogue: () => host.versions.resolveModels(settings),
      environment: () => this.#environment(),
      // The port can change when a chat server is launched. Storing it in `this.port` is what
      // makes `baseUrl`, built anew at each read, lead to the new server.
      claimChatPort: async () => {
        this.port = await findFreePort(29000, 29099, this.port)
        return this.port
      },
      graphMs,
    })
    // Has to come before the executable is looked for: a replacement that was cut short may have
    // left the tree out of its place, and a working installation would then count as missing.
    restoreInterruptedReplacement(this.#tree)
    this.#release = host.versions.getBundledBackendVersionSync(this.name) ?? {}
    this.isSetUp = existsSync(this.#executable)
    this.currentStatus = this.isSetUp ? 'notYetStarted' : 'notInstalled'
    // A constructor can't wait for this. It handles its own failures, and the status is updated
    // again once the version is known.
    void this.#readInstalledVersion()
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${this.port}/v3`
  }

  /**
   * Looks at the disk each time, whereas `isSetUp` holds what was found at construction or after
   * the last installation or removal.
   */
  async serviceIsSetUp(): Promise<boolean> {
    return existsSync(this.#executable)
  }

  orphanSignatures(): ProcessSignature[] {
    return [[this.#executable]]
  }

  get_info(): ApiServiceInformation {
    // Read from the wish that the running chat server was launched with, so it describes that
    // server and not the latest settings. Without one, nothing is armed and no model is stale.
    const { draftModelPath, isStale, model } = this.#servers.running('llm')?.wish ?? {}
    return {
      serviceName: this.name,
      ...this.plainInformation(),
      sttDevices: this.sttDevices,
      ...(this.#installedVersion && { installedVersion: this.#installedVersion }),
      ksrvMtpArmed: draftModelPath !== undefined,
      ...(isStale && { ksrvMtpStaleModel: model }),
    }
  }

  llmServerArgs(): string[] | undefined {
    return this.#servers.running('llm')?.args
  }

  async updateSettings({ version, releaseTag, ksrvKvCachePrecision }: ServiceSettings): Promise<void> {
    // An empty tag clears the one that was set, while an absent tag leaves it alone. The object is
    // replaced and never changed in place, because a running installation holds on to the one it
    // began with.
    if (releaseTag !== undefined) this.#release = { ...this.#release, releaseTag: releaseTag || undefined }
    if (version) this.#release = { ...this.#release, version }
    // Settings can arrive with the precision unchanged; going on would stop a chat server for
    // nothing.
    if (ksrvKvCachePrecision === undefined || ksrvKvCachePrecision === this.#kvCachePrecision) return
    this.#kvCachePrecision = ksrvKvCachePrecision
    this.info(`applied new KSRV kv_cache_precision: '${ksrvKvCachePrecision || '(default)'}'`)
    // It is one of the flags that the server runs with.
    if (this.#servers.running('llm')) await this.stopChatServers()
  }

  /**
   * The promise is stored before anything is awaited, so a start that comes right after waits for
   * this detection and not for an older one.
   */
  detectDevices(): Promise<void> {
    this.#detection = this.#listDevices()
    return this.#detection
  }

  async #listDevices(): Promise<void> {
    // Stays the result when there is no executable or when detection fails. A failure is logged
    // and not passed on, so that models can still start on the automatic choice.
    let found = { devices: [AUTO_DEVICE], sttDevices: [AUTO_DEVICE] }
    try {
      if (existsSync(this.#executable)) {
        const devices = await findDevices({
          service: this.name,
          serviceFolder: this.#serviceFolder,
          executable: this.#executable,
          tree: this.#tree,
          serverEnvironment: () => this.#environment(),
          log: this.host.log,
        })
        found = await chooseDevices(devices, this.name, this.host)
      }
    } catch (error) {
      this.host.log.error(`Failed to detect devices: ${error}`, this.name)
    }
    // Sets `devices` and `sttDevices` together, so that no status shows one list from this
    // detection and the other from the last.
    Object.assign(this, found)
    this.updateStatus()
  }

  async selectSttDevice(deviceId: string): Promise<void> {
    if (!this.sttDevices.some(({ id }) => id === deviceId)) return
    this.sttDevices = selectOnly(this.sttDevices, deviceId)
    this.updateStatus()
    const served = this.#servers.running('transcription')
    // Asks for the same model again. The wish now names the new device, so the server is replaced;
    // if the device is the one it already has, the server stays.
    if (served) await this.startTranscriptionServer(served.wish.model)
  }

  protected async *installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep> {
    const { log, betweenTurns } = this.host
    // Held for the whole installation: settings that change meanwhile must not make the marker
    // name another release than the one downloaded.
    const release = this.#release
    const archive = join(this.#serviceFolder, process.platform === 'win32' ? 'ksrv.zip' : 'ksrv.tar.gz')
    try {
      yield { step: 'start', message: 'starting to set up Karvex Model Server' }
      await mkdir(this.#serviceFolder, { recursive: true })
      if (process.platform === 'linux') {
        yield { step: 'linux dependencies', message: 'checking and installing Ubuntu runtime dependencies for Karvex' }
        // Comes before the download, so whoever refuses the packages hasn't waited for an archive
        // that is of no use.
        await this.#ensureLinuxPackages()
        yield { step: 'linux dependencies', message: 'linux dependency check complete' }
      }
      yield* installRelease({
        name: 'Karvex Model Server',
        download: (options) => downloadKsrv({ ...options, release, archive, log, source: this.name }),
        archive,
        tree: this.#tree,
        log,
        source: this.name,
        stopped,
        arrange: (unpacked) => arrangeKsrv(unpacked, this.#tree, this.#executable),
        // Only the exchange of the trees waits for a moment between turns. Servers are stopped
        // inside it and not earlier, so a download that fails leaves the running model alone.
        whileUnused: (replace) =>
          betweenTurns(async () => {
            // Windows can't replace a program that runs.
            await this.#servers.stop()
            await replace()
          }, stopped),
      })
      // What was worked out about libraries and Python belonged to the tree that has just been
      // replaced.
      this.#runtime.forget()
      // Written only once the new tree is in place. A failure here doesn't undo the installation;
      // the marker just spares asking the program for its version.
      await writeFile(this.#marker, JSON.stringify(release)).catch((error) =>
        log.warn(`Failed to write Karvex version marker: ${error}`, this.name),
      )
      yield { step: 'install python', message: 'installing Karvex Python environment for device detection' }
      // The server runs without this environment, which serves detection only, so its failure is a
      // warning and the installation still succeeds.
      await installBackend({ ...this.#uv, signal: stopped }, PROJECT).catch((error) =>
        log.warn(
          `Failed to install Karvex Python environment: ${error}. Device detection will use fallback method.`,
          this.name,
        ),
      )
      yield { step: 'install python', message: 'python environment setup complete' }
    } finally {
      // Runs after a success, a failure and a stop alike. What counts is the disk: a failed update
      // may well leave the earlier server usable.
      this.isSetUp = existsSync(this.#executable)
      await this.#readInstalledVersion()
    }
  }

  override async start(): Promise<BackendStatus> {
    // In this mode the status stays as it was, and nothing is reported as running.
    if (this.host.settings.productMode !== 'voridu') return super.start()
    this.info('Skipping Karvex start in VORIDU mode')
    return this.currentStatus
  }

  protected stopServers(): Promise<void> {
    return this.#servers.stop()
  }

  async uninstall(): Promise<void> {
    // Servers run from the tree that is about to be removed, so they have to end first. Only that
    // tree goes; the models, the marker and the Python environment stay. The leftover marker does
    // no harm, as no version is read without an executable.
    await this.stop()
    this.info('removing Karvex Model Server directory')
    await removeTree(this.#tree, this.host.log, this.name)
    this.info('removed Karvex Model Server directory')
    this.isSetUp = false
    this.#installedVersion = undefined
    this.#runtime.forget()
    this.setStatus('notInstalled')
  }

  async ensureBackendReadiness(
    llmModelName: string,
    embeddingModelName?: string,
    contextSize?: number,
    _modelArgs?: string,
    unwanted?: AbortSignal,
  ): Promise<void> {
    try {
      // Put together before anything is awaited, so a precision that changes while the model loads
      // applies from the next call on.
      const wish = { contextSize, kvCachePrecision: this.#kvCachePrecision }
      // The embedding server follows only once the chat model is ready; if the chat fails, it
      // isn't tried.
      await this.#serve('llm', llmModelName, { unwanted }, wish)
      if (embeddingModelName) await this.#serve('embedding', embeddingModelName, { unwanted })
    } finally {
      // After a failure too, since the server that ran before may be gone by then.
      this.updateStatus()
    }
  }

  ensureEmbeddingServerReady(embeddingModelName: string): Promise<void> {
    return this.#serve('embedding', embeddingModelName)
  }

  getEmbeddingServerUrl(embeddingModelName?: string): string | null {
    return this.#servers.url('embedding', embeddingModelName)
  }

  startTranscriptionServer(modelName: string): Promise<void> {
    return this.#serve('transcription', modelName)
  }

  stopTranscriptionServer(): Promise<void> {
    return this.#servers.stop('transcription')
  }

  getTranscriptionServerUrl(): string | null {
    return this.#servers.url('transcription')
  }

  startSpeechServer(modelName: string): Promise<void> {
    return this.#serve('speech', modelName)
  }

  stopSpeechServer(): Promise<void> {
    return this.#servers.stop('speech')
  }

  getSpeechServerUrl(): string | null {
    return this.#servers.url('speech')
  }

  /** The model that chats leaves the GPU first, unless the user keeps models loaded. */
  startImageServer(modelName: string, keepModelsLoaded = false, resolution?: string): Promise<void> {
    return this.#serve('image', modelName, { keepsChat: keepModelsLoaded }, { resolution })
  }

  stopImageServer(): Promise<void> {
    return this.#servers.stop('image')
  }

  getImageServerUrl(): string | null {
    return this.#servers.url('image')
  }

  async stopChatServers(): Promise<void> {
    // Embeddings serve the chat and end with it. Transcription, speech and image servers go on.
    await this.#servers.stop('llm', 'embedding')
    this.updateStatus()
  }

  /**
   * The order matters. The stop signal is taken before the first wait, so a stop during detection
   * or during the question about packages still cancels the start. The installation is checked
   * next, so that nobody is asked about packages for a server that isn't there.
   */
  async #serve(
    kind: ServerKind,
    model: string,
    { unwanted, keepsChat }: EnsureOptions = {},
    { resolution, ...wish }: Partial<ServerWish> = {},
  ): Promise<void> {
    // From here on: whoever stops the server doesn't want one that starts a moment later.
    const stopped = this.#servers.stopSignal(kind)
    if (!existsSync(this.#executable)) throw notInstalled('Karvex')
    // Until it has ended nobody knows the user's device.
    await (this.#detection ?? this.detectDevices())
    // Programs for speech have always gone without them; a server that runs shows that all is there.
    if (kind !== 'speech' && this.#servers.running(kind)?.wish.model !== model) await this.#ensureLinuxPackages()
    // Transcription has a device of its own; all other kinds share the general choice. If nothing
    // is selected, the server gets the automatic device.
    const devices = kind === 'transcription' ? this.sttDevices : this.devices
    const device = devices.find(({ selected }) => selected)?.id ?? AUTO_DEVICE.id
    // With the device 'NPU' and '512x512' the wish carries the resolution, so another size asks
    // for another server. With 'GPU' it is left out, and sizes make no difference. Either signal,
    // the caller's or that of a stop, ends the start.
    await this.#servers.ensure(
      kind,
      // Elsewhere one server makes pictures of any size.
      { ...wish, model, device, ...(device.startsWith('NPU') && { resolution }) },
      { keepsChat, unwanted: unwanted ? AbortSignal.any([stopped, unwanted]) : stopped },
    )
  }

  /**
   * Shared by the installation and by `#serve`, so starting a model can also bring up the
   * question. The message is the error that a refusal ends in.
   */
  #ensureLinuxPackages(): Promise<void> {
    return this.#packages.ensure(
      () => resolvePackageList(LINUX_ALTERNATIVES, LINUX_PACKAGES),
      'Karvex setup canceled: Linux dependencies were not installed',
    )
  }

  /**
   * Built anew for each use from the variables of the application at that moment, together with
   * what the runtime has found for this tree.
   */
  async #environment(): Promise<NodeJS.ProcessEnv> {
    const { platform, env: inherited } = process
    return ksrvEnvironment({
      platform,
      inherited,
      tree: this.#tree,
      exists: existsSync,
      ...(await this.#runtime.resolve()),
    })
  }

  /**
   * Lies beside the tree and not in it, so exchanging or removing the tree doesn't touch it.
   */
  get #marker(): string {
    return join(this.#serviceFolder, 'installed-version.json')
  }

  /**
   * The executable decides first, so a marker left from a removed server gives no version. Then
   * the marker is read, which also knows the release tag, and only if that fails is the program
   * run, which yields the version alone.
   */
  async getInstalledVersion(): Promise<BackendVersionWire | undefined> {
    if (!existsSync(this.#executable)) return undefined
    try {
      return MarkerSchema.parse(JSON.parse(readFileSync(this.#marker, 'utf8')))
    } catch (error) {
      // A missing marker is nothing unusual and goes unmentioned; only one that is there but can't
      // be read is worth a warning.
      if (existsSync(this.#marker)) this.host.log.warn(`Failed to read Karvex version marker: ${error}`, this.name)
    }
    try {
      // The variables are laid over the application's own, so those that must not reach the
      // program have to be named as undefined and not just left out.
      const env = inPlaceOfInherited(await this.#environment())
      const text = await spawnProcessAsync(this.#executable, ['--version'], { env, timeoutMs: 5000 })
      // From 'Karvex backend 1.2.3rc1' this takes '1.2.3rc1'. Text of another form gives no match
      // and so no version.
      const [, version] = /Karvex backend\s+([\d.]+(?:rc\d+)?)/.exec(text) ?? []
      return version ? { version } : undefined
    } catch (error) {
      this.host.log.error(`failed to get installed Karvex version: ${error}`, this.name)
    }
  }

  async #readInstalledVersion(): Promise<void> {
    this.#installedVersion = await this.getInstalledVersion()
    this.updateStatus()
  }
}

/** Some archives hold everything in one folder, and some lose the right to run the program. */
async function arrangeKsrv(unpacked: string, tree: string, executable: string): Promise<void> {
  const entries = await readdir(unpacked, { withFileTypes: true })
  // An archive with nothing but one folder is lifted by a level. The folder can't take its
  // parent's place directly, so it moves out to `.inner`, the emptied parent is removed, and it
  // then moves back under the parent's name.
  if (entries.length === 1 && entries[0]!.isDirectory()) {
    const inner = `${unpacked}.inner`
    // An earlier attempt that was cut short may have left this folder, which would be in the way
    // of the move.
    await rm(inner, { recursive: true, force: true })
    await move(join(unpacked, entries[0]!.name), inner)
    await rm(unpacked, { recursive: true })
    await move(inner, unpacked)
  }
  // The same place inside the unpacked folder: with the tree `/a/ksrv`, the program
  // `/a/ksrv/bin/ksrv` is looked for at `bin/ksrv` below `unpacked`. So an archive without it is
  // turned down without touching the tree.
  const program = executable.replace(tree, unpacked)
  if (!existsSync(program)) throw new Error('The archive holds no model server')
  if (process.platform !== 'win32') await chmod(program, 0o755)
}
