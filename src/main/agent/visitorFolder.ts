import { rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { withPatience, withPatienceSync } from '../../common/lib/patience.ts'
import type { Log } from '../observability/log.ts'
import { LOG_SOURCE } from './agentLog.ts'

/** What agents keep for a visitor of a Shared Use station, until the next one comes. */
export function createVisitorFolder(path: string, log: Pick<Log, 'warn'>) {
  let isOurs = false
  return {
    folder(): string {
      // The last visitor's is still there when the application was ended from outside, or somebody held a file of it.
      if (!isOurs) withPatienceSync(() => rmSync(path, { recursive: true, force: true }))
      isOurs = true
      return path
    },
    /** Never fails: the visitor's chats are still to be forgotten. */
    async forget(): Promise<void> {
      isOurs = false
      await withPatience(() => rm(path, { recursive: true, force: true })).catch((error) =>
        log.warn(`What agents kept for a visitor stays for now: ${error}`, LOG_SOURCE),
      )
    },
  }
}
