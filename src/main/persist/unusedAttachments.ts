/**
 * Attached pictures and sounds are files of their own, which chats, agent sessions and the gallery name. With the last record
 * that names one it goes, too. The records are searched as text: whatever mentions a file keeps it.
 */
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import {
  getAgentSessionsDir,
  getAgentTasksFile,
  getConversationsDir,
  getMediaDir,
  getMediaRecordsDir,
  getPreferencesFile,
} from './userDataPaths.ts'

const ATTACHED = /\binput\/([\w-]+\.\w+)/g

export function attachmentsIn(record: unknown): Set<string> {
  return new Set(Array.from(JSON.stringify(record ?? null).matchAll(ATTACHED), ([, name]) => name!))
}

/** Never fails: a file that stays costs nothing but room. */
export async function removeUnusedAttachments(names: Set<string>): Promise<void> {
  const unused = new Set(names)
  try {
    const folders = [getConversationsDir(), getAgentSessionsDir(), getMediaRecordsDir()]
    const listed = await Promise.all(
      folders.map(async (folder) => (await filesIn(folder)).map((name) => join(folder, name))),
    )
    for (const file of [...listed.flat(), getAgentTasksFile(), getPreferencesFile()]) {
      if (unused.size === 0) return
      const text = await readFile(file, 'utf8').catch(ignoreMissing)
      for (const [, name] of text.matchAll(ATTACHED)) unused.delete(name!)
    }
    await Promise.all([...unused].map((name) => rm(join(getMediaDir(), 'input', name), { force: true })))
  } catch (error) {
    log.warn(`Attachments of a deleted chat stay: ${error}`, 'conversations')
  }
}

function filesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch((error) => (ignoreMissing(error), []))
}

/** What can't be read may name any of them. */
function ignoreMissing(error: NodeJS.ErrnoException): string {
  if (error.code === 'ENOENT') return ''
  throw error
}
