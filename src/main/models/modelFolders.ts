/**
 * Where each kind of model lies, by path key. The configuration file belongs to the user: a folder that wasn't touched
 * keeps the very text it was written with, new kinds are added, and the file's first state is kept for a restore. A
 * file that can't be read must never keep the application from starting.
 */
import { copyFileSync, existsSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { withoutByteOrderMark } from '../../common/lib/byteOrderMark.ts'
import { told } from '../../common/lib/codedTexts.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import { settlesWithin } from '../../common/lib/settlesWithin.ts'
import type { CreateAppErrorInput } from '../../common/types/errors.ts'
import type { ModelLists, ModelPaths } from '../../common/types/models.ts'
import { isPackaged } from '../kernel/build/buildInfo.ts'
import { readTextSync, replaceFileSync, setUnusableFileAside } from '../kernel/files/atomicFile.ts'
import { pathInside } from '../kernel/files/folderPaths.ts'
import {
  canWrite,
  externalResourcesDir,
  packagedResourcesRoot,
  writableConfigFile,
} from '../kernel/resources/resourcesRoot.ts'
import type { Log } from '../observability/log.ts'
import { wake } from './entriesBelow.ts'
import { SHIPPED_MODEL_FOLDERS } from './shippedModelFolders.ts'

interface ModelFoldersDeps {
  configPath: string
  /** The folders that the release ships; they fill in what the configuration lacks. */
  shippedPath?: string
  builtIn: Readonly<Record<string, string>>
  /** What relative folders are relative to. */
  baseFolder: string
  log: Pick<Log, 'warn'>
  tellUser(failure: CreateAppErrorInput): void
}

type FolderMap = Map<string, string>

const SOURCE = 'host-backend'
/** One that is awake answers in a few. */
const WAKING_MS = 200

export class PathsManager {
  /** Absolute folders by path key. */
  readonly modelPaths: ModelPaths = { ggufLLM: '', karvexLLM: '', embedding: '' }
  readonly #options: ModelFoldersDeps
  readonly #snapshotPath: string
  /** The folders exactly as the file writes them. */
  #written: FolderMap = new Map()
  #indentation = 2
  #isWritable = true

  constructor(deps: ModelFoldersDeps) {
    this.#options = deps
    this.#snapshotPath = deps.configPath.replace(/\.json$/, '.defaults.json')
    this.loadConfig()
    this.#takeSnapshot()
  }

  loadConfig() {
    const { configPath, shippedPath, builtIn } = this.#options
    const missing = !existsSync(configPath)
    const text = missing ? undefined : this.#readUsable(configPath)
    const folders = text === undefined ? this.#fallback() : parseFolders(text)
    if (text !== undefined) this.#indentation = /\n(\s+)"/.exec(text)?.[1]?.length ?? 4

    const known = folders.size
    const shipped =
      shippedPath && shippedPath !== configPath ? this.#readShipped(shippedPath) : new Map<string, string>()
    for (const [key, folder] of [...shipped, ...Object.entries(builtIn)]) {
      if (!folders.has(key)) folders.set(key, folder)
    }
    this.#written = folders
    Object.assign(this.modelPaths, this.#resolved(folders))
    if (missing || (text !== undefined && folders.size > known)) this.#saveAdditions()
  }

  /** Moves the named folders; the others stay, to the letter. Throws, with nothing moved, when it can't be saved. */
  updateModelPaths(changes: Partial<ModelPaths>) {
    const moved = new Map<string, string>()
    for (const [key, folder] of Object.entries(changes)) {
      const path = folder?.trim() ? resolve(this.#options.baseFolder, folder) : this.modelPaths[key]
      if (path && path !== this.modelPaths[key]) moved.set(key, path)
    }
    if (moved.size === 0) return
    const folders = new Map(this.#written)
    for (const [key, path] of moved) folders.set(key, pathInside(this.#options.baseFolder, path) ?? path)
    this.#save(folders)
    this.#written = folders
    Object.assign(this.modelPaths, Object.fromEntries(moved))
  }

  /** Puts the configuration's first state back, byte for byte. */
  restoreDefaultModelPaths(): ModelPaths {
    if (existsSync(this.#snapshotPath)) {
      const snapshot = readFileSync(this.#snapshotPath)
      parseFolders(snapshot.toString('utf8'))
      replaceFileSync(this.#options.configPath, snapshot)
      this.loadConfig()
    }
    return this.modelPaths
  }

  scanAll(): ModelLists {
    return { embedding: [] }
  }

  /**
   * Whether a download could be put where language models go, or into the nearest folder that exists. The window opens with
   * the answer, so a disk that is still waking up counts as it did before.
   */
  async isModelDirWritable(): Promise<boolean> {
    let folder = this.modelPaths.ggufLLM
    const look = wake(folder).then(() => {
      while (!existsSync(folder) && dirname(folder) !== folder) folder = dirname(folder)
      this.#isWritable = canWrite(folder)
    })
    await settlesWithin(look, WAKING_MS)
    return this.#isWritable
  }

  #resolved(folders: FolderMap): Record<string, string> {
    return Object.fromEntries([...folders].map(([key, folder]) => [key, resolve(this.#options.baseFolder, folder)]))
  }

  /** The file's text when it holds folders; otherwise tells the user, since their own folders are out of reach. */
  #readUsable(path: string): string | undefined {
    try {
      const text = readTextSync(path)
      parseFolders(text)
      return text
    } catch (error) {
      this.#options.log.warn(`Could not read the model folders from ${path}: ${error}`, SOURCE)
      this.#options.tellUser({
        code: 'model/folders-unusable',
        category: 'model',
        severity: 'warning',
        ...told('models/folders-unreadable', { path }),
        technicalMessage: String(error),
      })
      return undefined
    }
  }

  #fallback(): FolderMap {
    for (const path of [this.#snapshotPath, this.#options.shippedPath]) {
      if (!path || path === this.#options.configPath || !existsSync(path)) continue
      const folders = this.#readShipped(path)
      if (folders.size > 0) return folders
    }
    return new Map()
  }

  #readShipped(path: string): FolderMap {
    try {
      return existsSync(path) ? parseFolders(readFileSync(path, 'utf8')) : new Map()
    } catch (error) {
      this.#options.log.warn(`Could not read shipped model defaults from ${path}: ${error}`, SOURCE)
      return new Map()
    }
  }

  /** A read-only installation can't keep them; they serve this run all the same. */
  #saveAdditions() {
    try {
      this.#save(this.#written)
    } catch (error) {
      this.#options.log.warn(`Could not write migrated model paths to ${this.#options.configPath}: ${error}`, SOURCE)
    }
  }

  #save(folders: FolderMap) {
    const { configPath } = this.#options
    if (existsSync(configPath) && !isUsable(configPath)) setUnusableFileAside(configPath)
    replaceFileSync(configPath, `${JSON.stringify(Object.fromEntries(folders), null, this.#indentation)}\n`)
  }

  /** Once and never again, so that a later start doesn't take the user's folders for the defaults. */
  #takeSnapshot() {
    const { configPath, log } = this.#options
    if (existsSync(this.#snapshotPath) || !isUsable(configPath)) return
    try {
      copyFileSync(configPath, this.#snapshotPath)
    } catch (error) {
      log.warn(`Could not snapshot default model paths to ${this.#snapshotPath}: ${error}`, SOURCE)
    }
  }
}

/** Throws on anything but a JSON object; a member that is no text isn't a folder. */
function parseFolders(text: string): FolderMap {
  const content: unknown = JSON.parse(withoutByteOrderMark(text))
  if (!isRecord(content)) throw new Error('not a JSON object')
  return new Map(Object.entries(content).filter((entry): entry is [string, string] => typeof entry[1] === 'string'))
}

function isUsable(path: string): boolean {
  try {
    parseFolders(readTextSync(path))
    return true
  } catch {
    return false
  }
}

/** The model folders of this installation. */
export function openModelFolders(options: Pick<ModelFoldersDeps, 'log' | 'tellUser'>): PathsManager {
  return new PathsManager({ ...options, ...(isPackaged() ? packagedFiles() : developmentFiles()) })
}

function packagedFiles() {
  return {
    configPath: writableConfigFile('model_config.json'),
    shippedPath: join(packagedResourcesRoot(), 'model_config.json'),
    builtIn: SHIPPED_MODEL_FOLDERS,
    baseFolder: dirname(packagedResourcesRoot()),
  }
}

function developmentFiles() {
  return {
    configPath: join(externalResourcesDir(), 'model_config.dev.json'),
    shippedPath: join(externalResourcesDir(), 'model_config.dev.defaults.json'),
    builtIn: {},
    baseFolder: packagedResourcesRoot(),
  }
}
