/**
 * The one folder that is both the shipped resources and the application's working tree: runtimes, backends, models,
 * settings and logs. It is the installation's own folder while that can be written; else a folder of the user's, or one
 * that all accounts share, filled from the installation. The first caller decides for the whole process, and it may
 * well be the logger, so problems go to the process's error output.
 */
import { randomUUID } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { buildInfo, isPackaged } from '../build/buildInfo.ts'
import { removeWhenFree } from '../files/atomicFile.ts'
import { grantUsersModifySync, installConfigAppliesTo, readInstallConfig, type InstallConfig } from './installConfig.ts'
import { seedResources } from './seeding.ts'

export interface RootsEnvironment {
  packaged: boolean
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  home: string
  version: string
  /** The resources folder of the running installation. */
  installResources: string
  sourceTree: string
  readInstallConfig(): InstallConfig | null
  canWrite(folder: string): boolean
  grantAllUsers(folder: string): boolean
}

export class ResourceRoots {
  readonly #at: RootsEnvironment
  #shared: boolean | undefined
  #writable: boolean | undefined
  #root: string | undefined

  constructor(environment: RootsEnvironment) {
    this.#at = environment
  }

  packagedResourcesRoot(): string {
    this.#root ??= this.#at.packaged ? this.#chooseRoot() : this.#at.installResources
    return this.#root
  }

  /** Where each user's own configuration lies: apart from the root only when all accounts share that. */
  writableConfigRoot(): string {
    const apart = this.#at.packaged && this.isSharedAllUsersInstall()
    return apart ? join(this.#userDataFolder(), 'config') : this.packagedResourcesRoot()
  }

  /** The shipped catalogues and pictures. */
  externalResourcesDir(): string {
    return resolve(this.#at.packaged ? this.packagedResourcesRoot() : join(this.#at.sourceTree, 'external'))
  }

  modesDir(): string {
    return join(this.#at.packaged ? this.packagedResourcesRoot() : this.#at.sourceTree, 'modes')
  }

  isSharedAllUsersInstall(): boolean {
    this.#shared ??= this.#decideShared()
    return this.#shared
  }

  /** The user's own copy of a configuration file, made from the shared one at its first use. */
  writableConfigFile(fileName: string): string {
    const target = join(this.writableConfigRoot(), fileName)
    const shipped = join(this.packagedResourcesRoot(), fileName)
    if (target === shipped || existsSync(target)) return target
    try {
      mkdirSync(dirname(target), { recursive: true })
      if (existsSync(shipped)) copyFileSync(shipped, target)
    } catch (error) {
      console.error(`[userConfig] failed to seed ${fileName}:`, error)
    }
    return target
  }

  #chooseRoot(): string {
    const shared = this.isSharedAllUsersInstall()
    const { installResources, version, grantAllUsers } = this.#at
    if (!shared && this.#installIsWritable()) return installResources
    const root = (shared && this.#sharedRoot()) || join(this.#userDataFolder(), 'resources')
    try {
      seedResources({ from: installResources, to: root, version, grantAllUsers: shared ? grantAllUsers : undefined })
    } catch (error) {
      console.error('[zmbxRoot] failed to seed resources dir:', error)
    }
    return root
  }

  #decideShared(): boolean {
    const config = this.#at.platform === 'win32' ? this.#at.readInstallConfig() : null
    if (config?.modelFolderMode !== 'shared') return false
    const installDir = dirname(this.#at.installResources)
    const applies = installConfigAppliesTo(config, installDir, () => this.#installIsWritable())
    if (!applies) console.error(`[zmbxRoot] machine install config belongs to another install: ${installDir}`)
    return applies
  }

  #sharedRoot(): string | undefined {
    const folder = this.#at.readInstallConfig()?.sharedResourcesDir?.trim()
    return folder ? join(folder, 'resources') : undefined
  }

  /** No blank may get into this path: Python's environments don't bear any. */
  #userDataFolder(): string {
    const { platform, env, home } = this.#at
    const base =
      platform === 'win32'
        ? env.LOCALAPPDATA?.trim() || join(home, 'AppData', 'Local')
        : env.XDG_DATA_HOME?.trim() || join(home, '.local', 'share')
    return join(base, 'zembrix')
  }

  #installIsWritable(): boolean {
    this.#writable ??= this.#at.canWrite(this.#at.installResources)
    return this.#writable
  }
}

/** Tries it: permissions alone don't tell of read-only images and protected folders. */
export function canWrite(folder: string): boolean {
  const probe = join(folder, `.zmbx-write-probe-${randomUUID()}`)
  try {
    writeFileSync(probe, '')
  } catch {
    return false
  }
  // Whoever could write it may write, also when a virus scanner holds it for seconds.
  removeWhenFree(probe)
  return true
}

let processRoots: ResourceRoots | undefined

function roots(): ResourceRoots {
  if (processRoots) return processRoots
  const sourceTree = join(import.meta.dirname, '..', '..', '..', '..')
  const besideProgram = join(dirname(process.argv[1] ?? ''), '..', 'resources')
  // A development run keeps what it installs and downloads inside the project, where git ignores it.
  const fallback = isPackaged() ? besideProgram : join(sourceTree, 'release', 'development')
  processRoots = new ResourceRoots({
    packaged: isPackaged(),
    platform: process.platform,
    env: process.env,
    home: homedir(),
    version: buildInfo().productVersion,
    installResources: resolve(process.env.ZMBX_RESOURCES_PATH || fallback),
    sourceTree,
    readInstallConfig,
    canWrite,
    grantAllUsers: grantUsersModifySync,
  })
  return processRoots
}

export function packagedResourcesRoot(): string {
  return roots().packagedResourcesRoot()
}

export function writableConfigRoot(): string {
  return roots().writableConfigRoot()
}

export function externalResourcesDir(): string {
  return roots().externalResourcesDir()
}

export function modesDir(): string {
  return roots().modesDir()
}

export function isSharedAllUsersInstall(): boolean {
  return roots().isSharedAllUsersInstall()
}

export function writableConfigFile(fileName: string): string {
  return roots().writableConfigFile(fileName)
}
