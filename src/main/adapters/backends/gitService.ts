/** The git that installers run: a portable one in the install root on Windows, the system's elsewhere. */
import { existsSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Log } from '../../observability/log.ts'
import { fetchInstallArtifact } from '../install/fetchInstallArtifact.ts'
import { codeHost, portableGit, requireConfigured } from '../install/outsideAddresses.ts'
import { existingFileOrError, ProcessError, spawnProcessAsync } from '../install/processes/osProcessHelper.ts'
import { NO_PIP_CONFIG, sha256 } from '../install/tools.ts'

export interface GitServiceOptions {
  installRoot: string
  /** The folder of shipped tools, which holds the archive extractor. */
  toolsDir: string
  log: Log
}

/** Git would wait for a connection that brings nothing as long as it is open. */
export const NO_ENDLESS_WAIT = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: '120' }

let installing: Promise<void> | undefined

export class GitService {
  readonly name = 'git'
  readonly dir: string
  readonly #options: GitServiceOptions

  constructor(options: GitServiceOptions) {
    this.#options = options
    this.dir = process.platform === 'win32' ? join(options.installRoot, 'portable-git') : '/usr/bin'
  }

  getExePath(): string {
    return process.platform === 'win32' ? join(this.dir, 'cmd', 'git.exe') : join(this.dir, 'git')
  }

  /** Installs git when it doesn't run; services that find it missing at the same moment share one installation. */
  async ensureInstalled(): Promise<void> {
    try {
      await this.run(['--version'])
    } catch (error) {
      this.#options.log.info(`warning: ${error}`, this.name)
      await (installing ??= this.install().finally(() => {
        installing = undefined
      }))
    }
  }

  /** Gives the standard output. */
  async run(args: string[], env: NodeJS.ProcessEnv = {}, workDir?: string, signal?: AbortSignal): Promise<string> {
    const { log } = this.#options
    const certificates = join(this.dir, 'mingw64', 'etc', 'ssl', 'certs', 'ca-bundle.crt')
    try {
      return await spawnProcessAsync(existingFileOrError(this.getExePath()), args, {
        log: (text) => log.info(text, this.name),
        cwd: workDir,
        signal,
        env: {
          ...(process.platform === 'win32' && { GIT_SSL_CAINFO: certificates }),
          ...env,
          ...NO_PIP_CONFIG,
        },
      })
    } catch (error) {
      if (error instanceof ProcessError) {
        const { duration, stdout, stderr } = error.result
        log.error(`${error.message}, after ${duration}ms${stderr ? `\nSTDERR: ${stderr}` : ''}`, this.name, true)
        if (stdout) log.info(`STDOUT: ${stdout}`, this.name)
      }
      throw error
    }
  }

  async install(): Promise<void> {
    if (process.platform !== 'win32') {
      throw new Error(
        'git not found. Install it with your package manager (Ubuntu: sudo apt-get install git) and retry setup.',
      )
    }
    const { installRoot, toolsDir, log } = this.#options
    log.info('start installing', this.name)
    const archive = join(installRoot, 'portable-git.7z.exe')
    await this.#download(archive)
    await spawnProcessAsync(join(toolsDir, '7zr.exe'), ['x', archive, `-o${this.dir}`, '-y']).catch((error) => {
      throw new Error(`Unzip error: ${error}`)
    })
    log.info('Unzipping git archive successful', this.name)
    await rm(archive, { force: true })
  }

  async #download(archive: string): Promise<void> {
    const { log } = this.#options
    const expected = requireConfigured(portableGit.sha256, 'checksum of the portable git')
    if (existsSync(archive)) {
      if ((await sha256(archive)) === expected) return log.info('Using existing git archive', this.name)
      log.error('Removing broken git archive', this.name)
      await rm(archive, { force: true })
    }
    log.info('downloading git archive', this.name)
    const response = await fetchInstallArtifact(codeHost() + portableGit.path)
    if (response.status !== 200 || !response.body) throw new Error(`Failed to download git: ${response.statusText}`)
    await writeFile(archive, response.body)
    if ((await sha256(archive)) !== expected) throw new Error(`Checksum mismatch: ${archive}`)
    log.info('git archive successfully downloaded', this.name)
  }
}
