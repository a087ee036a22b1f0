/** What the memory estimate needs to know of a model that is on this computer. */
import { existsSync, statSync } from 'node:fs'
import { normalizeModelKey } from '../../../common/lib/models/modelLibrary.ts'
import { archFromMetadata, archIsSettled } from '../../../common/lib/vram/modelArch.ts'
import { MIB } from '../../../common/lib/vram/units.ts'
import type { LlamaCppVramInputs } from '../../../common/types/models.ts'
import { entriesBelow, wake } from '../../models/entriesBelow.ts'
import { shardsOnDisk } from '../../models/shards.ts'
import { findProjectors, modelFilePath } from '../backends/llamaCpp/modelFiles.ts'
import { readGgufMetadataFromFile } from './ggufFile.ts'

/** Writers put a model's shape first, so this much tells it for nearly every model. */
const ARCH_WINDOW_BYTES = MIB
/** Several times the longest head there is. A damaged file could otherwise keep the reader busy through all its gigabytes. */
const LONGEST_HEAD_BYTES = 64 * MIB

/** Nothing when the model isn't there; fails when its file can't be read. */
export async function readLlamaCppVramInputs(
  folder: string,
  modelName: string,
): Promise<LlamaCppVramInputs | undefined> {
  await wake(folder)
  const path = resolveGgufPath(folder, modelName)
  if (path === undefined) return undefined
  const start = readGgufMetadataFromFile(path, { limit: ARCH_WINDOW_BYTES, allowTruncated: true })
  const head = archIsSettled(start) ? start : readGgufMetadataFromFile(path, { limit: LONGEST_HEAD_BYTES })
  return { arch: archFromMetadata(head), weightsBytes: weightsBytesFor(path), mmprojBytes: await mmprojBytesFor(path) }
}

/** Where downloads put it, else any file whose name means the same. */
function resolveGgufPath(folder: string, modelName: string): string | undefined {
  if (!folder) return undefined
  const downloaded = downloadPath(folder, modelName)
  if (downloaded !== undefined && existsSync(downloaded)) return downloaded
  const key = normalizeModelKey(modelName)
  return entriesBelow(folder, () => {}).find(
    ({ name, entry }) => !entry.isDirectory() && name.endsWith('.gguf') && normalizeModelKey(name) === key,
  )?.path
}

/** Nothing for a name that can't be one of a file in there. */
function downloadPath(folder: string, modelName: string): string | undefined {
  try {
    return modelFilePath(folder, modelName)
  } catch {
    return undefined
  }
}

/** All shards of a split model, since the server loads the whole model from the first. */
function weightsBytesFor(path: string): number {
  return shardsOnDisk(path).reduce((sum, file) => sum + sizeOf(file), 0)
}

/** The projector that the server will load with it. */
async function mmprojBytesFor(path: string): Promise<number> {
  const [projector] = await findProjectors(path).catch(() => [])
  return projector === undefined ? 0 : sizeOf(projector)
}

function sizeOf(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0
}
