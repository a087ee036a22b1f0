/**
 * Where the file of a model lies: "owner/repository/path" is `path` in the folder `owner---repository`, where downloads
 * put it. A file that the user put into the folder is named by its path there.
 */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'

/** Model ids come from outside, so one that would leave the folder is refused. */
export function modelFilePath(folder: string, modelId: string): string {
  const segments = modelId.split('/')
  if (segments.some((segment) => segment === '' || segment === '.' || segment === '..' || /[\\:]/.test(segment))) {
    throw new Error(`"${modelId}" names no model file`)
  }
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

/** The projector that lets a model see, if there is one: beside the model, or above the folder of a model in parts. */
export async function findProjector(modelPath: string): Promise<string | undefined> {
  const folder = dirname(modelPath)
  const name = (await readdir(folder)).find((entry) => entry.startsWith('mmproj') && entry.endsWith('.gguf'))
  if (name) return join(folder, name)
  const isInsideRepository = dirname(folder).includes('---') && !basename(folder).includes('---')
  return isInsideRepository ? findProjector(folder) : undefined
}
