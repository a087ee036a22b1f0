/**
 * Changes a file that belongs to the user, who finds either the old content there or the new one, whatever happens in
 * between: a crash, a full disk. Rights, owner and links stay as they were.
 */
import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { access, open, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { atomicWrite } from './jsonFiles.ts'

interface ReplaceOptions {
  /**
   * Files that share their content (hard links) go on sharing it. Otherwise the other names keep the old content, which
   * nobody can then change through a link that leads out of a folder.
   */
  keepShared: boolean
}

/** Of a link, the file that it leads to is changed. */
export async function replaceContent(path: string, bytes: Uint8Array, { keepShared }: ReplaceOptions): Promise<void> {
  const file = await realpath(path).catch(unlessMissing)
  if (!file) return create(path, bytes)
  const former = await stat(file)
  await access(file, constants.W_OK)
  const isShared = former.nlink > 1
  if (isShared && keepShared) return writeOver(file, bytes)
  try {
    await atomicWrite(file, bytes, former)
  } catch (error) {
    // Its folder or its owner isn't the user's, or its name leaves no room for a longer one.
    if (isShared || !hasErrorCode(error, 'EACCES', 'EPERM', 'ENAMETOOLONG')) throw error
    await writeOver(file, bytes)
  }
}

async function create(path: string, bytes: Uint8Array): Promise<void> {
  await atomicWrite(path, bytes).catch((error) => {
    if (!hasErrorCode(error, 'ENAMETOOLONG')) throw error
    return writeFile(path, bytes, { flush: true })
  })
}

/** Keeps the old content beside it until the new one is whole. */
async function writeOver(file: string, bytes: Uint8Array): Promise<void> {
  const former = await readFile(file)
  const copy = `${file}.before-${randomUUID()}`
  await writeFile(copy, former, { flush: true, mode: 0o600 }).catch(async (error) => {
    await rm(copy, { force: true }).catch(() => {})
    if (!hasErrorCode(error, 'EACCES', 'EPERM', 'ENAMETOOLONG')) throw error
  })
  try {
    await fill(file, bytes)
  } catch (error) {
    await fill(file, former)
    await rm(copy, { force: true })
    throw error
  }
  await rm(copy, { force: true })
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
