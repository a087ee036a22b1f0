/**
 * Clears away what unfinished downloads left behind. A later download resumes from these folders, so this is only ever
 * done when somebody asks for it, never at start-up.
 */
import { existsSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join, normalize } from 'node:path'
import { extractMessage } from '../../common/lib/appErrors.ts'
import type { Log } from '../observability/log.ts'
import { entriesBelow } from './entriesBelow.ts'

const TMP_FOLDER_PATTERN = /^[0-9a-f]{16}_tmp$/
const SOURCE = 'tmpCleanup'

/** Whether a path below a model folder, with "/" on every system, leads through an unfinished download. */
export function isUnfinished(name: string): boolean {
  return name.split('/').some((part) => TMP_FOLDER_PATTERN.test(part))
}

/** Which model the parts in such a folder are of. The downloader notes it; nothing for a folder without a note. */
export function unfinishedModel(folder: string): string | undefined {
  try {
    return readFileSync(join(folder, 'name.txt'), 'utf8')
  } catch {
    return undefined
  }
}

function findTempFolders(baseDir: string): string[] {
  if (!existsSync(baseDir)) return []
  // What can't be read holds none of ours.
  const found = [...entriesBelow(baseDir, () => {})]
  return found.filter(({ entry }) => entry.isDirectory() && TMP_FOLDER_PATTERN.test(entry.name)).map(({ path }) => path)
}

/** Never throws, and touches nothing outside a tree called "models". */
export async function cleanupTempFolders(baseDir: string, log: Log) {
  const tell = (level: keyof Log, message: string) => log[level](`[tmpCleanup] ${message}`, SOURCE)
  tell('info', `Attempting to clean up temp folders in: ${baseDir}`)
  if (!existsSync(baseDir)) return tell('warn', `Base directory does not exist: ${baseDir}`)
  if (!normalize(baseDir).split(/[\\/]/).includes('models')) {
    return tell('warn', 'Base directory does not contain a models folder. This should not happen, aborting.')
  }
  try {
    const folders = findTempFolders(baseDir)
    if (folders.length === 0) return tell('info', 'No temp folders found.')
    tell('info', 'Found the following temp folder(s):')
    for (const folder of folders) tell('info', `- ${folder}`)
    for (const folder of folders) {
      tell('info', `Removing: ${folder}`)
      await rm(folder, { recursive: true, force: true }).catch((error: Error) =>
        tell('error', `Failed to remove ${folder}: ${error.message}`),
      )
    }
  } catch (error) {
    log.error(`Fatal error in cleanupTempFolders: ${extractMessage(error)}`, SOURCE)
  }
}
