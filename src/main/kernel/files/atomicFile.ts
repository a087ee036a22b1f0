/**
 * Configuration files that are read and written on the event loop, so that nobody ever sees half a change. (User data
 * has its own kit, which never blocks.)
 */
import { randomUUID } from 'node:crypto'
import {
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { JUST_UNPACKED, READING, withPatience, withPatienceSync } from '../../../common/lib/patience.ts'

/** Puts the new text in the file's place at once; when that fails the old file is as it was. `mode`: who may read it. */
export function replaceFileSync(path: string, content: string | Uint8Array, mode = 0o666) {
  const temporary = `${path}.${randomUUID()}.tmp`
  try {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(temporary, content, { flush: true, mode })
    withPatienceSync(() => renameSync(temporary, path))
  } catch (error) {
    removeWhenFree(temporary)
    throw error
  }
}

/** A virus scanner may hold a new file for seconds: then it goes a little later. Never fails. */
export function removeWhenFree(path: string) {
  try {
    rmSync(path, { force: true })
  } catch {
    void withPatience(() => rm(path), JUST_UNPACKED).catch(() => {})
  }
}

/** Tries for a while: a file that another program holds for a moment must not pass for a damaged one. */
export function readTextSync(path: string): string {
  return withPatienceSync(() => readFileSync(path, 'utf8'), READING)
}

/** Copies a file that can't be used to a name beside it. Answers the copy's path. */
export function keepUnusableFile(path: string): string {
  const copy = nameOfCopy(path)
  if (!existsSync(copy)) copyFileSync(path, copy, constants.COPYFILE_EXCL)
  return copy
}

/** The same for a file that is about to be written over. One that nobody may read can't be copied, but moved. */
export function setUnusableFileAside(path: string) {
  try {
    keepUnusableFile(path)
  } catch {
    withPatienceSync(() => renameSync(path, nameOfCopy(path)))
  }
}

/** The file's date is in it, so one state is kept once. */
export function nameOfCopy(path: string): string {
  return `${path}.unreadable-${Math.trunc(statSync(path).mtimeMs)}`
}
