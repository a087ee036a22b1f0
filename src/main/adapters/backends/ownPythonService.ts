/**
 * A Python service of ours. It has no packages to install, so where uv is missing (a run from source) a plain environment
 * of the machine's Python does.
 */
import type { ChildProcess } from 'node:child_process'
import { join } from 'node:path'
import { BACKENDS } from '../../../common/lib/backends.ts'
import type { PlainServiceName, InferenceDevice } from '../../../common/types/services.ts'
import { makeServerKey } from '../../kernel/loopback/serverKeys.ts'
import { spawnBackend } from '../install/processes/ownedProcesses.ts'
import type { ProcessSignature } from '../install/processes/staleProcesses.ts'
import { checkBackendWithDetails, installBackend } from '../install/python/environments.ts'
import { createPlainVenv, isPlainVenv, plainVenvIsUsable } from '../install/python/plainVenv.ts'
import { hasUv, uvPath, type UvTools } from '../install/python/uv.ts'
import { NO_PIP_CONFIG } from '../install/tools.ts'
import type { BackendHost } from './apiService.ts'
import { GitService } from './gitService.ts'
import { LongLivedPythonApiService } from './longLivedPythonApiService.ts'
import type { InstallationStep } from './recordInstallation.ts'
import { venvEnvironment } from './venvEnvironment.ts'

export abstract class OwnPythonService extends LongLivedPythonApiService {
  readonly serviceDir: string
  readonly pythonEnvDir: string
  devices: InferenceDevice[] = [{ id: '*', name: 'Auto select device', selected: true }]
  readonly #project: string
  readonly #uv: UvTools
  readonly #git: GitService
  #loopbackToken = makeServerKey(this.port)

  constructor(name: PlainServiceName, port: number, host: BackendHost) {
    super(name, port, host)
    this.#project = BACKENDS[name].folder
    this.serviceDir = join(host.installRoot, this.#project)
    this.pythonEnvDir = join(this.serviceDir, '.venv')
    this.#uv = { root: host.installRoot, tools: host.toolsDir, log: host.log, isSharedInstall: host.isSharedInstall }
    this.#git = new GitService(host)
  }

  /** What only this service's program reads. */
  protected abstract ownVariables(): Record<string, string>

  protected installVariables(): Record<string, string> | undefined {
    return undefined
  }

  get healthEndpointUrl(): string {
    return `${this.baseUrl}/healthy`
  }

  getLoopbackAuthToken(): string {
    return this.#loopbackToken
  }

  /**
   * Also an installation that an earlier run left behind: it would go on writing into environments that are being made
   * anew.
   */
  override orphanSignatures(): ProcessSignature[] {
    return [...super.orphanSignatures(), [uvPath(this.#uv)]]
  }

  async serviceIsSetUp(): Promise<boolean> {
    if (isPlainVenv(this.pythonEnvDir) || !(await hasUv(this.#uv))) return plainVenvIsUsable(this.pythonEnvDir)
    const { venvExists, envMismatch } = await checkBackendWithDetails(this.#uv, this.#project, this.pythonEnvDir)
    return venvExists && !envMismatch
  }

  async detectDevices(): Promise<void> {}

  protected async *installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep> {
    yield { step: 'start', message: 'starting to set up environment' }
    yield { step: 'install dependencies', message: 'installing dependencies' }
    await this.installCleanPythonEnv(() => this.#install(stopped))
    yield { step: 'install dependencies', message: 'dependencies installed' }
  }

  async #install(stopped?: AbortSignal): Promise<void> {
    if (await hasUv(this.#uv)) {
      await installBackend({ ...this.#uv, signal: stopped }, this.#project, { env: this.installVariables() })
    } else await createPlainVenv(this.pythonEnvDir, stopped)
    stopped?.throwIfAborted()
  }

  spawnAPIProcess(): ChildProcess {
    this.#loopbackToken = makeServerKey(this.port)
    return spawnBackend(this.venvPythonPath, [this.serverEntryScript, '--port', String(this.port)], {
      owner: this.name,
      cwd: this.serviceDir,
      env: {
        ...process.env,
        ...venvEnvironment(this.pythonEnvDir, this.#git.dir),
        ...NO_PIP_CONFIG,
        ...this.ownVariables(),
        ZMBX_LOOPBACK_TOKEN: this.#loopbackToken,
      },
    })
  }
}
