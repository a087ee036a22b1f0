/**
 * Keeps in memory what one large file holds, so that it isn't parsed anew for every reader. The file's state on disk
 * tells whether it still holds that, whoever has changed it. What is handed out is shared: nobody may change it.
 */
import { stat } from 'node:fs/promises'
import type { Found } from './fileChanges.ts'
import type { Place } from './storeSide.ts'

export interface FileMemory<Document> {
  read(file: Place): Promise<Found<Document>>
  /** For whoever has just written the file, and still keeps others from doing so. */
  keep(file: Place, document: Document): Promise<void>
}

export function rememberLast<Document>(parse: (file: Place) => Promise<Found<Document>>): FileMemory<Document> {
  let last: { state: string; found: Found<Document> } | undefined
  return {
    async read(file) {
      const state = await stateOf(file)
      if (state && last?.state === state) return last.found
      last = undefined
      const found = await parse(file)
      if (found.status === 'ok' && state === (await stateOf(file))) last = { state, found }
      return found
    },
    async keep(file, document) {
      last = { state: await stateOf(file), found: { status: 'ok', document } }
    },
  }
}

/** Every write makes a new file; whoever edits one in place changes its times. */
async function stateOf({ path }: Place): Promise<string> {
  const found = await stat(path, { bigint: true }).catch(() => undefined)
  return found ? [path, found.ino, found.size, found.mtimeNs, found.ctimeNs].join(' ') : ''
}
