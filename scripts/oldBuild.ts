/**
 * Makes room for a new build. An application that runs meanwhile still loads its later parts from the folder: their names
 * hold a hash, so they stand in nobody's way, and they go when nobody should run them any more.
 */
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'

const LONGEST_RUN_MS = 14 * 24 * 60 * 60 * 1000
const laterPart = /-[\w-]{8}\.\w+$/

export async function clearBuild(dist: string, now = Date.now()): Promise<void> {
  await mkdir(dist, { recursive: true })
  for (const entry of await readdir(dist, { recursive: true, withFileTypes: true })) {
    if (entry.isDirectory()) continue
    const file = join(entry.parentPath, entry.name)
    const isUsed = laterPart.test(entry.name) && now - (await stat(file)).mtimeMs < LONGEST_RUN_MS
    if (!isUsed) await rm(file)
  }
}
