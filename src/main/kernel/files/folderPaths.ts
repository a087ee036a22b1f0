/** Where one folder lies in relation to another. Only for paths that are absolute and, where links matter, real. */
import { realpathSync } from 'node:fs'
import { isAbsolute, relative, resolve, sep } from 'node:path'

/** The path below the folder; nothing when it is the folder itself or lies elsewhere. */
export function pathInside(folder: string, path: string): string | undefined {
  const below = relative(folder, path)
  return below && below !== '..' && !below.startsWith(`..${sep}`) && !isAbsolute(below) ? below : undefined
}

/** Windows knows one folder by many spellings: `relative` doesn't tell capital letters from small ones there. */
export function isSamePath(one: string, other: string): boolean {
  return relative(one, other) === ''
}

/** The path with its links resolved, or just made absolute when nothing is there. */
export function realPathOf(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return resolve(path)
  }
}
