import { readdirSync, type Dirent } from 'node:fs'
import { sep } from 'node:path'

export interface FolderEntry {
  path: string
  /** Below the folder that was asked for, with "/" on every system. */
  name: string
  entry: Dirent
}

/**
 * Everything below a folder, a sub-folder's entries right behind it. Links are listed and never followed (Node's own
 * recursive listing follows them): one into a large tree, or back to where it stands, must cost nothing. A folder that
 * can't be read throws, unless `skip` takes it.
 */
export function* entriesBelow(
  folder: string,
  skip?: (folder: string, error: unknown) => void,
  prefix = '',
): Generator<FolderEntry> {
  let entries: Dirent[]
  try {
    entries = readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    if (!skip) throw error
    skip(folder, error)
    return
  }
  for (const entry of entries) {
    const path = folder + sep + entry.name
    yield { path, name: prefix + entry.name, entry }
    if (entry.isDirectory()) yield* entriesBelow(path, skip, `${prefix}${entry.name}/`)
  }
}
