/**
 * A speech engine in a Python server of its own, which works in every product mode. It is started when speech is first
 * wanted, so that an idle application holds no graphics memory for it.
 *
 * What may surprise: importing torch takes seconds, so one import answers for everybody until the next start.
 */
import { copyFile, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { InferenceDevice, InstalledBackendVersion } from '../../../../common/types/services.ts'
import { resolveProductMode } from '../../../../common/types/settings.ts'
import { nullvaneDeviceSelectorEnv, withSelectedDevice } from '../../hardware/deviceDetection.ts'
import { runCommand } from '../../install/processes/osProcessHelper.ts'
import { installBackendWithExtra, type UvExtra } from '../../install/python/environments.ts'
import type { OnDownload } from '../../install/python/packageDownloads.ts'
import { venvIsUsable } from '../../install/python/venv.ts'
import type { BackendHost } from '../apiService.ts'
import { OwnPythonService } from '../ownPythonService.ts'
import { downloadStep, stepsDuring, type InstallationStep } from '../recordInstallation.ts'
import type { SpeechServiceKind } from './speechServiceKinds.ts'

const CPU = { id: 'cpu', name: 'CPU' }
const DeviceListSchema = z.array(z.object({ id: z.string(), name: z.string() }))
const BEFORE_LISTS_WERE_KEPT = '0.1.0'
/** Nothing is compiled yet, and virus scanners read every file. */
const FIRST_IMPORT_MS = 300_000

/** Fails without the engine's modules, or with a torch that was built for other devices. */
function importEngine(modules: string[], extra: UvExtra): string {
  return [
    'import sys, torch',
    'from importlib.util import find_spec',
    `built_for = ${extra === 'cpu' ? 'True' : `getattr(torch.version, '${extra}', None)`}`,
    `sys.exit(not (built_for and all(map(find_spec, ${JSON.stringify(modules)}))))`,
  ].join('\n')
}

export class SpeechService extends OwnPythonService {
  readonly isRequired = false
  /** How long the engine may take to answer a question about its installation. */
  readonly probe = { forMs: 30_000 }
  override devices: InferenceDevice[] = [{ ...CPU, selected: true }]
  readonly #kind: SpeechServiceKind
  /** The list comes from the engine, not from before it was installed. */
  #devicesDetected = false
  #engineImport: { extra: UvExtra; failure: Promise<string | undefined> } | undefined

  constructor(kind: SpeechServiceKind, port: number, host: BackendHost) {
    super(kind.id, port, host)
    this.#kind = kind
  }

  /** Read afresh: after a change of the product mode the environment holds the wrong torch. */
  get #torchExtra(): UvExtra {
    if (resolveProductMode(this.host.settings) === 'voridu') return 'cuda'
    return process.platform === 'win32' ? 'xpu' : 'cpu'
  }

  get #gpuEnvironment(): NodeJS.ProcessEnv {
    return { ...nullvaneDeviceSelectorEnv(), SYCL_ENABLE_DEFAULT_CONTEXTS: '1', SYCL_CACHE_PERSISTENT: '1' }
  }

  /**
   * What can be imported runs: after an update of the application its packages may be older than the list wants, and without
   * a network there are no others. uv could only tell that they differ.
   */
  override async serviceIsSetUp(): Promise<boolean> {
    const isSetUp = venvIsUsable(this.pythonEnvDir) && (await this.#whyNoEngine()) === undefined
    this.#info(`Service ${this.name} isSetUp: ${isSetUp}`)
    return isSetUp
  }

  /** Of the list of packages that the environment was made from. The one beside it may be newer already. */
  override async getInstalledVersion(): Promise<InstalledBackendVersion> {
    const list = await readFile(this.#installedList, 'utf8').catch(() => '')
    return { version: /^version = "(.+)"/m.exec(list)?.[1] ?? BEFORE_LISTS_WERE_KEPT }
  }

  get #installedList(): string {
    return join(this.pythonEnvDir, 'installed.toml')
  }

  /** An environment whose packages are listed but whose files are broken fails only here. */
  async #whyNoEngine(timeoutMs = this.probe.forMs): Promise<string | undefined> {
    const extra = this.#torchExtra
    if (this.#engineImport?.extra !== extra) {
      const failure = this.whyVenvFails(importEngine(this.#kind.modules, extra), this.environment, timeoutMs)
      this.#engineImport = { extra, failure }
    }
    const reason = await this.#engineImport.failure
    if (reason !== undefined) this.#engineImport = undefined
    return reason
  }

  override async detectDevices(): Promise<void> {
    const detected = this.isSetUp ? await this.#listDevices() : []
    const devices = detected.length > 0 ? detected : [CPU]
    const chosen = this.host.settings.lastSelectedDevicePerBackend[this.name]
    this.devices = withSelectedDevice(devices, chosen, ([first]) => first)
    // A list that came too late says nothing, and is asked for again at the next start.
    this.#devicesDetected = detected.length > 0
    this.updateStatus()
  }

  async #listDevices(): Promise<{ id: string; name: string }[]> {
    try {
      const { stdout, stderr } = await runCommand(this.venvPythonPath, ['list_devices.py'], {
        cwd: this.serviceDir,
        env: { ...this.environment, ...this.#gpuEnvironment },
        timeoutMs: this.probe.forMs,
      })
      if (stderr.trim()) this.#info(`device probe: ${stderr.trim()}`)
      const devices = DeviceListSchema.parse(JSON.parse(stdout))
      this.#info(`detected devices: ${JSON.stringify(devices)}`)
      return devices
    } catch (error) {
      this.#warn(`device detection failed, defaulting to CPU: ${error}`)
      return []
    }
  }

  protected override async *installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep> {
    yield { step: 'start', message: 'starting to set up environment' }
    const step = 'install dependencies'
    yield { step, message: 'installing dependencies (torch may take several minutes)' }
    yield* stepsDuring((tell) => {
      const onDownload: OnDownload = (...sizes) => tell(downloadStep(step, 'packages', ...sizes))
      return this.installCleanPythonEnv(() => this.#install(onDownload, stopped))
    })
    yield { step, message: 'dependencies installed' }
    this.isSetUp = true
    await this.updateCachedVersion()
    await this.detectDevices()
  }

  async #install(onDownload: OnDownload, stopped?: AbortSignal): Promise<void> {
    const { feature } = this.#kind
    this.#engineImport = undefined
    this.#info(`installing with torch extra '${this.#torchExtra}'`)
    const uv = { ...this.uv, signal: stopped, onDownload }
    await installBackendWithExtra(uv, this.project, this.#torchExtra, { env: { UV_COMPILE_BYTECODE: '1' } })
    stopped?.throwIfAborted()
    const reason = await this.#whyNoEngine(FIRST_IMPORT_MS)
    if (reason !== undefined) {
      throw new Error(
        `${feature} dependencies installed but PyTorch is still not importable in the environment. ${reason}`.trim(),
      )
    }
    await copyFile(join(this.serviceDir, 'pyproject.toml'), this.#installedList)
    stopped?.throwIfAborted()
  }

  protected override async assertReadyToStart(): Promise<void> {
    this.#engineImport = undefined
    if ((await this.#whyNoEngine()) !== undefined) {
      this.isSetUp = false
      this.#warn('start guard: torch not importable in venv, blocking start')
      const { feature, engine } = this.#kind
      throw new Error(
        `The ${feature} (${engine}) environment is incomplete — its Python dependencies (including PyTorch) are not ` +
          `installed. Reinstall the ${feature} backend to finish provisioning it.`,
      )
    }
    await super.assertReadyToStart()
    this.isSetUp = true
    // A start that comes before the first listing would pin the CPU on a computer with a good graphics card.
    if (!this.#devicesDetected) await this.detectDevices()
  }

  protected ownVariables(): NodeJS.ProcessEnv {
    const device = this.devices.find(({ selected }) => selected)?.id ?? CPU.id
    this.#info(`starting on device: ${device}`)
    return {
      ...this.#gpuEnvironment,
      // Models come through the window's question only.
      HF_HUB_OFFLINE: '1',
      TRANSFORMERS_OFFLINE: '1',
      ...this.#kind.variables(this.host),
      // Else the engine chooses by itself.
      ...(this.#devicesDetected && device !== 'auto' && { [this.#kind.device]: device }),
    }
  }

  #info(message: string): void {
    this.host.log.info(message, this.name)
  }

  #warn(message: string): void {
    this.host.log.warn(message, this.name)
  }
}
