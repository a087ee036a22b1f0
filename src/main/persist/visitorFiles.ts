/**
 * Pictures, films, sounds and games of a Shared Use station's visitors. They lie among the owner's, where every address points, so
 * each is written down before it exists; with the visitor exactly these files go, also after a crash.
 */
import { appendFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { withPatience } from '../../common/lib/patience.ts'
import { pathInside } from '../kernel/files/folderPaths.ts'
import type { StoreDeps } from './kit/storeSide.ts'
import { getAudioDir, getGamesDir, getMediaDir, getVisitorFilesList } from './userDataPaths.ts'

export function createVisitorFiles({ isVisitor, logger }: Pick<StoreDeps, 'isVisitor' | 'logger'>) {
  return {
    /** Before the file is written. Does nothing for the owner's own. */
    async noteVisitorFile(path: string): Promise<void> {
      if (!isVisitor()) return
      const list = getVisitorFilesList()
      await mkdir(dirname(list), { recursive: true })
      await appendFile(list, lineOf(path))
    },
    /** Never fails. What can't be deleted now stays on the list for the next time. */
    async wipeDemo(): Promise<void> {
      const list = getVisitorFilesList()
      const lines = (await readFile(list, 'utf8').catch(() => '')).split('\n')
      const paths = lines
        .flatMap(readPath)
        .filter((path) => [getMediaDir(), getAudioDir(), getGamesDir()].some((at) => pathInside(at, path)))
      const remaining: string[] = []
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

const lineOf = (path: string) => `${JSON.stringify(path)}\n`

/** A line that a crash has cut off names nothing. */
function readPath(line: string): string[] {
  try {
    const path: unknown = JSON.parse(line)
    return typeof path === 'string' ? [path] : []
  } catch {
    return []
  }
}
