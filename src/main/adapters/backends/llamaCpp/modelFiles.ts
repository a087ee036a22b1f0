/**
 * Where the file of a model lies: "owner/repository/path" is `path` in the folder `owner---repository`, where downloads
 * put it. A file that the user put into the folder is named by its path there.
 */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { isProjector } from '../../../../common/lib/models/modelLibrary.ts'
import type { GgufMetadata } from '../../../../common/lib/vram/gguf.ts'
import { readGgufMetadataFromFile } from '../../vram/ggufFile.ts'

/** Writers put a file's shape first. */
const HEAD_BYTES = 1024 * 1024

/** Model ids come from outside, so one that would leave the folder is refused. */
export function modelIdSegments(modelId: string): string[] {
  const segments = modelId.split('/')
  if (segments.some((segment) => segment === '' || segment === '.' || segment === '..' || /[\\:]/.test(segment))) {
    throw new Error(`"${modelId}" names no model file`)
  }
  return segments
}

export function modelFilePath(folder: string, modelId: string): string {
  const segments = modelIdSegments(modelId)
  const [owner, repository, ...path] = segments
  const byHand = resolve(folder, ...segments)
  if (path.length === 0) return byHand
  const downloaded = resolve(folder, `${owner}---${repository}`, ...path)
  return !existsSync(downloaded) && existsSync(byHand) ? byHand : downloaded
}

export function existingModelFile(folder: string, modelId: string, what = 'Model'): string {
  const path = modelFilePath(folder, modelId)
  if (!existsSync(path)) throw new Error(`${what} file not found: ${path}`)
  return path
}

/**
 * The projectors that could let a model see, the likeliest first: those beside it, or above the folder of a model in parts.
 * A folder may hold those of other models; what they project onto is as wide as the model that they were made for.
 */
export async function findProjectors(modelPath: string): Promise<string[]> {
  const folder = dirname(modelPath)
  const names = (await readdir(folder)).filter(isProjector)
  if (names.length > 0) {
    const paths = names.sort().map((name) => join(folder, name))
    const width = widthIn(modelPath, 'embedding_length')
    const fits = (path: string) => width !== undefined && widthIn(path, 'projection_dim') === width
    return [...paths.filter(fits), ...paths.filter((path) => !fits(path))]
  }
  const isInsideRepository = dirname(folder).includes('---') && !basename(folder).includes('---')
  return isInsideRepository ? findProjectors(folder) : []
}

/**
 * How the vectors of a text's words become one, where the file of an embedding model doesn't say it: its server makes none then.
 * A model that reads in both directions has the meaning everywhere, any other at the end.
 */
export function missingPooling(path: string): 'mean' | 'last' | undefined {
  const { architecture = '', values } = headOf(path) ?? {}
  if (!values || values.keys().some((key) => key.endsWith('.pooling_type'))) return undefined
  return /bert|t5|encoder/.test(architecture) ? 'mean' : 'last'
}

function widthIn(path: string, field: string): number | undefined {
  const entries = headOf(path)?.values.entries()
  return entries?.find(([key, value]) => key.endsWith(`.${field}`) && typeof value === 'number')?.[1] as number
}

/** Of one that can't be read nothing is known; the server will say what it thinks of the file. */
function headOf(path: string): GgufMetadata | undefined {
  try {
    return readGgufMetadataFromFile(path, { limit: HEAD_BYTES, allowTruncated: true })
  } catch {
    return undefined
  }
}
