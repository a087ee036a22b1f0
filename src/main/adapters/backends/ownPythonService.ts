/**
 * A Python service of ours. Most have no packages to install, so where uv is missing (a run from source) a plain
 * environment of the machine's Python does.
 */
import type { ChildProcess } from 'node:child_process'
import type { InferenceDevice } from '../../../common/types/services.ts'
import { makeServerKey } from '../../kernel/loopback/serverKeys.ts'
import { spawnBackend } from '../install/processes/ownedProcesses.ts'
import { checkBackendWithDetails, installBackend } from '../install/python/environments.ts'
import { createPlainVenv, isPlainVenv, plainVenvIsUsable } from '../install/python/plainVenv.ts'
import { hasUv } from '../install/python/uv.ts'
import { NO_PIP_CONFIG } from '../install/tools.ts'
import { LongLivedPythonApiService } from './longLivedPythonApiService.ts'
import type { InstallationStep } from './recordInstallation.ts'
import { venvEnvironment } from './venvEnvironment.ts'

/**
 * Subclasses supply the program and its variables through ownVariables and, if needed,
 * installVariables. Installation, the set-up check and the start are shared here, and the first
 * two choose between uv and a plain environment.
 */
export abstract class OwnPythonService extends LongLivedPythonApiService {
  devices: InferenceDevice[] = [{ id: '*', name: 'Auto select device', selected: true }]
  /**
   * Made at construction too, so that getLoopbackAuthToken has an answer before the first start.
   */
  #loopbackToken = makeServerKey(this.port)

  /** What only this service's program reads. */
  protected abstract ownVariables(): NodeJS.ProcessEnv

  /**
   * Extra variables for the uv installation only; a plain environment is created without them.
   */
  protected installVariables(): Record<string, string> | undefined {
    return undefined
  }

  get healthEndpointUrl(): string {
    return `${this.baseUrl}/healthy`
  }

  getLoopbackAuthToken(): string {
    return this.#loopbackToken
  }

  protected get environment(): NodeJS.ProcessEnv {
    return venvEnvironment(this.pythonEnvDir, this.git.dir)
  }

  /**
   * An environment that was made plain is judged as plain even when uv has turned up since,
   * because the project check goes through uv. Without uv the plain check is the only one left.
   */
  async serviceIsSetUp(): Promise<boolean> {
    if (isPlainVenv(this.pythonEnvDir) || !(await hasUv(this.uv))) return plainVenvIsUsable(this.pythonEnvDir)
    const { venvExists, envMismatch } = await checkBackendWithDetails(this.uv, this.project, this.pythonEnvDir)
    return venvExists && !envMismatch
  }

  /**
   * Nothing is probed, so the list keeps its single '*' entry.
   */
  async detectDevices(): Promise<void> {}

  protected async *installationSteps(stopped?: AbortSignal): AsyncGenerator<InstallationStep> {
    yield { step: 'start', message: 'starting to set up environment' }
    yield { step: 'install dependencies', message: 'installing dependencies' }
    await this.installCleanPythonEnv(() => this.#install(stopped))
    yield { step: 'install dependencies', message: 'dependencies installed' }
  }

  async #install(stopped?: AbortSignal): Promise<void> {
    if (await hasUv(this.uv)) {
      await installBackend({ ...this.uv, signal: stopped }, this.project, { env: this.installVariables() })
    } else await createPlainVenv(this.pythonEnvDir, stopped)
    // A stop that came while the work still ran to its end must count as a failure, or
    // 'dependencies installed' would be told after it.
    stopped?.throwIfAborted()
  }

  spawnAPIProcess(): ChildProcess {
    // Each start gets a new token. It has to be stored before the spawn, as callers read the same
    // field that the child receives.
    this.#loopbackToken = makeServerKey(this.port)
    // In env the later entries win: ownVariables can override the environment and the pip
    // settings, but the token comes last and can't be replaced.
    return spawnBackend(this.venvPythonPath, [this.serverEntryScript, '--port', String(this.port)], {
      owner: this.name,
      cwd: this.serviceDir,
      env: {
        ...process.env,
        ...this.environment,
        ...NO_PIP_CONFIG,
        ...this.ownVariables(),
        ZMBX_LOOPBACK_TOKEN: this.#loopbackToken,
      },
    })
  }
}
