/**
 * Deleting models for good. The path comes from the window, and the user may nest and link model folders as they like,
 * so everything is judged by real paths: what goes is one model, never a folder that holds another model or another
 * kind's folder.
 */
import { existsSync, lstatSync, realpathSync } from 'node:fs'
import { readdir, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { COMFYUI_MIRRORED_PATH_KEYS, isProjector, MODEL_SCAN_TARGETS } from '../../common/lib/models/modelLibrary.ts'
import { withPatience } from '../../common/lib/patience.ts'
import type { ModelPaths } from '../../common/types/models.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import { isSamePath, pathInside, realPathOf } from '../kernel/files/folderPaths.ts'
import type { Log } from '../observability/log.ts'
import { entriesBelow } from './entriesBelow.ts'
import { parseShardName, shardsOnDisk } from './shards.ts'
import { isUnfinished } from './tempFolders.ts'

type ResolvedModelPath = { path: string } | { error: string }

/** The real path of something strictly inside a model folder that isn't, and doesn't hold, a model folder itself. */
export function resolveModelPath(paths: ModelPaths, path: string): ResolvedModelPath {
  if (!path) return { error: 'No path given.' }
  let real: string
  try {
    real = realpathSync(path)
  } catch {
    return { error: `Path does not exist: ${path}` }
  }
  return isInsideModels(paths, real) ? { path: real } : outside(path)
}

function outside(path: string) {
  return { error: `Path is outside the configured model directories: ${path}` }
}

/** Removes one model, the folders that this leaves empty, and the copy that ComfyUI keeps of some kinds. */
export async function deleteModel(
  paths: ModelPaths,
  path: string,
  comfyUiModels: string | undefined,
  log: Pick<Log, 'warn'>,
): Promise<IpcMutationResult> {
  const resolved = resolveModelPath(paths, path)
  if ('error' in resolved) return { success: false, ...resolved }
  // Of a link only the link goes: what it leads to is another model.
  const target = isLink(path) ? ownPlaceOf(path) : resolved.path
  if (!isInsideModels(paths, target)) return { success: false, ...outside(path) }
  if (holdsOtherModels(paths, target)) return { success: false, error: `Path holds other models: ${path}` }
  const isFolder = lstatSync(target).isDirectory()
  const mirrors = mirroredModelPaths(paths, target, comfyUiModels)
  // The first part last, since the model is listed for as long as that one is there.
  const files = isFolder || isLink(path) ? [target] : shardsOnDisk(target).reverse()
  for (const file of files) await withPatience(() => rm(file, { recursive: isFolder }))
  await pruneEmptyModelDirs(paths, target)
  for (const mirror of mirrors) {
    try {
      if (isFolder && holdsModelFolder(paths, mirror)) throw new Error('a model folder lies in it')
      await rm(mirror, { recursive: isFolder, force: true })
    } catch (error) {
      log.warn(`Could not remove mirrored model copy ${mirror}: ${error}`, 'host-backend')
    }
  }
  return { success: true }
}

/**
 * Removes the folders that a deletion left empty, up to the configured folder. Gives up quietly. A projector, which lets a
 * model see, is of no use without one and listed nowhere, so nobody else would ever remove it.
 */
async function pruneEmptyModelDirs(paths: ModelPaths, deleted: string) {
  const folders = modelFolders(paths)
  let current = dirname(deleted)
  try {
    while (
      !folders.some((folder) => isSamePath(folder, current)) &&
      folders.some((folder) => pathInside(folder, current))
    ) {
      const kinds = kindsAround(paths, current)
      const left = await readdir(current)
      if (kinds.length > 0 && kinds.every(({ extension }) => extension === '.gguf') && left.every(isProjector))
        for (const name of left) await rm(join(current, name))
      await rmdir(current)
      current = dirname(current)
    }
  } catch {
    // Not empty, or not ours to remove.
  }
}

/** Where ComfyUI keeps second copies of a model, for the kinds that its nodes load from its own tree. */
function mirroredModelPaths(paths: ModelPaths, deleted: string, comfyUiModels: string | undefined): string[] {
  if (!comfyUiModels) return []
  return Object.entries(COMFYUI_MIRRORED_PATH_KEYS).flatMap(([pathKey, mirrorFolder]) => {
    const folder = paths[pathKey]
    const below = folder && pathInside(realPathOf(folder), deleted)
    return below ? [join(comfyUiModels, mirrorFolder, below)] : []
  })
}

/** The real folders of all kinds, those of the single backends' embedding models included. */
function modelFolders(paths: ModelPaths): string[] {
  const configured = Object.values(paths).flatMap((folder) => folder || [])
  return [...new Set([...configured, ...scannedFolders(paths).map(({ folder }) => folder)].map(realPathOf))]
}

function scannedFolders(paths: ModelPaths) {
  return MODEL_SCAN_TARGETS.flatMap((target) => {
    const folder = paths[target.pathKey]
    return folder ? [{ target, folder: target.subDir ? join(folder, target.subDir) : folder }] : []
  })
}

function isInsideModels(paths: ModelPaths, path: string): boolean {
  return !holdsModelFolder(paths, path) && modelFolders(paths).some((folder) => pathInside(folder, path))
}

/** True for a model folder as well, and for a folder that holds only the link by which one is reached. */
function holdsModelFolder(paths: ModelPaths, path: string): boolean {
  const places = Object.values(paths).flatMap((folder) => (folder ? [ownPlaceOf(folder)] : []))
  return [...modelFolders(paths), ...places].some(
    (folder) => isSamePath(folder, path) || pathInside(path, folder) !== undefined,
  )
}

/** The innermost model folder says what lies in it. Several kinds can share one. */
function kindsAround(paths: ModelPaths, path: string) {
  const around = scannedFolders(paths)
    .map(({ target, folder }) => ({ ...target, folder: realPathOf(folder) }))
    .filter(({ folder }) => pathInside(folder, path) !== undefined)
  const innermost = around.reduce((length, { folder }) => Math.max(length, folder.length), 0)
  return around.filter(({ folder }) => folder.length === innermost)
}

/**
 * One folder can serve several kinds, and then a model of one kind may hold another's. A repository folder may go with
 * the one model in it; parts of a split model count as one.
 */
function holdsOtherModels(paths: ModelPaths, path: string): boolean {
  if (!lstatSync(path).isDirectory() || isUnfinished(basename(path))) return false
  const kinds = kindsAround(paths, path)
  const isModel = kinds.some(({ entryKind, folder }) => entryKind === 'directory' && isSamePath(dirname(path), folder))
  const endings = kinds.flatMap(({ entryKind, extension = '' }) => (entryKind === 'file' ? [extension] : []))
  if (endings.length === 0) return false
  const models = new Set<string>()
  for (const { name, entry } of entriesBelow(path)) {
    const counts = entry.isFile() && !isUnfinished(name) && endings.some((ending) => name.endsWith(ending))
    if (counts) models.add(parseShardName(name)?.stem ?? name)
  }
  return models.size > (isModel ? 0 : 1)
}

/** Made absolute first: a "/" at the end would look behind the link. */
function isLink(path: string): boolean {
  return lstatSync(resolve(path)).isSymbolicLink()
}

/** Where an entry lies itself, even when it is a link to somewhere else. */
function ownPlaceOf(path: string): string {
  const absolute = resolve(path)
  return existsSync(dirname(absolute)) ? join(realpathSync(dirname(absolute)), basename(absolute)) : absolute
}
