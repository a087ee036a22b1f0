/**
 * The one backend that every installation needs: it downloads models and answers questions about them. It has no
 * packages to install, so where uv is missing (a run from source) a plain environment of the machine's Python does.
 */
import type { ChildProcess } from 'node:child_process'
import { delimiter, join } from 'node:path'
import type { InferenceDevice, SetupProgress } from '../../../common/types/services.ts'
import { resolveProductMode } from '../../../common/types/settings.ts'
import { spawnBackend } from '../install/ownedProcesses.ts'
import { checkBackend, installBackend } from '../install/python/environments.ts'
import { createPlainVenv, isPlainVenv, plainVenvRuns } from '../install/python/plainVenv.ts'
import { hasUv, uvPath, type UvTools } from '../install/python/uv.ts'
import type { ProcessSignature } from '../install/staleProcesses.ts'
import type { BackendHost } from './apiService.ts'
import { createEnhancedErrorDetails } from './errorDetails.ts'
import { GitService } from './gitService.ts'
import { LongLivedPythonApiService } from './longLivedPythonApiService.ts'
import { drawLoopbackToken } from './loopbackToken.ts'

const project = 'service'

export class AiBackendService extends LongLivedPythonApiService {
  readonly isRequired = true
  readonly serviceDir: string
  readonly pythonEnvDir: string
  devices: InferenceDevice[] = [{ id: '*', name: 'Auto select device', selected: true }]
  readonly #uv: UvTools
  readonly #git: GitService
  #loopbackToken = drawLoopbackToken()

  constructor(port: number, host: BackendHost) {
    super('ai-backend', port, host)
    this.serviceDir = join(host.installRoot, project)
    this.pythonEnvDir = join(this.serviceDir, '.venv')
    this.#uv = { root: host.installRoot, tools: host.toolsDir, log: host.log, isSharedInstall: host.isSharedInstall }
    this.#git = new GitService(host)
  }

  get healthEndpointUrl(): string {
    return `${this.baseUrl}/healthy`
  }

  getLoopbackAuthToken(): string {
    return this.#loopbackToken
  }

  /** Also an installation that an earlier run left behind: it would go on writing into environments that are being made anew. */
  override orphanSignatures(): ProcessSignature[] {
    return [...super.orphanSignatures(), [uvPath(this.#uv)]]
  }

  async serviceIsSetUp(): Promise<boolean> {
    if (isPlainVenv(this.pythonEnvDir) || !(await hasUv(this.#uv))) return plainVenvRuns(this.pythonEnvDir)
    return checkBackend(this.#uv, project).then(
      () => true,
      () => false,
    )
  }

  async detectDevices(): Promise<void> {}

  async *set_up(stopped?: AbortSignal): AsyncGenerator<SetupProgress> {
    const record = (step: string, status: SetupProgress['status'], debugMessage: string): SetupProgress => ({
      serviceName: this.name,
      step,
      status,
      debugMessage,
    })
    let step = 'start'
    this.setStatus('installing')
    this.host.log.info('setting up service', this.name)
    try {
      yield record(step, 'executing', 'starting to set up environment')
      // This service runs without git, so a machine without it must not be kept from its first window.
      await this.#git.ensureInstalled().catch((error: Error) => this.host.log.warn(error.message, this.name))

      step = 'install dependencies'
      yield record(step, 'executing', 'installing dependencies')
      await this.installCleanPythonEnv(() => this.#install(stopped))
      yield record(step, 'executing', 'dependencies installed')
    } catch (error) {
      if (stopped?.aborted) {
        this.isSetUp = await this.serviceIsSetUp()
        this.setStatus(this.isSetUp ? 'notYetStarted' : 'notInstalled')
        return yield record(step, 'failed', 'Installation stopped')
      }
      this.host.log.warn(`Set up of service failed due to ${error}`, this.name, true)
      this.setStatus('installationFailed')
      yield {
        ...record(step, 'failed', `Failed to setup python environment due to ${error}`),
        errorDetails: createEnhancedErrorDetails(error, `${step} operation`),
      }
      return
    }
    this.setStatus('notYetStarted')
    yield record('end', 'success', 'service set up completely')
  }

  async #install(stopped?: AbortSignal): Promise<void> {
    if (await hasUv(this.#uv)) {
      const env = resolveProductMode(this.host.settings) === 'voridu' ? { UV_TORCH_BACKEND: 'cu128' } : undefined
      await installBackend({ ...this.#uv, signal: stopped }, project, { env })
    } else await createPlainVenv(this.pythonEnvDir, stopped)
    stopped?.throwIfAborted()
  }

  spawnAPIProcess(): ChildProcess {
    this.#loopbackToken = drawLoopbackToken()
    const inEnvironment = (folder: string) => join(this.pythonEnvDir, folder)
    const path = [
      inEnvironment('bin'),
      inEnvironment('Scripts'),
      inEnvironment(join('Library', 'bin')),
      process.env.PATH,
      join(this.#git.dir, 'cmd'),
    ]
    return spawnBackend(this.venvPythonPath, [this.serverEntryScript, '--port', String(this.port)], {
      owner: this.name,
      cwd: this.serviceDir,
      env: {
        ...process.env,
        VIRTUAL_ENV: this.pythonEnvDir,
        PATH: path.filter(Boolean).join(delimiter),
        PYTHONNOUSERSITE: 'true',
        PYTHONIOENCODING: 'utf-8',
        HF_ENDPOINT: this.host.settings.huggingfaceEndpoint,
        PIP_CONFIG_FILE: process.platform === 'win32' ? 'nul' : '/dev/null',
        ZMBX_LOOPBACK_TOKEN: this.#loopbackToken,
      },
    })
  }
}
