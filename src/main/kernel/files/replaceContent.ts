/**
 * Changes a file that belongs to the user, who finds either the old content there or the new one, whatever happens in
 * between: a crash, a full disk. Rights, owner and links stay as they were.
 */
import { randomUUID } from 'node:crypto'
import { constants, type Stats } from 'node:fs'
import { access, open, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { atomicWrite, temporaryName, TEMPORARY } from './jsonFiles.ts'
import { noteUnfinished } from './unfinished.ts'

interface ReplaceOptions {
  /**
   * Files that share their content (hard links) go on sharing it. Otherwise the other names keep the old content, which
   * nobody can then change through a link that leads out of a folder.
   */
  keepShared: boolean
  /** The folder where is noted what lies beside the file meanwhile. */
  unfinishedNotes: string
}

const BEFORE = /\.before-[\da-f-]{36}$/
const LONGEST_CHANGE_MS = 10_000

/** Of a link, the file that it leads to is changed. */
export async function replaceContent(path: string, bytes: Uint8Array, options: ReplaceOptions): Promise<void> {
  const { keepShared, unfinishedNotes } = options
  const file = await realpath(path).catch(unlessMissing)
  if (!file) return create(path, bytes, unfinishedNotes)
  const former = await stat(file)
  await access(file, constants.W_OK)
  const isShared = former.nlink > 1
  if (isShared && keepShared) return writeOver(file, bytes, unfinishedNotes)
  try {
    await writeBeside(file, bytes, unfinishedNotes, former)
  } catch (error) {
    // Its folder or its owner isn't the user's, or its name leaves no room for a longer one.
    if (isShared || !hasErrorCode(error, 'EACCES', 'EPERM', 'ENAMETOOLONG')) throw error
    await writeOver(file, bytes, unfinishedNotes)
  }
}

async function create(path: string, bytes: Uint8Array, unfinishedNotes: string): Promise<void> {
  await writeBeside(path, bytes, unfinishedNotes).catch((error) => {
    if (!hasErrorCode(error, 'ENAMETOOLONG')) throw error
    return writeFile(path, bytes, { flush: true })
  })
}

async function writeBeside(file: string, bytes: Uint8Array, unfinishedNotes: string, former?: Stats): Promise<void> {
  const temporary = temporaryName(file)
  const forget = noteUnfinished(unfinishedNotes, temporary)
  await atomicWrite(file, bytes, { former, temporary }).finally(forget)
}

/** Keeps the old content beside it until the new one is whole. */
async function writeOver(file: string, bytes: Uint8Array, unfinishedNotes: string): Promise<void> {
  // What another program holds is refused here, while there is no copy yet that would stay.
  await (await open(file, 'r+')).close()
  const former = await readFile(file)
  const copy = `${file}.before-${randomUUID()}`
  const forget = noteUnfinished(unfinishedNotes, copy)
  const dropCopy = () => rm(copy, { force: true }).then(forget)
  await writeFile(copy, former, { flush: true, mode: 0o600 }).catch(async (error) => {
    await dropCopy().catch(() => {})
    if (!hasErrorCode(error, 'EACCES', 'EPERM', 'ENAMETOOLONG')) throw error
  })
  try {
    await fill(file, bytes)
  } catch (error) {
    await fill(file, former)
    await dropCopy()
    throw error
  }
  await dropCopy()
}

/**
 * What lies beside a file since whoever changed it was killed. A file that was being written over gets its old content back,
 * unless somebody has changed it since: then the copy stays as well.
 */
export async function clearAfterKill(path: string): Promise<void> {
  const file = path.replace(BEFORE, '')
  if (file !== path) await putBack(path, file).catch(unlessMissing)
  else if (TEMPORARY.test(path)) await rm(path, { force: true })
}

async function putBack(copy: string, file: string): Promise<void> {
  const [former, present] = await Promise.all([readFile(copy), readFile(file)])
  const [copied, changed] = await Promise.all([stat(copy), stat(file)])
  // Earlier than its copy: only a part of that was made.
  const isUntouched = present.equals(former) || changed.mtimeMs < copied.mtimeMs
  if (!isUntouched) {
    if (changed.mtimeMs > copied.mtimeMs + LONGEST_CHANGE_MS) return
    await fill(file, former)
  }
  await rm(copy)
}

/** It is never emptied first: the old content can always come back into the room that it had. */
async function fill(file: string, bytes: Uint8Array): Promise<void> {
  const handle = await open(file, 'r+')
  try {
    await handle.writeFile(bytes)
    await handle.truncate(bytes.length)
    await handle.datasync()
  } finally {
    await handle.close()
  }
}

function unlessMissing(error: unknown): undefined {
  if (!hasErrorCode(error, 'ENOENT')) throw error
}
