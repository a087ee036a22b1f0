/**
 * The partner's image server, on Windows. ComfyUI asks it for pictures; it is started for one set of weights when a workflow
 * needs it.
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { BACKENDS } from '../../../../common/lib/backends.ts'
import { JUST_UNPACKED, withPatience } from '../../../../common/lib/patience.ts'
import type { RequiredModel } from '../../../../common/types/preset.ts'
import type {
  ApiServiceInformation,
  BackendStatus,
  BackendVersionWire,
  InferenceDevice,
  ServiceSettings,
} from '../../../../common/types/services.ts'
import { hasEnded } from '../../../kernel/processes/processTree.ts'
import { withSelectedDevice } from '../../hardware/deviceDetection.ts'
import { findFreePort } from '../../install/freePort.ts'
import { partnerPackages, requireConfigured, type PartnerPackages } from '../../install/outsideAddresses.ts'
import { runCommand } from '../../install/processes/osProcessHelper.ts'
import { outputRead } from '../../install/processes/processLifecycle.ts'
import type { ProcessSignature } from '../../install/processes/staleProcesses.ts'
import { extract } from '../../install/tools.ts'
import type { ApiService, BackendHost } from '../apiService.ts'
import type { ServerOutput } from '../llamaCpp/serverOutput.ts'
import { OnDemandServer } from '../onDemandServer.ts'
import { OnDemandService } from '../onDemandService.ts'
import type { InstallationStep } from '../recordInstallation.ts'
import { fetchPackages, sdcppPackageFiles } from './packages.ts'
import { createPartnerService } from './partnerService.ts'
import {
  buildSdServerArgs,
  describeExitCode,
  parseSdServerDevices,
  parseSdServerHealth,
  parseSdServerVersion,
  resolveSdCppImageModels,
  sdServerProgram,
  type SdCppImageModels,
} from './sdServerRules.ts'

const PRODUCT = 'sd.cpp with Trevane Solvane Nimbrel'
/**
 * Stands for no choice: startForPreset passes no device to the server while this one is selected.
 */
const AUTO_DEVICE: InferenceDevice = { id: 'auto', name: 'Auto select device', selected: true }
/**
 * The message at the end of #awaitHealth states this limit in words as 10 minutes, so the two must
 * change together.
 */
const HEALTH_TIMEOUT_MS = 600_000
const PROBE_MS = 30_000

/** What this does to the computer; tests replace it. */
export interface SdCppEffects {
  platform: NodeJS.Platform
  run: typeof runCommand
  unpack: typeof extract
  packages: PartnerPackages
  /**
   * The pause between two health questions while the server loads.
   */
  pollMs: number
}

const realEffects: SdCppEffects = {
  platform: process.platform,
  run: runCommand,
  unpack: extract,
  packages: partnerPackages,
  pollMs: 1000,
}

/**
 * All that decides whether a running server can be kept. It is compared as JSON, so a launch
 * option that is left out here would not cause a restart when it changes.
 */
interface ImageWish extends SdCppImageModels {
  model: string
  device?: string
  offloadFolder?: string
}

function folders(installRoot: string) {
  // The outer folder also holds downloads and the server's copies of pictures; 'server' inside it
  // is replaced as a whole by an installation.
  const service = join(installRoot, BACKENDS['sdcpp-backend'].folder)
  return { service, install: join(service, 'server') }
}

/** Only Windows has the service that it needs, and only some builds of this application know where to get it. */
export function canRunSdCpp({ installRoot, settings }: BackendHost): boolean {
  // An address or a folder with archives is enough to offer it. Without either, an existing
  // program still counts, so an earlier installation stays usable.
  const isObtainable = partnerPackages.baseUrl !== '' || settings.sdcppPackageDir !== null
  return process.platform === 'win32' && (isObtainable || existsSync(sdServerProgram(folders(installRoot).install)))
}

export class SdCppBackendService extends OnDemandService implements ApiService {
  readonly name = 'sdcpp-backend'
  protected readonly product = 'the Trevane sd-server'
  devices: InferenceDevice[] = [AUTO_DEVICE]
  readonly #folders: ReturnType<typeof folders>
  readonly #program: string
  readonly #effects: SdCppEffects
  readonly #partnerService: ReturnType<typeof createPartnerService>
  readonly #server: OnDemandServer<ImageWish>
  /**
   * The part number that the next installation fetches; it says nothing about what is installed
   * now.
   */
  #part: string
  #installedVersion: BackendVersionWire | undefined

  constructor(port: number, host: BackendHost, effects: Partial<SdCppEffects> = {}) {
    super(port, host)
    // Tests pass just the effects that they replace; the others stay real.
    this.#effects = { ...realEffects, ...effects }
    const { run, packages } = this.#effects
    this.#folders = folders(host.installRoot)
    this.#program = sdServerProgram(this.#folders.install)
    this.#partnerService = createPartnerService({
      ...packages,
      installFolder: this.#folders.install,
      name: this.name,
      log: host.log,
      run,
    })
    const { leftoversGone, log } = host
    this.#server = new OnDemandServer({ owner: this.name, label: 'sd-server', leftoversGone, log })
    // The bundled version's tag goes before the part number that the package settings name.
    this.#part = host.versions.getBundledBackendVersionSync(this.name)?.releaseTag ?? packages.part
    // Looked up synchronously, so that isSetUp and the status are right as soon as the constructor
    // returns.
    this.isSetUp = this.#looksInstalled()
    this.currentStatus = this.isSetUp ? 'notYetStarted' : 'notInstalled'
    // Has to start the program, so it goes on in the background; until it answers, get_info leaves
    // out installedVersion.
    void this.#readInstalledVersion()
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${this.port}`
  }

  async serviceIsSetUp(): Promise<boolean> {
    return this.#looksInstalled()
  }

  #looksInstalled(): boolean {
    // The program and this library come from different archives, so one without the other is half
    // an installation. isReady adds the marker, which is written last, after the partner's service
    // was seen running the packaged program.
    const hasAddon = existsSync(join(this.#folders.install, 'ggml-sycl.dll'))
    return existsSync(this.#program) && hasAddon && this.#partnerService.isReady()
  }

  orphanSignatures(): ProcessSignature[] {
    return [[this.#program]]
  }

  get_info(): ApiServiceInformation {
    const installed = this.#installedVersion && { installedVersion: this.#installedVersion }
    return { serviceName: this.name, ...this.plainInformation(), ...installed }
  }

  async updateSettings({ releaseTag }: ServiceSettings): Promise<void> {
    // An empty tag or the present one changes nothing. Another one is only remembered: nothing is
    // downloaded or removed until the next installation.
    if (!releaseTag || releaseTag === this.#part) return
    this.#part = releaseTag
    this.info(`sd-server package set to part number ${releaseTag}`)
  }

  async detectDevices(): Promise<void> {
    const found = parseSdServerDevices(await this.#ask('--list-devices'))
    const { lastSelectedDevicePerBackend: ids } = this.host.settings
    // A program that is missing, fails or lists nothing gives an empty list, and the automatic
    // entry takes its place. The first device is the fallback for the user's last selection.
    this.devices = withSelectedDevice(found.length > 0 ? found : [AUTO_DEVICE], ids[this.name], ([first]) => first)
    this.updateStatus()
  }

  async getInstalledVersion(): Promise<BackendVersionWire | undefined> {
    return parseSdServerVersion(await this.#ask('--version'))
  }

  async #readInstalledVersion(): Promise<void> {
    this.#installedVersion = await this.getInstalledVersion()
    this.updateStatus()
  }

  /** Nothing when it isn't there or can't answer. */
  async #ask(question: string): Promise<string> {
    if (!existsSync(this.#program)) return ''
    const options = { cwd: this.#folders.install, timeoutMs: PROBE_MS }
    // A failure is logged and leaves the answer undefined, which becomes '' below. Callers thus
    // parse an empty text and need no error handling of their own.
    const answer = await this.#effects.run(this.#program, [question], options).catch((error) => {
      this.host.log.warn(`sd-server ${question} failed: ${error}`, this.name)
    })
    return answer?.stdout ?? ''
  }

  /**
   * The order protects an existing installation: the archives are fetched and checked before the
   * old folder is removed, so a failed download leaves the old program usable. A failure after
   * that removal leaves none.
   */
  protected async *installationSteps(signal?: AbortSignal): AsyncGenerator<InstallationStep> {
    const { platform, unpack, packages } = this.#effects
    const { service: serviceFolder, install } = this.#folders
    const { log, settings } = this.host
    try {
      yield { step: 'start', message: `setting up the Trevane sd-server ${this.#part}` }
      if (platform !== 'win32') throw new Error('The Trevane sd-server package runs on Windows only')
      // The && gives an empty value if either script name is empty, so both have to be configured.
      requireConfigured(packages.createScript && packages.deleteScript, "scripts for the partner's Windows service")
      // Windows deletes no program that runs, and the folder is about to be replaced.
      await this.stopServers()
      yield { step: 'download', message: 'fetching the sd-server packages' }
      const archives = await fetchPackages({
        files: sdcppPackageFiles(this.#part, packages),
        serviceFolder,
        localFolder: settings.sdcppPackageDir,
        log,
        source: this.name,
        signal,
      })
      yield { step: 'extract', message: 'extracting the sd-server packages' }
      // Asks for the administrator's consent if the partner's service runs from this folder; a
      // refusal throws before anything is deleted.
      await this.#partnerService.removeFolder(install, serviceFolder)
      await mkdir(install, { recursive: true })
      for (const archive of archives) await unpack(archive, install)
      // Archives from the user's own folder are kept; only those that were downloaded into the
      // service folder are deleted.
      const downloaded = archives.filter((archive) => archive.startsWith(serviceFolder))
      await Promise.all(downloaded.map((archive) => withPatience(() => rm(archive, { force: true }), JUST_UNPACKED)))
      yield { step: 'configure-nmb-dit', message: 'checking nmb_dit_service' }
      // Writes the marker that #looksInstalled asks for, so the check on the next line can't come
      // earlier.
      await this.#partnerService.switchToOwnProgram()
      if (!this.#looksInstalled()) throw new Error(`The packages did not unpack into ${install}`)
    } finally {
      // Runs after a failure or a stop too, and looks at the disk: still true when the download
      // failed, false when the switch of the partner's service was refused.
      this.isSetUp = this.#looksInstalled()
    }
    // Reached only on success. Both questions start the new program, so they have to follow the
    // unpacking.
    await this.#readInstalledVersion()
    await this.detectDevices()
  }

  override async start(): Promise<BackendStatus> {
    // Without an installation nothing is started, and the present status is the answer.
    return this.isSetUp ? super.start() : this.currentStatus
  }

  protected stopServers(): Promise<void> {
    return this.#server.stop()
  }

  async uninstall(): Promise<void> {
    await this.stop()
    // Removes the whole service folder, downloads and copies of pictures included. If consent is
    // refused this throws, and the lines below don't run, so the service still counts as
    // installed.
    await this.#partnerService.removeFolder(this.#folders.service, this.#folders.service)
    this.isSetUp = false
    this.#installedVersion = undefined
    this.setStatus('notInstalled')
  }

  /** Chats load their model elsewhere. */
  async ensureBackendReadiness(): Promise<void> {}

  /** For the weights that a preset needs. Answers where the server listens. */
  async startForPreset(required: RequiredModel[]): Promise<string> {
    const models = resolveSdCppImageModels(required, this.host.modelFolder)
    if ('missing' in models) throw new Error(`The preset names no ${models.missing.join(', ')} file for sd-server`)
    if (this.setUpInProgress) throw new Error(`${PRODUCT} is being installed`)
    if (!this.isSetUp) throw new Error(`${PRODUCT} is not installed`)
    // Checked before the running server is touched, so a preset with a missing file doesn't cost
    // the user the weights already loaded.
    const lacking = [models.diffusionModel, models.vae, models.llm].find((file) => !existsSync(file))
    if (lacking) throw new Error(`Model file not found: ${lacking}`)

    // Undefined for the automatic entry, which leaves the choice of the device to the server.
    const device = this.devices.find(({ selected, id }) => selected && id !== AUTO_DEVICE.id)?.id
    const offloadFolder = this.host.settings.sdcppOffloadPath ?? undefined
    const wish: ImageWish = { ...models, model: models.diffusionModel, device, offloadFolder }
    // Both sides are built by the same line above, so their keys have the same order and equal
    // wishes give equal text. Another device or offload folder therefore means a restart, just as
    // other weights do.
    const fits = (served: ImageWish) => JSON.stringify(served) === JSON.stringify(wish)
    const { running } = this.#server
    // Whatever still loads is for a picture that nobody waits for any more.
    if (!running || !fits(running.wish)) await this.#server.stop()
    await this.#server.ensure(wish, fits, async () => {
      // The partner's service may have been changed or stopped since the installation, so it is
      // looked at again before the server is launched.
      await this.#partnerService.check()
      if (this.currentStatus !== 'running') this.setStatus('running')
      // Stored before the launch, because baseUrl is built from it and #awaitHealth asks that
      // address.
      const port = (this.port = await findFreePort(46000, 46999, this.port))
      this.updateStatus()
      const outputFolder = join(this.#folders.service, 'outputs')
      // ComfyUI saves the pictures; the server only keeps copies.
      await rm(outputFolder, { recursive: true, force: true })
      // Created again right after its removal, so the server begins with an empty folder that
      // exists.
      await mkdir(outputFolder, { recursive: true })
      if (offloadFolder) await mkdir(offloadFolder, { recursive: true })
      return {
        port,
        executable: this.#program,
        args: buildSdServerArgs({ ...wish, port, outputFolder }),
        cwd: this.#folders.install,
        env: process.env,
        ready: (child, output, signal) => this.#awaitHealth(child, output, signal),
      }
    })
    // Read only now, as the launch may have moved to another port.
    return this.baseUrl
  }

  stopImageServer(): Promise<void> {
    return this.#server.stop()
  }

  getImageServerUrl(): string | null {
    // The address is given only while there is a server, since the port alone outlasts it.
    return this.#server.running ? this.baseUrl : null
  }

  /**
   * Returns once the server reports 'ok' and throws in all other cases: a stop, a failed spawn, an
   * early exit, an error that the server reports, or the time limit.
   */
  async #awaitHealth(child: ChildProcess, output: ServerOutput, signal: AbortSignal) {
    // A monotonic clock, so a change of the system time neither shortens nor prolongs the wait.
    const deadline = performance.now() + HEALTH_TIMEOUT_MS
    // Never returns normally. The last ten lines of output go into the message, as they often hold
    // the real cause.
    const fail = async (reason: string) => {
      // An ended process may still have output in its pipes, so that is awaited first. A live one
      // is not waited for, since its output goes on.
      if (hasEnded(child)) await outputRead(child)
      output.flush()
      const last = output.tail.split('\n').slice(-10).join('\n')
      throw new Error(last ? `${reason}\n\nLast output from sd-server:\n${last}` : reason)
    }
    let startError: Error | undefined
    // A failed spawn arrives as an event, not as an exception, and an 'error' event without a
    // listener would bring down the application.
    child.once('error', (error) => (startError = error))
    // once() also rejects on 'error'. The catch turns that into a plain end, so the wait below
    // stops and the loop reports startError.
    const ended = once(child, 'exit').catch(() => undefined)
    while (performance.now() < deadline) {
      signal.throwIfAborted()
      if (startError) throw new Error(`sd-server could not be started: ${startError.message}`)
      if (hasEnded(child)) await fail(`sd-server exited during start-up with code ${describeExitCode(child.exitCode)}`)
      const health = await askHealth(`${this.baseUrl}/health`)
      if (health.state === 'ok') return
      if (health.state === 'error') await fail(`sd-server start-up problem ${health.code}: ${health.message}`)
      // Wakes early when the process exits or the start is stopped. The rejection of the aborted
      // delay is swallowed here, because throwIfAborted at the top of the loop raises the stop.
      await Promise.race([delay(this.#effects.pollMs, undefined, { signal }).catch(() => undefined), ended])
    }
    await fail('sd-server did not become ready within 10 minutes')
  }
}

async function askHealth(url: string) {
  try {
    // Limited to two seconds, so that a server which accepts the connection but doesn't answer
    // can't hold up the checks for an exit or the deadline.
    const response = await fetch(url, { signal: AbortSignal.timeout(2000) })
    return parseSdServerHealth(response.status, await response.text())
  } catch {
    // While the server isn't listening yet the connection is refused, which is normal during
    // loading. A real failure shows through the exit of the process or the deadline instead.
    return { state: 'loading' as const }
  }
}
