/**
 * A backend that runs one Python web server on its loopback port. A subclass says where its environment lies, how to
 * tell that it is installed, how to install it and how to spawn its server; everything else is here: one start at a
 * time, the wait for health, crashes, stops and repairs.
 *
 * What may surprise: `stop` cancels a start that is under way, which then ends as `stopped` and not as a failure.
 */
import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { BACKENDS } from '../../../common/lib/backends.ts'
import { lastWords } from '../../../common/lib/setup/lastWords.ts'
import type {
  ApiServiceInformation,
  PlainServiceName,
  BackendStatus,
  BackendVersionWire,
  ErrorDetails,
  InferenceDevice,
  InstalledBackendVersion,
  ServiceSettings,
  SetupProgress,
} from '../../../common/types/services.ts'
import { hasEnded } from '../../kernel/processes/processTree.ts'
import { findFreePort } from '../install/freePort.ts'
import { ProcessError, spawnProcessAsync } from '../install/processes/osProcessHelper.ts'
import { ownedPids } from '../install/processes/ownedProcesses.ts'
import { terminateProcessTree, waitForServerReadyOrThrow } from '../install/processes/processLifecycle.ts'
import type { ProcessSignature } from '../install/processes/staleProcesses.ts'
import type { UvTools } from '../install/python/uv.ts'
import {
  previousVenv,
  removeBrokenVenv,
  removeDiscardedVenv,
  removeVenvTree,
  replaceVenv,
  restorePreviousVenv,
  venvInterpreterPath,
  venvIsUsable,
} from '../install/python/venv.ts'
import { ServiceNotInstalledError, selectOnly, type ApiService, type BackendHost } from './apiService.ts'
import { GitService } from './gitService.ts'
import { offerToFreeCache } from './packageCache.ts'
import { recordInstallation, type InstallationStep } from './recordInstallation.ts'
import { StartupOutput } from './startupOutput.ts'

export abstract class LongLivedPythonApiService implements ApiService {
  abstract readonly isRequired: boolean
  abstract readonly healthEndpointUrl: string
  abstract devices: InferenceDevice[]

  readonly name: PlainServiceName
  port: number
  /** The working folder of the server. */
  readonly serviceDir: string
  /** The virtual environment. */
  readonly pythonEnvDir: string
  readonly serverEntryScript: string = 'web_api.py'
  /** How the health address is asked during a start. */
  readonly healthPolling = { delayMs: 250, requestTimeoutMs: 5000, longestLoadMs: 300_000, maxAttempts: Infinity }
  /** What is installed, as a failure names it. */
  protected readonly product: string = 'python environment'
  /** As every server of ours does, after it has written down what it must. */
  protected readonly endsWithInput: boolean = true
  isSetUp = false
  setUpInProgress = false
  currentStatus: BackendStatus = 'uninitializedStatus'
  protected readonly host: BackendHost
  /** uv calls the service's folder a project. */
  protected readonly project: string
  protected readonly uv: UvTools
  protected readonly git: GitService
  protected cachedInstalledVersion: BackendVersionWire | undefined

  #child: ChildProcess | undefined
  #startInFlight: { result: Promise<BackendStatus>; cancel: AbortController } | undefined
  #stopInFlight: Promise<BackendStatus> | undefined
  #lastStartupError: ErrorDetails | undefined
  #initialStatusPublished = false

  constructor(name: PlainServiceName, port: number, host: BackendHost) {
    this.name = name
    this.port = port
    this.host = host
    this.project = BACKENDS[name].folder
    this.serviceDir = join(host.installRoot, this.project)
    this.pythonEnvDir = join(this.serviceDir, '.venv')
    this.uv = { root: host.installRoot, tools: host.toolsDir, log: host.log, isSharedInstall: host.isSharedInstall }
    this.git = new GitService(host)
    // A subclass's fields exist only after this constructor.
    queueMicrotask(() => void this.#publishInitialSetupStatus())
  }

  /** The authority on whether the service is installed. */
  abstract serviceIsSetUp(): Promise<boolean>
  abstract detectDevices(): Promise<void>
  protected abstract installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep>
  /** Draws a fresh loopback token and starts the server through `spawnBackend`, with this service's name as owner. */
  abstract spawnAPIProcess(): ChildProcess
  getInstalledVersion?(): Promise<InstalledBackendVersion | undefined>

  get baseUrl(): string {
    return `http://127.0.0.1:${this.port}`
  }

  get venvPythonPath(): string {
    return venvInterpreterPath(this.pythonEnvDir)
  }

  /** The interpreter alone also runs short checks of the same environment. */
  orphanSignatures(): ProcessSignature[] {
    return [[this.venvPythonPath, this.serverEntryScript]]
  }

  ownedPids(): number[] {
    return ownedPids(this.name)
  }

  get_info(): ApiServiceInformation {
    if (this.currentStatus === 'uninitializedStatus' && this.#initialStatusPublished)
      this.currentStatus = this.#provisionedStatus()
    return {
      serviceName: this.name,
      status: this.currentStatus,
      baseUrl: this.baseUrl,
      port: this.port,
      isSetUp: this.isSetUp,
      isRequired: this.isRequired,
      devices: this.devices,
      errorDetails: this.#lastStartupError ?? null,
      ...(this.cachedInstalledVersion && { installedVersion: this.cachedInstalledVersion }),
    }
  }

  set_up(stopped?: AbortSignal): AsyncGenerator<SetupProgress> {
    return recordInstallation({
      service: this,
      log: this.host.log,
      subject: this.product,
      steps: this.installationSteps(stopped),
      stopped,
      isSetUpNow: async () => (this.isSetUp = await this.serviceIsSetUp()),
    })
  }

  setStatus(status: BackendStatus): void {
    this.currentStatus = status
    this.updateStatus()
  }

  updateStatus(): void {
    this.host.publish(this.get_info())
  }

  clearLastStartupError(): void {
    this.#lastStartupError = undefined
  }

  async selectDevice(deviceId: string): Promise<void> {
    if (!this.devices.some((device) => device.id === deviceId)) return
    this.devices = selectOnly(this.devices, deviceId)
    this.updateStatus()
  }

  async updateSettings(settings: ServiceSettings): Promise<void> {
    this.#info(`updating settings with ${JSON.stringify(settings)}, but settings are not implemented`)
  }

  async ensureBackendReadiness(...request: [string, string?, number?, string?, AbortSignal?]): Promise<void> {
    this.#info(`has no models to make ready: ${request.slice(0, 4).filter(Boolean).join(', ')}`)
  }

  /** Concurrent callers share one start and its outcome. */
  async start(): Promise<BackendStatus> {
    if (this.setUpInProgress) {
      this.#info(`start() ignored for ${this.name}: an installation is in progress`)
      return this.currentStatus
    }
    if (this.currentStatus === 'stopping') throw new Error('Server currently stopping. Cannot start it.')
    if (this.currentStatus === 'running') {
      this.clearLastStartupError()
      return 'running'
    }
    if (this.#startInFlight) {
      this.#info(
        `start() called for ${this.name} while a startup is already in progress (status: ${this.currentStatus})`,
      )
      return this.#startInFlight.result
    }
    const cancel = new AbortController()
    const start = { cancel, result: this.#runStartup(cancel.signal) }
    this.#startInFlight = start
    void start.result.finally(() => {
      if (this.#startInFlight === start) this.#startInFlight = undefined
    })
    return start.result
  }

  async #runStartup(cancelled: AbortSignal): Promise<BackendStatus> {
    const output = new StartupOutput(this.name, this.host.log)
    this.setStatus('starting')
    try {
      await this.assertReadyToStart()
      await this.host.leftoversGone()
      await this.#leavePortToOthers()
      cancelled.throwIfAborted()
      const child = this.spawnAPIProcess()
      this.#child = child
      output.follow(child)
      const waiting = { name: this.name, log: this.host.log, signal: cancelled, ...this.healthPolling }
      await waitForServerReadyOrThrow(this.healthEndpointUrl, child, waiting).catch(() => {
        throw new Error(`Server ${this.name} failed to boot - health check timeout or early process exit`)
      })
      await this.assertStartedWell()
      this.isSetUp = true
      // It may have got ahead of the first look at what is installed.
      if (!this.cachedInstalledVersion) await this.updateCachedVersion()
      cancelled.throwIfAborted()
      if (hasEnded(child)) throw new Error(`Server ${this.name} ended right after its start`)
      this.currentStatus = 'running'
      this.clearLastStartupError()
      this.#info(`started server ${this.name} on ${this.baseUrl}`)
      child.once('exit', (code, signal) => this.#onUnexpectedExit(child, code, signal))
    } catch (error) {
      if (!cancelled.aborted) await this.#handleFailedStart(error, output, cancelled)
      // Whoever cancelled the start has ended its process and says what the service is now.
      if (cancelled.aborted) return 'stopped'
    } finally {
      output.stopCapturing()
    }
    this.updateStatus()
    return this.currentStatus
  }

  /**
   * The port was free when the application started. An installation later somebody else may listen there, and would be
   * taken for this server.
   */
  async #leavePortToOthers(): Promise<void> {
    const taken = this.port
    this.port = await findFreePort(taken + 1, taken + 500, taken)
    if (this.port !== taken) this.#info(`port ${taken} is in use now; ${this.name} gets ${this.port}`)
  }

  async #handleFailedStart(error: unknown, output: StartupOutput, cancelled: AbortSignal): Promise<void> {
    if (error instanceof ServiceNotInstalledError) {
      this.#info(`not starting ${this.name}: ${error.message}`)
      this.currentStatus = 'notInstalled'
      this.isSetUp = false
      this.clearLastStartupError()
      return
    }
    output.noteError(error)
    const message = extractMessage(error)
    this.host.log.error(message, this.name)
    await this.#endProcess()
    await this.#revalidateIsSetUpAfterFailedStart()
    if (cancelled.aborted) return
    this.currentStatus = 'failed'
    this.#lastStartupError = output.failureDetails(message)
  }

  /** Some servers answer their health address on a half-installed environment, so this runs before any spawn. */
  protected async assertReadyToStart(): Promise<void> {
    if (venvIsUsable(this.pythonEnvDir) && (await this.serviceIsSetUp())) return
    throw new ServiceNotInstalledError(
      `The ${this.name} environment is not fully installed. Install this component to finish provisioning it before starting.`,
    )
  }

  /** Fails when the server that answers isn't as it should be; it is ended then. */
  protected async assertStartedWell(): Promise<void> {}

  /** Work that waits for a dead server then fails instead of hanging. */
  #onUnexpectedExit(child: ChildProcess, code: number | null, signal: NodeJS.Signals | null): void {
    if (child !== this.#child || this.currentStatus !== 'running') return
    this.host.log.error(`backend ${this.name} exited unexpectedly (code=${code}, signal=${signal})`, this.name)
    this.#child = undefined
    this.currentStatus = 'failed'
    if (this.comesBack()) void this.start()
    else this.updateStatus()
  }

  /** Asked when its server has ended by itself. Most services start again when somebody needs them. */
  protected comesBack(): boolean {
    return false
  }

  /** Most failed starts are passing trouble, so a failure alone doesn't make a service count as not installed. */
  async #revalidateIsSetUpAfterFailedStart(): Promise<void> {
    try {
      const isSetUp = await this.serviceIsSetUp()
      if (isSetUp !== this.isSetUp)
        this.#info(`re-checked provisioning of ${this.name} after a failed start: isSetUp=${isSetUp}`)
      this.isSetUp = isSetUp
    } catch (error) {
      this.host.log.warn(`could not re-check provisioning of ${this.name} after a failed start: ${error}`, this.name)
    }
  }

  stop(): Promise<BackendStatus> {
    return (this.#stopInFlight ??= this.#stop().finally(() => {
      this.#stopInFlight = undefined
    }))
  }

  async #stop(): Promise<BackendStatus> {
    this.#info(`Stopping backend ${this.name}. It was in state ${this.currentStatus}`)
    this.#startInFlight?.cancel.abort()
    this.#startInFlight = undefined
    this.setStatus('stopping')
    await this.#endProcess()
    this.setStatus('stopped')
    return 'stopped'
  }

  async #endProcess(): Promise<void> {
    const child = this.#child
    this.#child = undefined
    const { name, endsWithInput } = this
    if (child) await terminateProcessTree(child, { name, endsWithInput, log: this.host.log })
  }

  async uninstall(): Promise<void> {
    // As during an installation, nobody may start what is only half there.
    this.setUpInProgress = true
    try {
      await this.stop()
      await this.removeInstallation()
    } finally {
      this.setUpInProgress = false
    }
    this.isSetUp = false
    this.cachedInstalledVersion = undefined
    this.clearLastStartupError()
    this.setStatus('notInstalled')
    await offerToFreeCache(this.uv, this.host.askUser)
  }

  protected async removeInstallation(): Promise<void> {
    this.#info(`removing python env of ${this.name} service`)
    await removeVenvTree(this.pythonEnvDir)
    this.#info(`removed python env of ${this.name} service`)
  }

  /**
   * For installers: every package is put in place again. Over an environment whose files are broken but whose records
   * survived, an installation would skip them as already installed.
   */
  protected async installCleanPythonEnv(install: () => Promise<void>): Promise<void> {
    await this.stop()
    this.setStatus('installing')
    this.#info(`replacing existing ${this.name} venv by a clean install`)
    await replaceVenv(this.pythonEnvDir, install)
  }

  /** For installers whose environment holds packages that no lock file names: those stay while it can be used. */
  protected async removeUnusablePythonEnv(): Promise<void> {
    if (!existsSync(this.pythonEnvDir) || venvIsUsable(this.pythonEnvDir)) return
    await this.stop()
    this.setStatus('installing')
    this.host.log.warn(`venv of ${this.name} is not usable by this account — removing it before installing`, this.name)
    await removeBrokenVenv(this.pythonEnvDir)
  }

  /**
   * Why its Python doesn't run the program to a good end, such as an import; nothing when it does. Records of a package say
   * nothing about its broken native libraries. Slow isn't missing: after a cold start, or beside a virus scanner, an import can take longer than
   * anybody should wait for this answer.
   */
  protected async whyVenvFails(
    program: string,
    env?: NodeJS.ProcessEnv,
    timeoutMs = 30_000,
  ): Promise<string | undefined> {
    try {
      await spawnProcessAsync(this.venvPythonPath, ['-c', program], { cwd: this.serviceDir, env, timeoutMs })
      return undefined
    } catch (error) {
      if (!(error instanceof ProcessError)) return extractMessage(error)
      return error.result.isLate ? undefined : (lastWords(error.result) ?? '')
    }
  }

  protected async updateCachedVersion(): Promise<void> {
    const installed = await this.getInstalledVersion?.().catch((error: unknown) => {
      this.host.log.warn(`Failed to get installed version: ${error}`, this.name)
      return undefined
    })
    const { version, releaseTag } = installed ?? {}
    this.cachedInstalledVersion = version ? { version, ...(releaseTag && { releaseTag }) } : undefined
  }

  /** Without it a machine on which nothing is installed would never hear of this service. */
  async #publishInitialSetupStatus(): Promise<void> {
    let isSetUp = false
    try {
      await this.#takeBackPreviousEnv()
      isSetUp = await this.serviceIsSetUp()
    } catch (error) {
      this.host.log.warn(`Initial setup check failed: ${error}`, this.name)
    }
    // A start or an installation may have got ahead of this check and knows better.
    const isFirst = () => this.currentStatus === 'uninitializedStatus'
    if (isFirst()) this.isSetUp = isSetUp
    if (isSetUp) await this.updateCachedVersion()
    this.#initialStatusPublished = true
    if (isFirst()) this.currentStatus = this.#provisionedStatus()
    this.updateStatus()
    this.#info(`Service ${this.name} isSetUp: ${isSetUp}`)
  }

  /** After an installation that was cut off with the application, and may still be writing. */
  async #takeBackPreviousEnv(): Promise<void> {
    void removeDiscardedVenv(this.pythonEnvDir)
    if (!existsSync(previousVenv(this.pythonEnvDir))) return
    await this.host.leftoversGone()
    if (!this.setUpInProgress) await restorePreviousVenv(this.pythonEnvDir)
  }

  #provisionedStatus(): BackendStatus {
    return this.isSetUp ? 'notYetStarted' : 'notInstalled'
  }

  #info(message: string): void {
    this.host.log.info(message, this.name)
  }
}
