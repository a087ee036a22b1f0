import { rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'

/** What agents keep for a visitor of a Shared Use station, until the next one comes. */
export function createVisitorFolder(path: string) {
  let isOurs = false
  return {
    folder(): string {
      // An application that was ended from outside has left the last visitor's.
      if (!isOurs) rmSync(path, { recursive: true, force: true })
      isOurs = true
      return path
    },
    forget: () => rm(path, { recursive: true, force: true }),
  }
}
