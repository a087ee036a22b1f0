/**
 * Which version of each backend an installation fetches, and which models the application offers. Both come as files
 * with the release, and the release repository may hold newer copies of them. A run asks for each at most once and
 * keeps the outcome, also a failure. Without a repository nothing is ever requested.
 */
import { existsSync, readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { perBackend } from '../../../common/lib/backends.ts'
import { ModelSchema, type Model } from '../../../common/types/models.ts'
import {
  BackendVersionSchema,
  type BackendServiceName,
  type BackendVersionWire,
} from '../../../common/types/services.ts'
import type { LocalSettings } from '../../../common/types/settings.ts'
import { buildInfo } from '../../kernel/build/buildInfo.ts'
import { externalResourcesDir } from '../../kernel/resources/resourcesRoot.ts'
import type { Log } from '../../observability/log.ts'
import { codeHost } from './outsideAddresses.ts'

/**
 * The order matters: the three named entries override the optional ones spread before them. A file
 * without one of these three is refused as a whole, while any other backend may be missing and
 * then simply has no version.
 */
const BackendVersionsSchema = z.object({
  ...perBackend(() => BackendVersionSchema.optional()),
  'comfyui-backend': BackendVersionSchema,
  'llamacpp-backend': BackendVersionSchema,
  'karvex-backend': BackendVersionSchema,
})
type BackendVersions = z.infer<typeof BackendVersionsSchema>

const ModelListSchema = z.array(ModelSchema)

type RepositorySetting = Pick<LocalSettings, 'remoteRepository'>

interface VersionCatalogDeps {
  /**
   * Must hold `backend-versions.json` and `models.json`.
   */
  shippedFolder: string
  /** The release's version, which is the name of its branch in the repository. */
  version: string
  log: Log
  /**
   * Takes the place of the global `fetch` when given.
   */
  fetch?: typeof fetch
}

/**
 * Covers the whole exchange, since the signal also ends the reading of a body that has begun to
 * arrive.
 */
const REQUEST_TIMEOUT_MS = 15_000
/**
 * Used for the ComfyUI git ref alone, when the shipped file can't be read or is refused.
 * `resolveBackendVersion` fails in that case.
 */
const FALLBACK_COMFYUI_REF = 'v0.17.0'

export class VersionCatalog {
  readonly #options: VersionCatalogDeps
  /**
   * The promise is kept, not its value, so that lookups running at the same time share one
   * request. An unset field means not asked yet; a promise of undefined means asked, without a
   * usable answer.
   */
  #remoteVersions: Promise<BackendVersions | undefined> | undefined
  /**
   * A rejected promise is kept as well: every later lookup that needs the shipped file fails with
   * the same error, and the file isn't read again.
   */
  #localVersions: Promise<Partial<BackendVersions>> | undefined
  #remoteModels: Promise<Model[] | undefined> | undefined
  #localModels: Promise<Model[]> | undefined
  #comfyUiRef: string | undefined
  /**
   * Holds only versions that were found. After a failure or a missing entry the next call reads
   * the file again.
   */
  readonly #bundled = new Map<BackendServiceName, BackendVersionWire>()

  constructor(deps: VersionCatalogDeps) {
    this.#options = deps
  }

  async resolveBackendVersion(
    id: BackendServiceName,
    settings?: RepositorySetting,
  ): Promise<BackendVersionWire | undefined> {
    const { log } = this.#options
    // The assignment happens before the first await, so parallel calls can't start a second
    // request. Only the settings of the first call count: if it names no repository, later calls
    // that do name one still get the shipped versions.
    this.#remoteVersions ??= this.#fetchFile('backend-versions.json', BackendVersionsSchema, settings, {
      what: 'backend versions',
      failure: 'versions',
      source: 'backend-version',
    })
    // The choice is made for each backend: a valid remote copy that doesn't name this id leaves it
    // to the shipped file.
    const remote = (await this.#remoteVersions)?.[id]
    if (remote) {
      log.info(`Using remote version for ${id}: ${JSON.stringify(remote)}`, 'backend-version')
      return remote
    }
    // Read only when the remote copy has no entry, so a broken shipped file goes unnoticed as long
    // as the repository answers for every id asked.
    this.#localVersions ??= this.#loadLocalVersions()
    const local = (await this.#localVersions)[id]
    if (local) log.info(`Using local version for ${id}: ${JSON.stringify(local)}`, 'backend-version')
    else log.warn(`No version found for ${id}`, 'backend-version')
    return local
  }

  async resolveModels(settings?: RepositorySetting): Promise<Model[]> {
    const { log } = this.#options
    this.#remoteModels ??= this.#fetchFile('models.json', ModelListSchema, settings, {
      what: 'models',
      failure: 'models',
      source: 'models',
    })
    const remote = await this.#remoteModels
    // An empty array is truthy, so an empty remote list replaces the shipped models. Unlike
    // versions, the lists are never combined.
    if (remote) {
      log.info(`Using remote models (${remote.length} models)`, 'models')
      return remote
    }
    this.#localModels ??= this.#loadLocalModels()
    const local = await this.#localModels
    log.info(`Using local models (${local.length} models)`, 'models')
    return local
  }

  /** The shipped version, for services that need one while they are being built. */
  getBundledBackendVersionSync(id: BackendServiceName): BackendVersionWire | undefined {
    const { log } = this.#options
    // The repository plays no part here, so the answer can differ from `resolveBackendVersion`:
    // with b1 shipped and b2 in the repository, this gives b1.
    const known = this.#bundled.get(id)
    if (known) return known
    try {
      // This reading uses the strict schema, so a file without one of the three required entries
      // yields no version for any id, although `resolveBackendVersion` would accept it.
      const version = this.#readShippedVersions()[id]
      if (!version) return undefined
      this.#bundled.set(id, version)
      log.info(`Bundled ${id} version from local JSON: ${JSON.stringify(version)}`, 'backend-version')
      return version
    } catch (error) {
      log.error(`Failed to read bundled ${id} version from ${this.#versionsPath}: ${error}`, 'backend-version')
      return undefined
    }
  }

  getBundledComfyUiGitRefSync(): string {
    const { log } = this.#options
    if (this.#comfyUiRef) return this.#comfyUiRef
    try {
      this.#comfyUiRef = this.#readShippedVersions()['comfyui-backend'].version
      log.info(`Bundled ComfyUI git ref from local JSON: ${this.#comfyUiRef}`, 'backend-version')
    } catch (error) {
      // The fallback is kept like a real value: later calls return it without reading the file or
      // logging again.
      this.#comfyUiRef = FALLBACK_COMFYUI_REF
      log.error(`Failed to read bundled ComfyUI ref from ${this.#versionsPath}: ${error}`, 'backend-version')
    }
    return this.#comfyUiRef
  }

  /** The repository's page at this version, for links to its documents; '' while there is no repository. */
  getGitHubRepoUrl(settings?: RepositorySetting): string {
    const repository = repositoryOf(settings)
    return repository ? `${codeHost()}/${repository}/blob/${this.#options.version}/` : ''
  }

  get #versionsPath(): string {
    return join(this.#options.shippedFolder, 'backend-versions.json')
  }

  /**
   * Throws when the file is missing, isn't JSON or breaks the strict schema; both callers catch
   * that. It blocks while reading, hence their caches.
   */
  #readShippedVersions(): BackendVersions {
    return BackendVersionsSchema.parse(JSON.parse(readFileSync(this.#versionsPath, 'utf8')))
  }

  /** Never fails: without an answer that can be used the shipped copy is. */
  async #fetchFile<Schema extends z.ZodType>(
    file: string,
    schema: Schema,
    settings: RepositorySetting | undefined,
    names: { what: string; failure: string; source: string },
  ): Promise<z.infer<Schema> | undefined> {
    const { log, version, fetch: request = fetch } = this.#options
    const repository = repositoryOf(settings)
    if (!repository) return undefined
    // For owner/release at version 1.2 the path is
    // /owner/release/refs/heads/1.2/external/models.json.
    const url = `${rawFileHost()}/${repository}/refs/heads/${version}/external/${file}`
    try {
      log.info(`Fetching ${names.what} from ${url}`, names.source)
      const response = await request(url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) })
      if (!response.ok) {
        // The body won't be read, and cancelling it frees the connection.
        await response.body?.cancel()
        log.warn(`Failed to fetch remote ${names.failure}: ${response.status} ${response.statusText}`, names.source)
        return undefined
      }
      // The copy is taken whole or not at all: one entry that doesn't fit makes `parse` throw, and
      // the shipped file serves instead.
      const content = schema.parse(JSON.parse(await response.text()))
      log.info(`Successfully fetched ${names.what} from remote`, names.source)
      return content
    } catch (error) {
      // Timeouts, network errors, bad JSON and refused content all end here, and undefined sends
      // the caller to the shipped copy.
      log.error(`Failed to fetch ${names.failure} from remote: ${error}`, names.source)
      return undefined
    }
  }

  async #loadLocalVersions(): Promise<Partial<BackendVersions>> {
    const { log } = this.#options
    try {
      const content: unknown = JSON.parse(await readFile(this.#versionsPath, 'utf8'))
      // `partial` lets required entries be missing, but an entry that is present must still fit: a
      // comfyui-backend of 1 fails the whole file.
      const versions = BackendVersionsSchema.partial().parse(content)
      log.info(`Loaded backend versions from ${this.#versionsPath}`, 'backend-version')
      return versions
    } catch (error) {
      log.error(`Failed to load backend versions: ${error}`, 'backend-version')
      throw new Error('Failed to load backend versions', { cause: error })
    }
  }

  async #loadLocalModels(): Promise<Model[]> {
    const { log, shippedFolder } = this.#options
    const path = join(shippedFolder, 'models.json')
    // Stands before the `try`, so that this message reaches the caller and isn't replaced by the
    // general one below.
    if (!existsSync(path)) {
      log.warn(`Models file not found at ${path}`, 'models')
      throw new Error('Models file not found')
    }
    try {
      const models = ModelListSchema.parse(JSON.parse(await readFile(path, 'utf8')))
      log.info(`Loaded backend models from ${path}`, 'models')
      return models
    } catch (error) {
      log.error(`Failed to load models: ${error}`, 'models')
      throw new Error('Failed to load models', { cause: error })
    }
  }
}

/** The code-hosting site serves plain files from a host of their own; a mirror serves both. */
function rawFileHost(): string {
  return process.env.ZMBX_CODE_HOST || 'https://raw.githubusercontent.com'
}

/** "owner/repository", or nothing: the text becomes part of an address. */
function repositoryOf(settings: RepositorySetting | undefined): string | undefined {
  const repository = settings?.remoteRepository.trim() ?? ''
  // Exactly one slash is allowed and neither part may begin with a dot, so `../other` can't climb
  // in the path. A colon, question mark or hash would change the meaning of the address and is
  // refused too.
  return /^[\w-][\w.-]*\/[\w-][\w.-]*$/.test(repository) ? repository : undefined
}

/** The catalogue of this installation. */
export function openVersionCatalog(log: Log): VersionCatalog {
  // Every call makes a catalogue with a memory of its own, so one request per run holds only while
  // the callers share one instance.
  return new VersionCatalog({ shippedFolder: externalResourcesDir(), version: buildInfo().productVersion, log })
}
