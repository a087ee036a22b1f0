/** Where the file of a model lies: "owner/repository/path" is `path` in the folder `owner---repository`. */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'

/** Model ids come from outside, so one that would leave the folder is refused. */
export function modelFilePath(folder: string, modelId: string): string {
  const segments = modelId.split('/')
  if (
    segments.length < 3 ||
    segments.some((segment) => segment === '' || segment === '.' || segment === '..' || /[\\:]/.test(segment))
  ) {
    throw new Error(`"${modelId}" names no model file`)
  }
  const [owner, repository, ...path] = segments
  return resolve(folder, `${owner}---${repository}`, ...path)
}

export function existingModelFile(folder: string, modelId: string, what = 'Model'): string {
  const path = modelFilePath(folder, modelId)
  if (!existsSync(path)) throw new Error(`${what} file not found: ${path}`)
  return path
}

/** The projector that lets a model see, when its folder holds one. */
export async function findProjector(modelPath: string): Promise<string | undefined> {
  const folder = dirname(modelPath)
  const name = (await readdir(folder)).find((entry) => entry.startsWith('mmproj') && entry.endsWith('.gguf'))
  return name && join(folder, name)
}
