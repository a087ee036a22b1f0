/** The records of the gallery. */
import type { mediaItemsRows } from '../../common/types/rows/mediaItems.ts'
import { answered, demand, mutation, wholeStore } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { UserData } from '../persist/userData.ts'

export function buildMediaItemsRegistry(deps: UserData['mediaItems']): InvokeHandlers<typeof mediaItemsRows> {
  return {
    'mediaItems:bootstrap': () => wholeStore(() => deps.bootstrapMediaItems()),
    'mediaItems:migrate': (_context, items) =>
      wholeStore(async () => {
        // Runs before the migration, so a payload that isn't a list never reaches the store.
        demand(Array.isArray(items), 'legacy media items payload must be an array')
        return deps.migrateLegacyMediaItems(items)
      }),
    'mediaItems:save': (_context, items) =>
      mutation(() => {
        // Thrown inside mutation, so the window gets a failed answer with this text instead of a
        // rejected call.
        demand(Array.isArray(items), 'media items payload must be an array')
        return deps.saveMediaItems(items)
      }),
    'mediaItems:delete': (_context, ids) =>
      answered(() => {
        // The test for an array must come first, because every exists only there. An empty list
        // passes and is handed on; ['a', 1] is refused as a whole, so 'a' isn't deleted either.
        const areTexts = Array.isArray(ids) && ids.every((id) => typeof id === 'string')
        demand(areTexts, 'media item ids payload must be an array of strings')
        return deps.deleteMediaItemRecords(ids)
      }),
  }
}
