/**
 * The backend for GGUF models: what of llama.cpp is installed, on which device it runs, with which flags. `start`
 * launches nothing; `running` means that a server can be launched when a caller names a model (`modelServers.ts`).
 */
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { BACKENDS } from '../../../../common/lib/backends.ts'
import { llamaCppBuildVariants } from '../../../../common/types/services.ts'
import type {
  ApiServiceInformation,
  BackendStatus,
  BackendVersionWire,
  InferenceDevice,
  InstalledBackendVersion,
  LlamaCppBuildVariant,
  LoadedModel,
  ServiceSettings,
} from '../../../../common/types/services.ts'
import type { ProcessSignature } from '../../install/processes/staleProcesses.ts'
import { removeTree } from '../../install/tools.ts'
import { notInstalled, type ApiService, type BackendHost } from '../apiService.ts'
import { installRelease, restoreInterruptedReplacement } from '../installRelease.ts'
import { OnDemandService } from '../onDemandService.ts'
import type { InstallationStep } from '../recordInstallation.ts'
import { detectDevices } from './devices.ts'
import { modelFilePath } from './modelFiles.ts'
import { ModelServers, type ModelServersOptions } from './modelServers.ts'
import { createOffloadBuild, type OffloadEffects } from './offloadBuild.ts'
import { LLAMACPP_DEFAULT_PARAMETERS } from './parameters.ts'
import { probeInstalledVersion } from './probes.ts'
import { downloadLlamaCpp, flatten, releaseAddress } from './releases.ts'
import {
  archiveFormat,
  computeVariantArtifactsReady,
  getActiveLlamaCppExePath,
  getLlamaCppDirForVariant,
  getZipPathForVariant,
} from './variants.ts'

/**
 * Statuses that `#readSetUpFlags` leaves alone when the active build has vanished: an
 * installation, a start or a running service knows more than the disk does.
 */
const unlessBusy: BackendStatus[] = ['installing', 'running', 'starting']

/**
 * Joins three parts: `ModelServers` runs the processes, `#offload` handles what only the
 * `ssd-offload` build needs, and this class keeps the settings both depend on. Those settings are
 * handed over through the `current` callback when it is called, so a change of build, parameters
 * or device needs no new `ModelServers`. Whether a build is installed is taken from the disk.
 */
export class LlamaCppBackendService extends OnDemandService implements ApiService {
  readonly name = 'llamacpp-backend'
  protected readonly product = 'LlamaCPP service'
  /**
   * Stands in until a detection has ended, so that one entry is selected from the beginning.
   */
  devices: InferenceDevice[] = [{ id: '0', name: 'Auto select device', selected: true }]

  readonly #serviceFolder: string
  readonly #servers: ModelServers
  #loadedModels: Record<string, LoadedModel> = {}
  /**
   * Read only when the standard build is installed; a change doesn't touch what is already on the
   * disk.
   */
  #version = 'b7278'
  #parameters = LLAMACPP_DEFAULT_PARAMETERS
  /** Known only once the window has told it; every launch of the application begins with the standard build. */
  #variant: LlamaCppBuildVariant = 'standard'
  /**
   * Filled in the background by probes, so it can lag behind the disk in both directions;
   * `get_info` therefore checks each build again.
   */
  #installedVersions: Partial<Record<LlamaCppBuildVariant, BackendVersionWire>> = {}
  /** Until it has ended nobody knows the user's device, and a model would load on another one. */
  #detection: Promise<void> | undefined
  readonly #offload: ReturnType<typeof createOffloadBuild>
  /** An outdated build of the partner's is replaced once in a run of the application. */
  #hasLookedForOffloadUpdate = false

  constructor(
    port: number,
    host: BackendHost,
    polling?: ModelServersOptions['polling'],
    offloadEffects?: OffloadEffects,
  ) {
    super(port, host)
    this.#serviceFolder = join(host.installRoot, BACKENDS['llamacpp-backend'].folder)
    this.#offload = createOffloadBuild(this.#serviceFolder, this.name, host.log, offloadEffects)
    this.#servers = new ModelServers({
      owner: this.name,
      leftoversGone: host.leftoversGone,
      log: host.log,
      polling,
      // Without a remembered detection `isServed` decides: true goes on with `devices` as they
      // are, false detects first. The fields are read after the wait, so they include the device
      // just found and the build that is active by then.
      current: async (isServed) => {
        await (this.#detection ?? (isServed ? undefined : this.detectDevices()))
        return {
          executable: this.#executable(this.#variant),
          llmFolder: this.#llmFolder(),
          embeddingFolder: join(
            host.modelFolder('embedding') ?? join(host.installRoot, 'models', 'LLM', 'embedding'),
            'llamaCPP',
          ),
          parameters: this.#parameters,
          device: this.devices.find(({ selected }) => selected),
          ...(this.#variant === 'ssd-offload' && { offload: this.#offload.configs }),
        }
      },
      onLlmPort: (llmPort) => this.updatePort(llmPort),
      // The record is replaced and not changed in place, so information that was handed out
      // earlier keeps its contents.
      onLlmLoaded: (name, model) => {
        this.#loadedModels = { ...this.#loadedModels, [name]: model }
        this.updateStatus()
      },
    })
    // Has to come before `#readSetUpFlags`, which would otherwise judge a build by a tree that is
    // still half replaced.
    for (const variant of llamaCppBuildVariants) restoreInterruptedReplacement(this.#tree(variant))
    this.#readSetUpFlags()
    this.info(`Service ${this.name} isSetUp: ${this.isSetUp}`)
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${this.port}`
  }

  updatePort(port: number): void {
    this.port = port
    this.updateStatus()
  }

  /** A leftover may belong to the build that was active in the earlier run. */
  orphanSignatures(): ProcessSignature[] {
    return llamaCppBuildVariants.map((variant) => [this.#executable(variant)])
  }

  /**
   * Versions are left out, not sent as undefined, while a build is absent or its probe hasn't
   * ended. `installedVersion` follows the active build; the two flags and versions below it
   * describe both builds whichever is active.
   */
  get_info(): ApiServiceInformation {
    // A probe can end after its build was removed.
    const versionOf = (variant: LlamaCppBuildVariant) =>
      this.#isReady(variant) ? this.#installedVersions[variant] : undefined
    const [active, standard, ssdOffload] = [versionOf(this.#variant), versionOf('standard'), versionOf('ssd-offload')]
    return {
      serviceName: this.name,
      ...this.plainInformation(),
      loadedModels: this.#loadedModels,
      ...(this.#variant === 'ssd-offload' && { llamaCppSsdOffloadConfigPath: this.#offload.configs.llm }),
      ...(active && { installedVersion: active }),
      llamaCppStandardArtifactReady: this.#isReady('standard'),
      llamaCppTrevaneArtifactReady: this.#isReady('ssd-offload'),
      ...(standard && { llamaCppStandardInstalledVersion: standard }),
      ...(ssdOffload && { llamaCppTrevaneInstalledVersion: ssdOffload }),
    }
  }

  /** True for either build: the user's choice between them comes only after the automatic start. */
  async serviceIsSetUp(): Promise<boolean> {
    return llamaCppBuildVariants.some((variant) => this.#isReady(variant))
  }

  /**
   * Probes anew and doesn't use `#installedVersions`, which may still be empty shortly after the
   * launch.
   */
  async getInstalledVersion(): Promise<InstalledBackendVersion | undefined> {
    return this.isSetUp ? this.#probeVersion(this.#variant) : undefined
  }

  /**
   * Fields that are absent keep their earlier value. The variant has to be settled before the
   * flags are read, since `isSetUp` speaks of the active build only.
   */
  async updateSettings({ version, llamaCppParameters, llamaCppBuildVariant }: ServiceSettings): Promise<void> {
    if (version) {
      this.#version = version
      this.info(`applied new LlamaCPP version ${version}`)
    }
    // Tests the type and not for truth, so an empty text counts and removes all parameters,
    // whereas an empty version is ignored.
    if (typeof llamaCppParameters === 'string') {
      this.#parameters = llamaCppParameters
      this.info('applied new LlamaCPP startup parameters')
    }
    if (
      llamaCppBuildVariant &&
      llamaCppBuildVariants.includes(llamaCppBuildVariant) &&
      llamaCppBuildVariant !== this.#variant
    ) {
      // Set before the servers are stopped, so a launch that asks `current` in the meantime
      // already gets the new executable.
      this.#variant = llamaCppBuildVariant
      this.info(`applied new LlamaCPP build variant: ${llamaCppBuildVariant}`)
      // They run the other build's executable.
      await this.#servers.stop()
    }
    this.#readSetUpFlags()
    if (this.#variant !== 'ssd-offload') return
    await this.#offload.prepareConfigs()
    if (this.#hasLookedForOffloadUpdate) return
    // Set before the update begins and not after it, so a second change of settings meanwhile
    // doesn't begin another. It also stays set when the update finds nothing to do.
    this.#hasLookedForOffloadUpdate = true
    void this.#updateOffloadBuild()
  }

  /**
   * Runs in the background, so applying settings doesn't wait for a download. `setUpInProgress` is
   * tested last because an installation may have begun while `isOutdated` was awaited.
   */
  async #updateOffloadBuild(): Promise<void> {
    // Whoever installs it meanwhile brings the new one.
    if (!this.isSetUp || !(await this.#offload.isOutdated()) || this.setUpInProgress) return
    // Noted beforehand, because the steps of the set-up can change the status and the start at the
    // end depends on how it was.
    const wasRunning = this.currentStatus === 'running'
    // While this is set, `#requireInstalled` still refuses a load without the program, but doesn't
    // turn the status to `notInstalled`.
    this.setUpInProgress = true
    try {
      for await (const { debugMessage } of this.set_up()) this.info(`Nimbrel update: ${debugMessage}`)
    } finally {
      this.setUpInProgress = false
    }
    if (wasRunning && this.isSetUp) await this.start()
  }

  /**
   * Keeps the promise and not just its result, so a load that comes during the detection waits for
   * the same one. Another call starts afresh and takes its place.
   */
  detectDevices(): Promise<void> {
    this.#detection = this.#listDevices()
    return this.#detection
  }

  async #listDevices(): Promise<void> {
    // Asks the executable of the active build, so the list belongs to the variant chosen at this
    // moment.
    const { devices, isCertain } = await detectDevices(this.#executable(this.#variant), this.name, this.host)
    this.devices = devices
    // The next model that is loaded asks again.
    if (!isCertain) this.#detection = undefined
    this.updateStatus()
  }

  /**
   * Yields its progress step by step. Both builds share the unpacking and the replacement; they
   * differ in where the archive comes from and in the Windows service that only `ssd-offload`
   * configures at the end.
   */
  protected async *installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep> {
    // Held for the whole run: if the user switches builds during a download, archive, tree and
    // later steps still belong to the same one.
    const variant = this.#variant
    try {
      yield { step: 'start', message: 'starting to set up LlamaCPP service' }
      await mkdir(this.#serviceFolder, { recursive: true })
      const isOffload = variant === 'ssd-offload'
      const address = isOffload ? this.#offload.requirePackage() : releaseAddress(this.#version, archiveFormat)
      if (isOffload) await this.#offload.prepareConfigs()
      const archive = getZipPathForVariant(this.#serviceFolder, variant)
      yield* installRelease({
        name: 'LlamaCPP',
        download: (options) =>
          isOffload ? this.#offload.download(address, archive, options) : downloadLlamaCpp(address, archive, options),
        archive,
        arrange: flatten,
        tree: this.#tree(variant),
        log: this.host.log,
        source: this.name,
        stopped,
        // Download and unpacking may take long and leave the old build usable; only the exchange
        // itself has to wait for a gap between turns.
        whileUnused: (replace) =>
          this.host.betweenTurns(async () => {
            // Windows can't replace a program that runs.
            await this.#servers.stop()
            // Limited to the runtime from the tree being replaced, whereas `uninstall` calls this
            // without a limit.
            if (isOffload) await this.#offload.stopRuntime([this.#offload.tree])
            await replace()
          }, stopped),
      })
      if (!isOffload) return
      yield { step: 'configure-service', message: 'requesting permission to configure SSD offload Windows service' }
      await this.#offload.configureService()
      yield { step: 'configure-service', message: 'SSD offload Windows service configured' }
    } finally {
      // Runs after a failure or an early end too, so `isSetUp` matches what is really on the disk.
      this.#readSetUpFlags()
    }
  }

  protected stopServers(): Promise<void> {
    return this.#servers.stop()
  }

  /**
   * Everything that may run from the folder is stopped before the folder is removed. Both builds
   * lose their version, not only the active one.
   */
  async uninstall(): Promise<void> {
    await this.stop()
    await this.#offload.stopRuntime()
    this.info('removing LlamaCPP service directory')
    await removeTree(this.#serviceFolder, this.host.log, this.name)
    this.info('removed LlamaCPP service directory')
    this.#installedVersions = {}
    this.isSetUp = false
    this.setStatus('notInstalled')
  }

  /**
   * Refuses at once if the active build is missing, before the status can change to a start. The
   * promise settles with that of the model servers; `start` isn't awaited.
   */
  async ensureBackendReadiness(
    llmModelName: string,
    embeddingModelName?: string,
    contextSize?: number,
    modelArgs?: string,
    unwanted?: AbortSignal,
  ): Promise<void> {
    this.#requireInstalled()
    // Whoever needs the GPU stops what is running, and a load is that before it has a process.
    void this.start()
    await this.#servers.ensureReady(llmModelName, embeddingModelName, contextSize, modelArgs, unwanted)
  }

  /** For retrieval while the chat model runs elsewhere: leaves the chat server and the status alone. */
  async ensureEmbeddingServerReady(embeddingModelName: string): Promise<void> {
    this.#requireInstalled()
    await this.#servers.ensureEmbeddingReady(embeddingModelName)
  }

  /** A missing program would look like a model that ran out of memory. */
  #requireInstalled(): void {
    if (this.#isReady(this.#variant)) return
    if (!this.setUpInProgress) {
      // It may have been there a moment ago, and set-up has to offer it again.
      this.isSetUp = false
      this.setStatus('notInstalled')
    }
    throw notInstalled('llama.cpp')
  }

  getEmbeddingServerUrl(embeddingModelName?: string): string | null {
    return this.#servers.embeddingUrl(embeddingModelName)
  }

  llmServerArgs(): string[] | undefined {
    return this.#servers.llmArguments()
  }

  /**
   * An id that `modelIdSegments` refuses, such as `../other.gguf`, throws there and simply counts
   * as absent here.
   */
  hasModel(llmModelName: string): boolean {
    try {
      return existsSync(modelFilePath(this.#llmFolder(), llmModelName))
    } catch {
      return false
    }
  }

  #llmFolder(): string {
    return this.host.modelFolder('ggufLLM') ?? join(this.host.installRoot, 'models', 'LLM', 'ggufLLM')
  }

  #tree(variant: LlamaCppBuildVariant): string {
    return getLlamaCppDirForVariant(this.#serviceFolder, variant)
  }

  #executable(variant: LlamaCppBuildVariant): string {
    return getActiveLlamaCppExePath(this.#serviceFolder, variant)
  }

  #isReady(variant: LlamaCppBuildVariant): boolean {
    return computeVariantArtifactsReady(this.#serviceFolder, variant)
  }

  /** Takes `isSetUp` from the disk and lets the status follow where it says nothing more recent. */
  #readSetUpFlags(): void {
    const wasSetUp = this.isSetUp
    // Examples: `uninitializedStatus` becomes `notYetStarted` with a build and `notInstalled`
    // without one; `running` stays as it is even when the build has gone.
    this.isSetUp = this.#isReady(this.#variant)
    if (wasSetUp && !this.isSetUp && !unlessBusy.includes(this.currentStatus)) this.currentStatus = 'notInstalled'
    else if (this.isSetUp && ['notInstalled', 'uninitializedStatus'].includes(this.currentStatus))
      this.currentStatus = 'notYetStarted'
    if (this.currentStatus === 'uninitializedStatus') this.currentStatus = 'notInstalled'
    // Not awaited, since the constructor calls this too. The status assigned above is announced by
    // the `updateStatus` at the end of the refresh.
    void this.#refreshInstalledVersions()
  }

  /**
   * Waits for both probes and then replaces the whole record, so the version of a removed build
   * doesn't linger.
   */
  async #refreshInstalledVersions(): Promise<void> {
    const versions = await Promise.all(
      llamaCppBuildVariants.map(async (variant) => [variant, await this.#probeVersion(variant)] as const),
    )
    this.#installedVersions = Object.fromEntries(versions)
    this.updateStatus()
  }

  async #probeVersion(variant: LlamaCppBuildVariant): Promise<BackendVersionWire | undefined> {
    if (!this.#isReady(variant)) return undefined
    return probeInstalledVersion(this.#executable(variant), this.#tree(variant), this.host.log, this.name)
  }
}
