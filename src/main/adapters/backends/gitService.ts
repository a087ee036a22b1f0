/** The git that installers run: the system's; on Windows, where few have one, a portable one in the install root. */
import { existsSync } from 'node:fs'
import { chmod, rm } from 'node:fs/promises'
import { delimiter, dirname, join } from 'node:path'
import { told } from '../../../common/lib/codedTexts.ts'
import type { Log } from '../../observability/log.ts'
import { fetchInstallArtifact, removeDownload } from '../install/fetchInstallArtifact.ts'
import { codeHost, portableGit, requireConfigured } from '../install/outsideAddresses.ts'
import { saveResponse } from '../install/patientDownload.ts'
import { existingFileOrError, ProcessError, spawnProcessAsync } from '../install/processes/osProcessHelper.ts'
import { NO_PIP_CONFIG, sha256 } from '../install/tools.ts'

interface GitServiceOptions {
  installRoot: string
  log: Log
  platform?: NodeJS.Platform
}

/** Git would wait for a connection that brings nothing as long as it is open. */
const NO_ENDLESS_WAIT = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: '120' }

/** Code hosts ask whoever wants a repository that doesn't exist to sign in, and nobody could answer. */
const NO_QUESTIONS = { GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: '', SSH_ASKPASS: '', GCM_INTERACTIVE: 'never' }

/**
 * The portable one would trust only a list of its own, and a company's network may sign for every server. Such a network
 * often keeps nobody informed of what it has revoked, and the question for it would fail.
 */
const TRUST_AS_WINDOWS_DOES = { 'http.sslBackend': 'schannel', 'http.schannelCheckRevoke': 'false' }

let installing: Promise<void> | undefined

export class GitService {
  readonly name = 'git'
  readonly dir: string
  readonly #options: GitServiceOptions
  readonly #isWindows: boolean
  /** What the portable one is unpacked from. It goes last: while it is there, the unpacking hasn't come to its end. */
  readonly #archive: string

  constructor(options: GitServiceOptions) {
    this.#options = options
    this.#isWindows = (options.platform ?? process.platform) === 'win32'
    this.dir = this.#isWindows ? join(options.installRoot, 'portable-git') : '/usr/bin'
    this.#archive = join(options.installRoot, 'portable-git.7z.exe')
  }

  getExePath(): string {
    if (!this.#isWindows) return join(this.dir, 'git')
    const portable = join(this.dir, 'cmd', 'git.exe')
    return this.#hasPortable() ? portable : (usersGit() ?? portable)
  }

  #hasPortable(): boolean {
    return existsSync(join(this.dir, 'cmd', 'git.exe')) && !existsSync(this.#archive)
  }

  #windowsSettings(): NodeJS.ProcessEnv {
    return asVariables({
      ...(this.#hasPortable() && TRUST_AS_WINDOWS_DOES),
      // Else it fails on a path of more than 260 letters.
      'core.longpaths': 'true',
      // Else it refuses what another account has installed for all.
      'safe.directory': '*',
    })
  }

  /** Installs git when it doesn't run; services that find it missing at the same moment share one installation. */
  async ensureInstalled(): Promise<void> {
    try {
      await this.run(['--version'])
    } catch (error) {
      this.#options.log.info(`warning: ${error}`, this.name)
      await this.#installOnce()
    }
  }

  #installOnce(): Promise<void> {
    return (installing ??= this.install().finally(() => {
      installing = undefined
    }))
  }

  /**
   * The shell that most commands are written for comes with git on Windows, and is fetched when there is none. One on the
   * search path may be another system's, without the user's programs. Nothing elsewhere, where every system has one.
   */
  ensureShell = async (): Promise<string | undefined> => {
    if (!this.#isWindows) return undefined
    const shellOf = (git: string) => join(dirname(dirname(git)), 'bin', 'bash.exe')
    const portable = shellOf(join(this.dir, 'cmd', 'git.exe'))
    const users = usersGit()
    if (users && existsSync(shellOf(users))) return shellOf(users)
    if (!this.#hasPortable()) await this.#installOnce()
    return portable
  }

  /** Gives the standard output. */
  async run(args: string[], workDir?: string, signal?: AbortSignal): Promise<string> {
    const { log } = this.#options
    try {
      return await spawnProcessAsync(existingFileOrError(this.getExePath()), args, {
        log: (text) => log.info(text, this.name),
        cwd: workDir,
        signal,
        env: {
          ...(this.#isWindows && this.#windowsSettings()),
          ...NO_QUESTIONS,
          ...NO_ENDLESS_WAIT,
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
    if (!this.#isWindows) {
      const words =
        'git not found. Install it with your package manager (Ubuntu: sudo apt-get install git) and retry setup.'
      throw Object.assign(new Error(words), told('install/no-program', { program: 'git' }))
    }
    const { log } = this.#options
    log.info('start installing', this.name)
    await this.#download()
    await rm(this.dir, { recursive: true, force: true })
    // It takes quotes behind the option, not around it.
    await spawnProcessAsync(this.#archive, ['-y', `-o"${this.dir}"`], { windowsVerbatimArguments: true }).catch(
      (error) => {
        throw new Error(`Unzip error: ${error}`)
      },
    )
    log.info('Unzipping git archive successful', this.name)
    await removeDownload(this.#archive)
  }

  async #download(): Promise<void> {
    const { log } = this.#options
    const archive = this.#archive
    const expected = requireConfigured(portableGit.sha256, 'checksum of the portable git')
    if (existsSync(archive)) {
      if ((await sha256(archive)) === expected) return log.info('Using existing git archive', this.name)
      log.error('Removing broken git archive', this.name)
      await rm(archive, { force: true })
    }
    log.info('downloading git archive', this.name)
    const address = codeHost() + portableGit.path
    const response = await fetchInstallArtifact(address)
    if (response.status !== 200 || !response.body) throw new Error(`Failed to download git: ${response.statusText}`)
    await saveResponse(address, response, archive)
    // It unpacks itself.
    await chmod(archive, 0o755)
    if ((await sha256(archive)) !== expected) throw new Error(`Checksum mismatch: ${archive}`)
    log.info('git archive successfully downloaded', this.name)
  }
}

/** The way in which git takes settings for one run. */
function asVariables(settings: Record<string, string>): NodeJS.ProcessEnv {
  const entries = Object.entries(settings)
  const variables = entries.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ])
  return { GIT_CONFIG_COUNT: String(entries.length), ...Object.fromEntries(variables) }
}

function usersGit(): string | undefined {
  const { PATH = '', ProgramFiles = '' } = process.env
  const folders = [...PATH.split(delimiter), join(ProgramFiles, 'Git', 'cmd')]
  return folders.map((folder) => join(folder, 'git.exe')).find((path) => existsSync(path))
}
