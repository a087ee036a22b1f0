/**
 * Makes room for a new build. An application that runs meanwhile still loads its later parts from the folder: their names
 * hold a hash, so they stand in nobody's way, and they stay as long as it runs.
 */
import type { ChildProcess } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'

const laterPart = /-[\w-]{8}\.\w+$/
const runNote = /^\.run-(\d+)$/

/** Notes that the application runs from there. */
export function noteRun(dist: string, app: ChildProcess): void {
  const note = join(dist, `.run-${app.pid}`)
  try {
    writeFileSync(note, '')
    app.once('exit', () => rmSync(note, { force: true }))
  } catch {
    // Where nothing can be written, nothing will be built.
  }
}

export async function clearBuild(dist: string): Promise<void> {
  await mkdir(dist, { recursive: true })
  const entries = await readdir(dist, { recursive: true, withFileTypes: true })
  const isNoteOfRun = (name: string) => isRunning(Number(runNote.exec(name)?.[1]))
  const isUsed = entries.some(({ name }) => isNoteOfRun(name))
  for (const entry of entries) {
    const stays = isUsed && (laterPart.test(entry.name) || isNoteOfRun(entry.name))
    if (!entry.isDirectory() && !stays) await rm(join(entry.parentPath, entry.name))
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
