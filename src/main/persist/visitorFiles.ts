/**
 * Pictures, films, sounds and games of a Shared Use station's visitors. They lie among the owner's, where every address points, so
 * each is written down before it exists; with the visitor exactly these files go, also after a crash.
 */
import { appendFile, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { withPatience } from '../../common/lib/patience.ts'
import { pathInside } from '../kernel/files/folderPaths.ts'
import type { StoreDeps } from './kit/storeSide.ts'
import { getAudioDir, getGamesDir, getMediaDir, getVisitorFilesList } from './userDataPaths.ts'

/** Part of the names of files that ComfyUI may yet write: it ends the step that it is at, also for nobody. */
const MARK = /^[\da-f]{8}$/
/** One that a wipe has looked for already. */
const LATE = /^late ([\da-f]{8})$/

export function createVisitorFiles({ isVisitor, logger }: Pick<StoreDeps, 'isVisitor' | 'logger'>) {
  /** Does nothing for the owner's own. */
  async function note(entry: string): Promise<void> {
    if (!isVisitor()) return
    const list = getVisitorFilesList()
    await mkdir(dirname(list), { recursive: true })
    await appendFile(list, lineOf(entry))
  }

  return {
    /** Before the file is written. */
    noteVisitorFile: note,
    /** All files of the media folder with this in their names are the visitor's. */
    noteVisitorMark: note,
    /** Never fails. What can't be deleted now stays on the list for the next time. */
    async wipeDemo(): Promise<void> {
      const list = getVisitorFilesList()
      const entries = (await readFile(list, 'utf8').catch(() => '')).split('\n').flatMap(readEntry)
      const marks = entries.filter((entry) => MARK.test(entry))
      const paths = entries
        .concat(await findMarked([...marks, ...entries.flatMap((entry) => LATE.exec(entry)?.[1] ?? [])]))
        .filter((path) => [getMediaDir(), getAudioDir(), getGamesDir()].some((at) => pathInside(at, path)))
      const remaining = marks.map((mark) => `late ${mark}`)
      const remove = (path: string) => withPatience(() => rm(path, { recursive: true, force: true }))
      const warn = (error: unknown) => logger.warn(`A visitor's file stays: ${error}`, 'visitor-files')
      await Promise.all(
        paths.map((path) =>
          remove(path).catch((error) => {
            warn(error)
            remaining.push(path)
          }),
        ),
      )
      await (remaining.length > 0 ? writeFile(list, remaining.map(lineOf).join('')) : remove(list)).catch(warn)
    },
  }
}

async function findMarked(marks: string[]): Promise<string[]> {
  if (marks.length === 0) return []
  const names = await readdir(getMediaDir(), { recursive: true }).catch(() => [])
  return names
    .filter((name) => marks.some((mark) => name.includes(`_${mark}`)))
    .map((name) => join(getMediaDir(), name))
}

const lineOf = (entry: string) => `${JSON.stringify(entry)}\n`

/** A line that a crash has cut off names nothing. */
function readEntry(line: string): string[] {
  try {
    const entry: unknown = JSON.parse(line)
    return typeof entry === 'string' ? [entry] : []
  } catch {
    return []
  }
}
