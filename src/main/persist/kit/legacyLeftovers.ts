/**
 * The window forgets its old data once a one-time upload has succeeded. What the store could not take, because its id
 * can't be a file's name or it has an unknown shape, is kept in a file beside the store. Uploading it again adds
 * nothing.
 */
import { atomicWriteJson, readJson, setFileAside } from '../../kernel/files/jsonFiles.ts'
import type { Place, StoreSide } from './storeSide.ts'

export async function keepLeftovers(side: StoreSide, store: Place, leftovers: unknown[]): Promise<void> {
  if (leftovers.length === 0 || store.isDemo) return
  const file = `${store.path}-not-uploaded.json`
  const content = await readJson(file, side.logSource, side.deps.logger)
  const kept = content.status === 'ok' && Array.isArray(content.value) ? content.value : []
  const known = new Set(kept.map((entry) => JSON.stringify(entry)))
  const fresh = leftovers.filter((entry) => !known.has(JSON.stringify(entry)))
  if (fresh.length === 0) return
  if (content.status === 'corrupt') await setFileAside(file)
  await atomicWriteJson(file, [...kept, ...fresh])
  side.warn(`${fresh.length} old entries could not be taken over; they are kept in ${file}`)
}
