/** Looks after what people have in ComfyUI's folder, which may be a link to a library on another disk. */
import { lstat, readdir, readlink, rmdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'

interface Link {
  path: string
  target: string
}

type Remove = (path: string) => Promise<void>

/** The links among these paths and right below them; git has nothing of its own any deeper. */
export async function linksAt(paths: string[]): Promise<Link[]> {
  const links: Link[] = []
  for (const path of paths) {
    const below = (await isFolder(path)) ? (await readdir(path)).map((name) => join(path, name)) : []
    for (const place of [path, ...below]) {
      if (await isLink(place)) links.push({ path: place, target: await readlink(place) })
    }
  }
  return links
}

/** Git has written plain folders with placeholders in their places. */
export async function restoreLinks(links: Link[], remove: Remove): Promise<void> {
  for (const { path, target } of links) {
    if (await isLink(path)) continue
    await remove(path)
    // Not every account of Windows may make a plain link.
    await symlink(target, path, 'dir').catch(() => symlink(target, path, 'junction'))
  }
}

/** Removes the files that aren't kept, and the folders that are empty then. Links stay, and so does what they lead to. */
export async function removeFilesBelow(path: string, isKept: (file: string) => boolean, remove: Remove): Promise<void> {
  if (await isFolder(path)) {
    for (const name of await readdir(path)) await removeFilesBelow(join(path, name), isKept, remove)
    await rmdir(path).catch(() => undefined)
  } else if (!(await isLink(path)) && !isKept(path)) await remove(path)
}

async function isLink(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined))?.isSymbolicLink() === true
}

async function isFolder(path: string): Promise<boolean> {
  return (await lstat(path).catch(() => undefined))?.isDirectory() === true
}
