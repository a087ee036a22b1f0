/**
 * Looks for models on disk. Plain synchronous calls are several times faster here than asynchronous ones, so the scans
 * use them and give the event loop a turn every few milliseconds.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, type Dirent } from 'node:fs'
import { isAbsolute, join, sep } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { MODEL_SCAN_TARGETS, type ModelScanTarget } from '../../common/lib/models/modelLibrary.ts'
import type { DownloadedModel, ModelLibraryScan, ModelPaths, ScannedModel } from '../../common/types/models.ts'
import type { Log } from '../observability/log.ts'
import { entriesBelow, entriesBelowAndLinked, isFile, isFolder, wake, type FolderEntry } from './entriesBelow.ts'
import { isLaterShard, shardsOnDisk } from './shards.ts'
import { isUnfinished, unfinishedModel } from './tempFolders.ts'

const SOURCE = 'host-backend'
const SLICE_MS = 8

/** Lets others work in between, in loops that never wait by themselves. */
class Pace {
  #since = performance.now()

  get isDue(): boolean {
    return performance.now() - this.#since > SLICE_MS
  }

  async rest() {
    await setImmediate()
    this.#since = performance.now()
  }
}

async function namesOf(found: Iterable<FolderEntry>, counts: (entry: Dirent) => boolean): Promise<string[]> {
  const pace = new Pace()
  const names = new Set<string>()
  for (const { name, entry } of found) {
    if (counts(entry) && !isUnfinished(name)) names.add(name)
    if (pace.isDue) await pace.rest()
  }
  return [...names]
}

/** Names of the downloaded GGUF models, as "owner/repo/…". */
export async function scanGGUFLLMModels({ ggufLLM }: ModelPaths, log: Pick<Log, 'warn'>): Promise<string[]> {
  return scanGgufFolder(ggufLLM, log)
}

async function scanGgufFolder(folder: string, log: Pick<Log, 'warn'>): Promise<string[]> {
  await wake(folder)
  if (!ensureFolder(folder)) return []
  const found = entriesBelowAndLinked(folder, noteUnreadable(log))
  const isModelFile = (entry: Dirent) => entry.name.endsWith('.gguf') && !entry.isDirectory() && !isLaterShard(entry)
  const files = await namesOf(found, isModelFile)
  return [...new Set(files.map(hubName))]
}

/** Names of the model server's downloaded language models, one folder each. */
export async function scanKarvexModels({ karvexLLM }: ModelPaths): Promise<string[]> {
  await wake(karvexLLM)
  if (!ensureFolder(karvexLLM)) return []
  return [
    ...new Set(
      readdirSync(karvexLLM)
        .filter((name) => !isUnfinished(name) && isFolder(join(karvexLLM, name)))
        .map(hubName),
    ),
  ]
}

/** Embedding models: whole folders for the model server, GGUF files for llama.cpp. */
export async function scanEmbedding({ embedding }: ModelPaths, log: Pick<Log, 'warn'>): Promise<DownloadedModel[]> {
  const karvex = join(embedding, 'karvex')
  await wake(karvex)
  const names = {
    karvex: ensureFolder(karvex)
      ? readdirSync(karvex)
          .filter((name) => !isUnfinished(name))
          .map(hubName)
      : [],
    llamaCPP: await scanGgufFolder(join(embedding, 'llamaCPP'), log),
  }
  const models = (backend: keyof typeof names) =>
    names[backend].map((name): DownloadedModel => ({
      name,
      downloaded: true,
      type: 'embedding',
      default: false,
      backend,
    }))
  return [...models('karvex'), ...models('llamaCPP')]
}

/** Weight files of one kind, relative to their folder and written as the operating system does. ComfyUI follows links, too. */
export async function scanComfyUIModels(paths: ModelPaths, pathKey: string, log: Pick<Log, 'warn'>): Promise<string[]> {
  const folder = Object.hasOwn(paths, pathKey) ? paths[pathKey] : undefined
  await wake(folder)
  if (!folder || !existsSync(folder)) return []
  const isWeightFile = (entry: Dirent) =>
    entry.isFile() || (entry.isSymbolicLink() && isFile(join(entry.parentPath, entry.name)))
  const files = await namesOf(entriesBelowAndLinked(folder, noteUnreadable(log)), isWeightFile)
  return files.map((name) => name.replaceAll('/', sep)).sort()
}

/**
 * Every model with its size and age, and behind them the unfinished ones. A folder that can't be read is reported and costs
 * only its own models.
 */
export async function scanModelLibrary(paths: ModelPaths, log: Pick<Log, 'warn'>): Promise<ModelLibraryScan> {
  const pace = new Pace()
  const models: ScannedModel[] = []
  const unfinished: ScannedModel[] = []
  const failedPathKeys = new Set<string>()
  for (const target of MODEL_SCAN_TARGETS) {
    const folder = targetFolder(paths, target)
    await wake(folder)
    if (!folder || !existsSync(folder)) continue
    try {
      for (const model of await scanTarget(folder, target, pace, log)) models.push(model)
      for (const model of await scanUnfinished(folder, target, pace)) unfinished.push(model)
    } catch (error) {
      log.warn(`Failed to scan model directory "${folder}": ${error}`, SOURCE)
      failedPathKeys.add(target.pathKey)
    }
  }
  return { models: [...models, ...unfinished], failedPathKeys: [...failedPathKeys] }
}

async function scanTarget(
  folder: string,
  target: ModelScanTarget,
  pace: Pace,
  log: Pick<Log, 'warn'>,
): Promise<ScannedModel[]> {
  const { pathKey, useCase, serviceBackend } = target
  const models: ScannedModel[] = []
  for (const found of modelCandidates(folder, target, log)) {
    if (pace.isDue) await pace.rest()
    if (!isModel(found, target) || isUnfinished(found.name)) continue
    const size = await measure(found, pace)
    const isDirectory = found.entry.isDirectory()
    models.push({ pathKey, useCase, serviceBackend, name: found.name, absolutePath: found.path, ...size, isDirectory })
  }
  return models
}

/** Gigabytes may lie there, of which nothing else tells. */
async function scanUnfinished(folder: string, target: ModelScanTarget, pace: Pace): Promise<ScannedModel[]> {
  const { pathKey, useCase, serviceBackend } = target
  const models: ScannedModel[] = []
  for (const found of entriesIn(folder)) {
    const name = found.entry.isDirectory() && isUnfinished(found.name) && unfinishedModel(found.path)
    if (!name) continue
    const size = await measure(found, pace)
    if (size.sizeBytes === Buffer.byteLength(name)) continue
    const place = { absolutePath: found.path, isDirectory: true }
    models.push({ pathKey, useCase, serviceBackend, name, ...place, ...size, isUnfinished: true })
  }
  return models
}

function targetFolder(paths: ModelPaths, { pathKey, subDir }: ModelScanTarget): string | undefined {
  const folder = paths[pathKey]
  return folder && subDir ? join(folder, subDir) : folder
}

/** What may be a model of the target, for `isModel` to judge. */
function modelCandidates(
  folder: string,
  { entryKind }: ModelScanTarget,
  log: Pick<Log, 'warn'>,
): Iterable<FolderEntry> {
  if (entryKind !== 'file') return entriesIn(folder)
  const note = noteUnreadable(log)
  return entriesBelow(folder, (unreadable, error) => {
    if (unreadable === folder) throw error
    note(unreadable, error)
  })
}

function entriesIn(folder: string): FolderEntry[] {
  const entries = readdirSync(folder, { withFileTypes: true })
  return entries.map((entry) => ({ path: join(folder, entry.name), name: entry.name, entry }))
}

function isModel({ entry }: FolderEntry, { entryKind, extension = '' }: ModelScanTarget): boolean {
  if (entryKind === 'directory') return entry.isDirectory()
  return entry.isFile() && entry.name.endsWith(extension) && !isLaterShard(entry)
}

type Size = Pick<ScannedModel, 'sizeBytes' | 'modifiedAt'>

/** A folder counts with all that lies in it; what vanishes meanwhile, or can't be read, doesn't count. */
async function measure({ path, entry }: FolderEntry, pace: Pace): Promise<Size> {
  const size: Size = { sizeBytes: 0, modifiedAt: 0 }
  if (!entry.isDirectory()) {
    for (const file of shardsOnDisk(path)) addSize(size, file)
    return size
  }
  addSize(size, path)
  for (const inside of entriesBelow(path, () => {})) {
    addSize(size, inside.path)
    if (pace.isDue) await pace.rest()
  }
  return size
}

function addSize(size: Size, path: string) {
  try {
    const status = lstatSync(path)
    size.modifiedAt = Math.max(size.modifiedAt, status.mtimeMs)
    if (!status.isDirectory()) size.sizeBytes += status.size
  } catch {
    // Gone or out of reach.
  }
}

/** A missing folder is made; where that's impossible there are no models. */
function ensureFolder(folder: string): boolean {
  if (!isAbsolute(folder)) return false
  try {
    mkdirSync(folder, { recursive: true })
    return true
  } catch {
    return false
  }
}

/** A disk's own folders, such as "lost+found", must not hide the models beside them. */
function noteUnreadable(log: Pick<Log, 'warn'>) {
  return (folder: string, error: unknown) => log.warn(`Failed to read model directory "${folder}": ${error}`, SOURCE)
}

/** "owner---repo/file" on disk is "owner/repo/file" on the hub. */
function hubName(name: string): string {
  return name.replace('---', '/')
}
