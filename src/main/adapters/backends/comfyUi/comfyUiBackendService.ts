/**
 * ComfyUI as a backend: installed from its repository at the pinned version, with an environment, models and nodes of the
 * application's own around it, and started so that only this application and the user's browser get in.
 *
 * What may surprise: the build of PyTorch that is installed may find no GPU. ComfyUI then runs on the CPU, until a probe
 * sees one again.
 */
import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { withPatience } from '../../../../common/lib/patience.ts'
import type {
  BackendStatus,
  ApiServiceInformation,
  ErrorDetails,
  InferenceDevice,
  InstalledBackendVersion,
  ServiceSettings,
} from '../../../../common/types/services.ts'
import { isRunInput } from '../../../kernel/files/runInputs.ts'
import { makeServerKey } from '../../../kernel/loopback/serverKeys.ts'
import { writableConfigRoot } from '../../../kernel/resources/resourcesRoot.ts'
import { resolveDefaultDevice } from '../../hardware/defaultDeviceSelection.ts'
import {
  cudaVisibleDevicesEnv,
  linuxHasNullvaneRuntime,
  nullvaneDeviceSelectorEnv,
  withSelectedDevice,
} from '../../hardware/deviceDetection.ts'
import { codeHost, comfyUiRepository } from '../../install/outsideAddresses.ts'
import { spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'
import { spawnBackend } from '../../install/processes/ownedProcesses.ts'
import { checkBackendWithDetails } from '../../install/python/environments.ts'
import { removeTree } from '../../install/tools.ts'
import type { BackendHost } from '../apiService.ts'
import { LongLivedPythonApiService } from '../longLivedPythonApiService.ts'
import type { InstallationStep } from '../recordInstallation.ts'
import { createCheckout } from './checkout.ts'
import { installBuiltinCustomNodes, removeShim } from './configure.ts'
import { createCustomNodes } from './customNodes.ts'
import { CUDA_PROBE, parseProbe, XPU_PROBE, type ProbedDevice } from './devices.ts'
import { mergeDetails, mismatchDetails } from './environmentMismatch.ts'
import { installComfyUi, installLinuxPackages } from './installation.ts'
import { launchEnvironment } from './launchEnvironment.ts'
import {
  COMFYUI_DEFAULT_PARAMETERS,
  combineFlags,
  launchArguments,
  sanitizeUserComfyUiParameters,
} from './launchFlags.ts'
import { configureComfyUiManagerSecurityLevel } from './managerSecurity.ts'
import { updateModelPaths } from './modelFolders.ts'
import { normalizeComfyUiRef, readDepsMarker } from './revisions.ts'
import {
  effectiveVariant,
  installedVariant,
  torchBackend,
  type ComfyUiVariant,
  type VariantMachine,
} from './variants.ts'

const ANY_DEVICE: InferenceDevice[] = [{ id: '*', name: 'Auto select device', selected: true }]
const ONLY_CPU: InferenceDevice[] = [{ id: '*', name: 'CPU', selected: true }]
/** A cold start of PyTorch may build the caches of the GPU's runtime first. */
const PROBE_TIMEOUT_MS = 120_000

const thisMachine: VariantMachine = { platform: process.platform, hasGpuRuntime: linuxHasNullvaneRuntime }

export class ComfyUiBackendService extends LongLivedPythonApiService {
  readonly isRequired = false
  override readonly serverEntryScript = 'main.py'
  protected override readonly endsWithInput = false
  devices: InferenceDevice[] = ANY_DEVICE
  protected override readonly product = 'comfyUI service'
  /** Its nodes and packages. */
  readonly customNodes: ReturnType<typeof createCustomNodes>
  /** What is installed next; afterwards what there is. */
  #revision = this.host.versions.getBundledComfyUiGitRefSync()
  #variant: ComfyUiVariant = 'xpu'
  /** What the last clear answer of a probe was; a failed probe proves nothing. */
  #usableXpuConfirmed: boolean | undefined
  #xpuProbe: Promise<void> | undefined
  /** Until it has ended nobody knows the user's device, nor which kind of GPU there is. */
  #detection: Promise<void> | undefined
  #loopbackToken = makeServerKey(this.port)
  #userParameters = COMFYUI_DEFAULT_PARAMETERS
  #presetParameters: string[] = []
  /** On which the process that runs now was started. */
  #deviceInUse: string | undefined
  #mismatch: ErrorDetails | undefined
  #variantMismatchTold = false

  constructor(port: number, host: BackendHost) {
    super('comfyui-backend', port, host)
    this.#userParameters = host.settings.comfyUiParameters ?? COMFYUI_DEFAULT_PARAMETERS
    this.customNodes = createCustomNodes({
      comfyUiRoot: this.serviceDir,
      uv: this.uv,
      git: this.git,
      installEnv: () => this.getTorchBackendEnv(),
      wantsExtraWheels: () => this.#variant === 'xpu',
    })
  }

  /** It answers without a token, and says nothing then. */
  get healthEndpointUrl(): string {
    return `${this.baseUrl}/queue`
  }

  getLoopbackAuthToken(): string {
    return this.#loopbackToken
  }

  /** ComfyUI's own tree of models, from which some nodes load theirs. */
  get modelsFolder(): string {
    return join(this.serviceDir, 'models')
  }

  get comfyUiVariantName(): ComfyUiVariant {
    return this.#variant
  }

  getTorchBackendEnv(): Record<string, string> {
    return { UV_TORCH_BACKEND: torchBackend(this.#variant, thisMachine) }
  }

  get #effectiveVariant(): ComfyUiVariant {
    return effectiveVariant(this.serviceDir, this.host.settings.productMode, thisMachine)
  }

  #checkout(signal?: AbortSignal, context: 'reinstall' | 'uninstall' = 'reinstall') {
    return createCheckout({
      folder: this.serviceDir,
      remoteUrl: codeHost() + comfyUiRepository,
      git: this.git,
      log: this.host.log,
      removeFolder: (folder) => this.#removeFolder(folder, context),
      signal,
    })
  }

  /* Is it installed, and what is it like */

  async serviceIsSetUp(): Promise<boolean> {
    if (!existsSync(this.serviceDir)) return false
    const script = join(this.serviceDir, this.serverEntryScript)
    if (!existsSync(script)) {
      this.#info(`ComfyUI directory exists but ${script} is missing — treating as not installed`)
      return false
    }
    const current = await this.getCurrentVersion()
    if (current) this.#revision = current
    if (this.#needsOtherVariant()) return false
    const marker = readDepsMarker(this.serviceDir)
    if (marker?.isUnfinished) return false
    const isFlexible = marker?.mode === 'flexible'
    try {
      const details = await checkBackendWithDetails(
        this.uv,
        this.project,
        this.pythonEnvDir,
        { skipLockfileCheck: isFlexible, inexact: true },
        this.#effectiveVariant,
      )
      this.#mismatch = details.envMismatch ? mismatchDetails(this.pythonEnvDir, details) : undefined
      return details.venvExists && !details.needsInstallation
    } catch (error) {
      this.host.log.warn(`ComfyUI's environment could not be checked: ${error}`, this.name)
      return false
    }
  }

  /** Told once: the window then offers the installation that switches it. */
  #needsOtherVariant(): boolean {
    const installed = installedVariant(this.serviceDir)
    const wanted = this.#effectiveVariant
    if (!installed || installed === wanted) return false
    if (!this.#variantMismatchTold) {
      const [from, to] = [installed, wanted].map((variant) => variant.toUpperCase())
      this.host.warnUser(`ComfyUI needs reinstallation to switch from ${from} to ${to} backend.`)
    }
    this.#variantMismatchTold = true
    return true
  }

  async getCurrentVersion(): Promise<string | undefined> {
    const { gitRun, isOwnGitRepo } = this.#checkout()
    if (!(await isOwnGitRepo())) return undefined
    const tag = await gitRun('describe', '--tags', '--exact-match').catch(() => '')
    const version = tag.trim() || (await gitRun('rev-parse', '--short', 'HEAD').catch(() => ''))
    return normalizeComfyUiRef(version) || undefined
  }

  override async getInstalledVersion(): Promise<InstalledBackendVersion | undefined> {
    const file = join(this.serviceDir, 'comfyui_version.py')
    if (!this.isSetUp || !existsSync(file)) return undefined
    const version = /^__version__\s*=\s*["']([^"']+)["']/m.exec(await readFile(file, 'utf8'))?.[1]
    return version === undefined ? undefined : { version: version.startsWith('v') ? version : `v${version}` }
  }

  override get_info(): ApiServiceInformation {
    const info = super.get_info()
    return this.#mismatch ? { ...info, errorDetails: mergeDetails(this.#mismatch, info.errorDetails) } : info
  }

  /* Installing */

  protected async *installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep> {
    const revision = this.#revision
    // One that runs would keep its memory and its port, and nobody would hold it any more.
    if (this.ownedPids().length > 0) {
      await this.stop()
      this.setStatus('installing')
    }
    yield* installLinuxPackages(this.host)
    // Only now: a driver that was just installed counts.
    this.#variant = this.#effectiveVariant
    yield* installComfyUi({
      host: this.host,
      uv: { ...this.uv, signal: stopped },
      git: this.git,
      checkout: this.#checkout(stopped),
      customNodes: this.customNodes,
      serviceDir: this.serviceDir,
      pythonEnvDir: this.pythonEnvDir,
      revision,
      shippedRevision: this.host.versions.getBundledComfyUiGitRefSync(),
      variant: this.#variant,
      torchEnv: this.getTorchBackendEnv(),
      removeUnusablePythonEnv: () => this.removeUnusablePythonEnv(),
    })
    this.isSetUp = true
    this.#mismatch = undefined
    await this.updateCachedVersion()
  }

  protected override async removeInstallation(): Promise<void> {
    await this.#checkout(undefined, 'uninstall').remove()
    this.#usableXpuConfirmed = undefined
    this.#variantMismatchTold = false
    this.#mismatch = undefined
  }

  async #removeFolder(folder: string, context: 'reinstall' | 'uninstall'): Promise<void> {
    if (!existsSync(folder)) return
    await removeTree(folder, this.host.log, this.name).catch((error: unknown) => {
      throw new Error(
        `Failed to remove existing ComfyUI directory ${folder} for ${context}. Close any program holding files there (a running ComfyUI, an IDE indexing the folder, or a terminal/Explorer window inside it) and try again. Cause: ${error}`,
        { cause: error },
      )
    })
  }

  /* Devices */

  detectDevices(): Promise<void> {
    this.#detection = this.#listDevices()
    return this.#detection
  }

  async #listDevices(): Promise<void> {
    this.#variant = this.#effectiveVariant
    if (!this.isSetUp && !existsSync(this.venvPythonPath)) this.devices = ANY_DEVICE
    else if (this.#variant === 'xpu') return this.#probeXpu()
    else this.devices = this.#variant === 'cuda' ? await this.#findCudaDevices() : ONLY_CPU
    this.updateStatus()
  }

  async #findCudaDevices(): Promise<InferenceDevice[]> {
    const answer = await this.#probe(CUDA_PROBE).catch((error) => this.#info(`CUDA probe failed: ${error}`))
    return answer?.devices.length ? this.#withChosenDevice(answer.devices) : ANY_DEVICE
  }

  /** Two callers ask at every start of the application: they share one probe. */
  #probeXpu(): Promise<void> {
    return (this.#xpuProbe ??= this.#runXpuProbe().finally(() => {
      this.#xpuProbe = undefined
      this.updateStatus()
    }))
  }

  async #runXpuProbe(): Promise<void> {
    const answer = await this.#probe(XPU_PROBE).catch((error) => {
      this.host.log.warn(`XPU probe failed: ${error}`, this.name)
    })
    if (answer?.devices.length) {
      this.#variant = 'xpu'
      this.#usableXpuConfirmed = true
      this.devices = await this.#withChosenDevice(answer.devices)
    } else if (answer?.count === 0) {
      this.host.log.warn(
        'PyTorch sees no XPU device, so ComfyUI runs on the CPU. Usual causes: the GPU driver package is missing, Resizable BAR is switched off, or this account may not use the render device.',
        this.name,
      )
      this.#variant = 'cpu'
      this.#usableXpuConfirmed = false
      this.devices = ONLY_CPU
    }
  }

  async #probe(code: string) {
    const options = { env: this.#launchEnvironment(), timeoutMs: PROBE_TIMEOUT_MS }
    return parseProbe(await spawnProcessAsync(this.venvPythonPath, ['-c', code], options))
  }

  async #withChosenDevice(devices: ProbedDevice[]): Promise<InferenceDevice[]> {
    const { lastSelectedDevicePerBackend: ids, lastSelectedDeviceUuidPerBackend: uuids } = this.host.settings
    const preferred = await resolveDefaultDevice(devices, this.name, this.host).catch((error) => {
      const message = `Default device resolution failed; using first detected device: ${error}`
      this.host.log.warn(message, this.name)
      return undefined
    })
    const pick = (list: ProbedDevice[]) => list.find(({ id }) => id === preferred) ?? list[0]
    return withSelectedDevice(devices, ids[this.name], pick, uuids[this.name])
  }

  /* Running */

  override async updateSettings({ version, comfyUiParameters }: ServiceSettings): Promise<void> {
    if (version) {
      this.#revision = version
      this.#info(`applied new comfyUI version ${version}`)
    }
    if (comfyUiParameters === undefined) return
    this.#userParameters = comfyUiParameters
    this.#info(`applied new comfyUI parameters ${comfyUiParameters}`)
  }

  /**
   * A workflow that needs another way of computing must not get that of the last one, nor the device from which the user has
   * moved while that was at work.
   */
  async setPresetParameters(flags: string[]): Promise<void> {
    const next = flags.map((flag) => flag.trim()).filter(Boolean)
    const hasMoved = this.currentStatus === 'running' && this.#deviceInUse !== this.#chosenDevice
    if (!hasMoved && next.join(' ') === this.#presetParameters.join(' ')) return
    this.#presetParameters = next
    if (this.currentStatus === 'running' || this.currentStatus === 'starting') await this.stop()
  }

  override async stop(): Promise<BackendStatus> {
    const status = await super.stop()
    await this.removeRunInputs()
    return status
  }

  /**
   * Pictures and films of earlier runs: each run brings its own. A photo that somebody has deleted, or a visitor of a
   * station, would be here for good. Never fails.
   */
  async removeRunInputs(): Promise<void> {
    const folder = this.#scratch?.input ?? join(this.serviceDir, 'input')
    for (const name of await readdir(folder).catch(() => [])) {
      const path = join(folder, name)
      await withPatience(async () => {
        if (await isRunInput(path)) await rm(path, { force: true })
      }).catch((reason) => this.#info(`An input stays: ${reason}`))
    }
  }

  protected override async assertReadyToStart(): Promise<void> {
    await super.assertReadyToStart()
    // A run that was cut off may have left some.
    await this.removeRunInputs()
    // A new release of the application brings its own. Where all accounts share ComfyUI, they come with its repair.
    const shippedNodes = join(this.host.installRoot, 'comfyui-deps', 'custom_nodes')
    await installBuiltinCustomNodes(shippedNodes, this.serviceDir, this.host.log).catch((error) =>
      this.#info(extractMessage(error)),
    )
    // People move ComfyUI to another disk after its installation.
    await updateModelPaths(this.serviceDir).catch((error) => this.#info(`The list of models stays: ${error}`))
    const scratch = this.#scratch
    const userFolder = scratch?.user ?? join(this.serviceDir, 'user')
    for (const folder of [userFolder, scratch?.temp, scratch?.input]) {
      if (folder) await mkdir(folder, { recursive: true }).catch(() => undefined)
    }
    // A crashed run's leftovers would keep it from opening its database.
    for (const file of ['comfyui.db-wal', 'comfyui.db-shm']) {
      await rm(join(userFolder, file), { force: true }).catch((error) => this.#info(`${file} stays: ${error}`))
    }
    await configureComfyUiManagerSecurityLevel(this.serviceDir, this.host.log, userFolder)
    await (this.#detection ?? this.detectDevices())
    if (this.#variant === 'xpu' && !this.#usableXpuConfirmed) await this.#probeXpu()
    if (this.#variant !== 'xpu') await removeShim(this.serviceDir).catch(() => undefined)
  }

  /** On a shared installation ComfyUI's own folder isn't the user's to write. */
  get #scratch() {
    if (!this.host.isSharedInstall()) return undefined
    const root = join(writableConfigRoot(), 'comfyui')
    const user = join(root, 'user')
    return { user, temp: join(root, 'temp'), input: join(root, 'input'), database: join(user, 'comfyui.db') }
  }

  get #chosenDevice(): string | undefined {
    return this.devices.find(({ selected }) => selected)?.id
  }

  spawnAPIProcess(): ChildProcess {
    this.#loopbackToken = makeServerKey(this.port)
    const warn = (message: string) => this.host.log.warn(message, this.name)
    const args = launchArguments({
      port: this.port,
      mediaDir: this.host.mediaDir(),
      scratch: this.#scratch,
      flags: combineFlags(
        sanitizeUserComfyUiParameters(this.#userParameters, warn),
        sanitizeUserComfyUiParameters(this.#presetParameters.join(' '), warn),
        this.#variant,
      ),
      variant: this.#variant,
      windowOrigin: this.host.windowOrigin,
    })
    this.#info(`starting ${args.join(' ')}`)
    const device = this.#chosenDevice
    this.#deviceInUse = device
    return spawnBackend(this.venvPythonPath, args, {
      owner: this.name,
      cwd: this.serviceDir,
      env: {
        ...process.env,
        ...this.#launchEnvironment(),
        ...(this.#variant === 'cuda' && cudaVisibleDevicesEnv(device)),
        ...(this.#variant === 'xpu' && nullvaneDeviceSelectorEnv(device)),
      },
    })
  }

  /** Without its guard every program on this computer could use it, and ComfyUI only logs a custom node that fails. */
  protected override async assertStartedWell(): Promise<void> {
    const response = await fetch(`${this.baseUrl}/system_stats`)
    await response.body?.cancel()
    if (response.status === 401) return
    throw new Error('ComfyUI answers without a token, so it was stopped. Reinstall it to repair its guard.')
  }

  #launchEnvironment(): NodeJS.ProcessEnv {
    return launchEnvironment({
      pythonEnvDir: this.pythonEnvDir,
      installRoot: this.host.installRoot,
      gitDir: this.git.dir,
      variant: this.#variant,
      torchBackend: torchBackend(this.#variant, thisMachine),
      token: this.#loopbackToken,
      huggingfaceEndpoint: this.host.settings.huggingfaceEndpoint,
    })
  }

  #info(message: string): void {
    this.host.log.info(message, this.name)
  }
}
