import { readdirSync, statSync, type Dirent, type Stats } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { sep } from 'node:path'
import { isSamePath, pathInside, realPathOf } from '../kernel/files/folderPaths.ts'

export interface FolderEntry {
  path: string
  /** Below the folder that was asked for, with "/" on every system. */
  name: string
  entry: Dirent
}

let waking = Promise.resolve()

/**
 * The disk of a models' folder may be asleep: until it has woken up, the quick calls would hold up everybody. One folder after
 * another, as each that waits takes one of the four threads that all other files need.
 */
export async function wake(folder: string | undefined): Promise<void> {
  if (!folder) return
  waking = waking.then(async () => void (await readdir(folder).catch(() => {})))
  await waking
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

/**
 * The same, with what lies behind links to folders elsewhere: people keep large models on another disk. A link into or
 * around what is listed anyway leads to nothing new.
 */
export function* entriesBelowAndLinked(
  folder: string,
  skip: (folder: string, error: unknown) => void,
  prefix = '',
  listed = [realPathOf(folder)],
): Generator<FolderEntry> {
  for (const found of entriesBelow(folder, skip, prefix)) {
    yield found
    if (!found.entry.isSymbolicLink() || !isFolder(found.path)) continue
    const target = realPathOf(found.path)
    if (listed.some((known) => isSamePath(known, target) || pathInside(known, target) || pathInside(target, known)))
      continue
    listed.push(target)
    yield* entriesBelowAndLinked(found.path, skip, `${found.name}/`, listed)
  }
}

/** Also of a link to one, but not of a link that leads nowhere or in a circle. */
export function isFolder(path: string): boolean {
  return statusOf(path)?.isDirectory() === true
}

export function isFile(path: string): boolean {
  return statusOf(path)?.isFile() === true
}

function statusOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}
