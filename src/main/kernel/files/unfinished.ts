/**
 * What lies outside the application's own folders only for a while, such as the new content of a file beside the old one.
 * Each is noted before it exists, in a folder of the application's own, so that the next start finds what a killed one has
 * left. Threads don't know that folder by themselves: it is handed to whoever writes.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { appDataFolder } from './appDataFolder.ts'

export function unfinishedNotesFolder(): string {
  return join(appDataFolder(), 'unfinished')
}

/** Answers what takes the note away again. Without one only a kill leaves something behind, which is no reason to fail. */
export function noteUnfinished(notes: string, path: string): () => void {
  const note = join(notes, randomUUID())
  try {
    mkdirSync(notes, { recursive: true, mode: 0o700 })
    writeFileSync(note, path, { mode: 0o600 })
  } catch {}
  return () => {
    try {
      rmSync(note, { force: true })
    } catch {}
  }
}

/** For what was noted before the call. What can't be cleared away is tried again at the next start. */
export async function clearUnfinished(notes: string, clear: (path: string) => Promise<void>): Promise<void> {
  const clearNoted = async (note: string) => {
    await clear(await readFile(note, 'utf8'))
    await rm(note)
  }
  await Promise.allSettled(namesIn(notes).map((name) => clearNoted(join(notes, name))))
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
