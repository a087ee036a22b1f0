/**
 * For files that people also change by hand and that no store keeps: a visitor of a Shared Use station changes a copy,
 * which the next one doesn't find.
 */
import { cpSync, existsSync, rmSync } from 'node:fs'

/** `owners`: the path of the owner's file or folder; `copy`: that of the visitor's. */
export function visitorsCopy(owners: () => string, copy: string, isVisitor: () => boolean) {
  const forget = () => rmSync(copy, { recursive: true, force: true })
  // A run that was cut off may have left one.
  forget()
  return {
    forget,
    path(): string {
      const path = owners()
      if (!isVisitor()) return path
      if (!existsSync(copy) && existsSync(path)) cpSync(path, copy, { recursive: true })
      return copy
    },
  }
}
