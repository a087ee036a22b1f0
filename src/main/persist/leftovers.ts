/**
 * A write that was killed leaves its temporary file beside the file it was meant for. Nobody reads those, and a list of
 * documents or a picture weighs megabytes, so they go at the next start that is a day later: until then another
 * application of this user may still be writing them. Small pictures go with the originals that the user has deleted.
 */
import { access, readdir, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { originalOf, SMALL_FOLDER } from '../../common/lib/media/smallPictures.ts'
import { TEMPORARY } from '../kernel/files/jsonFiles.ts'
import { clearAfterKill } from '../kernel/files/replaceContent.ts'
import { clearUnfinished, unfinishedNotesFolder } from '../kernel/files/unfinished.ts'
import {
  getAgentSessionsDir,
  getAudioDir,
  getConversationOutlinesDir,
  getConversationsDir,
  getMediaDir,
  getMediaRecordsDir,
  getPreferencesFile,
  getRagDocumentsFile,
} from './userDataPaths.ts'

const DAY_MS = 86_400_000

/** As hostShell.ts and documentIndex.ts name them. */
const TEMPORARY_FOLDER = /[\\/]zembrix-(?:output-[\da-f-]{36}|document-\w{6})$/
/** As browserPage.ts and pageViewer.ts name them. */
const PAGE_PROFILE = /^zembrix-(?:page|view)-\w{6}$/

/** Never fails. */
export async function removeLeftovers(now = Date.now()): Promise<void> {
  const folders = [
    dirname(getPreferencesFile()),
    dirname(getRagDocumentsFile()),
    getConversationsDir(),
    getConversationOutlinesDir(),
    getAgentSessionsDir(),
    getMediaRecordsDir(),
    join(getMediaDir(), 'input'),
    getAudioDir(),
  ]
  for (const folder of folders) {
    const names = await readdir(folder).catch(() => [])
    const old = names.filter((name) => Number(TEMPORARY.exec(name)?.[1] ?? now) < now - DAY_MS)
    await Promise.allSettled(old.map((name) => rm(join(folder, name))))
  }
  await removePageProfiles(now)
}

/** They hold what pages have stored that were to keep nothing, such as where a station's visitor has signed in. */
async function removePageProfiles(now: number): Promise<void> {
  const names = await readdir(tmpdir()).catch(() => [])
  const removeOld = async (profile: string) => {
    // A browser that runs writes there again and again.
    if ((await stat(profile)).mtimeMs < now - DAY_MS) await rm(profile, { recursive: true })
  }
  await Promise.allSettled(
    names.filter((name) => PAGE_PROFILE.test(name)).map((name) => removeOld(join(tmpdir(), name))),
  )
}

/** What a killed agent has left beside the user's files and in the system's temporary folder. Never fails. */
export function removeUnfinishedWork(): Promise<void> {
  return clearUnfinished(unfinishedNotesFolder(), (path) =>
    TEMPORARY_FOLDER.test(path) ? rm(path, { recursive: true, force: true }) : clearAfterKill(path),
  )
}

/** Never fails. */
export async function removeSmallPicturesWithoutOriginal(): Promise<void> {
  const folder = join(getMediaDir(), SMALL_FOLDER)
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    if (!entry.isFile()) continue
    const file = join(entry.parentPath, entry.name)
    const original = join(getMediaDir(), originalOf(relative(folder, file)))
    await access(original).catch(() => rm(file, { force: true }).catch(() => {}))
  }
}
