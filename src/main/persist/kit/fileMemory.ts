/**
 * Keeps in memory what one large file holds, so that it isn't parsed anew for every reader. The file's state on disk
 * tells whether it still holds that, whoever has changed it. What is handed out is shared: nobody may change it. A minute
 * after its last reader it is let go: a year's documents take as much memory as all the rest.
 */
import { stat } from 'node:fs/promises'
import type { Found } from './fileChanges.ts'
import type { Place } from './storeSide.ts'

interface FileMemory<Document> {
  read(file: Place): Promise<Found<Document>>
  /** For whoever has just written the file, and still keeps others from doing so. */
  keep(file: Place, document: Document): Promise<void>
}

const KEPT_MS = 60_000

export function rememberLast<Document>(parse: (file: Place) => Promise<Found<Document>>): FileMemory<Document> {
  let last: { state: string; found: Found<Document> } | undefined
  let end: NodeJS.Timeout | undefined

  function remember(state: string, found: Found<Document>): void {
    last = { state, found }
    clearTimeout(end)
    end = setTimeout(() => (last = undefined), KEPT_MS)
    end.unref()
  }

  return {
    async read(file) {
      const state = await stateOf(file)
      if (state && last?.state === state) {
        remember(state, last.found)
        return last.found
      }
      last = undefined
      const found = await parse(file)
      if (found.status === 'ok' && state === (await stateOf(file))) remember(state, found)
      return found
    },
    async keep(file, document) {
      remember(await stateOf(file), { status: 'ok', document })
    },
  }
}

/** Every write makes a new file; whoever edits one in place changes its times. */
async function stateOf({ path }: Place): Promise<string> {
  const found = await stat(path, { bigint: true }).catch(() => undefined)
  return found ? [path, found.ino, found.size, found.mtimeNs, found.ctimeNs].join(' ') : ''
}
