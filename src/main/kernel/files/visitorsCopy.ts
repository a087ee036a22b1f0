/**
 * For files that people also change by hand and that no store keeps: a visitor of a Shared Use station changes a copy,
 * which the next one doesn't find.
 */
import { existsSync, rmSync } from 'node:fs'
import { withPatienceSync } from '../../../common/lib/patience.ts'
import { appLoggerInstance as log } from '../../observability/appLogger.ts'
import { copySync } from './copySync.ts'

/** `owners`: the path of the owner's file or folder; `copy`: that of the visitor's. */
export function visitorsCopy(owners: () => string, copy: string, isVisitor: () => boolean) {
  /** What can't be deleted now keeps nobody from starting, and is tried again with the next visitor. */
  function forget() {
    try {
      withPatienceSync(() => rmSync(copy, { recursive: true, force: true }))
    } catch (error) {
      log.warn(`What a visitor has changed stays: ${error}`, 'host-backend')
    }
  }
  // A run that was cut off may have left one.
  forget()
  return {
    forget,
    path(): string {
      const path = owners()
      if (!isVisitor()) return path
      if (!existsSync(copy) && existsSync(path)) copySync(path, copy)
      return copy
    },
  }
}
