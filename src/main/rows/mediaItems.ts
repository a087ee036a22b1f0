/** The records of the gallery. */
import type { MediaItemsBootstrap } from '../../common/types/media.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import type { mediaItemsRows } from '../../common/types/rows/mediaItems.ts'
import { answered, demand, mutation, wholeStore } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface MediaItemsDeps {
  bootstrapMediaItems(): Promise<MediaItemsBootstrap>
  migrateLegacyMediaItems(items: unknown[]): Promise<MediaItemsBootstrap>
  saveMediaItems(items: unknown[]): Promise<void>
  deleteMediaItemRecords(ids: string[]): Promise<IpcMutationResult>
}

export function buildMediaItemsRegistry(deps: MediaItemsDeps): InvokeHandlers<typeof mediaItemsRows> {
  return {
    'mediaItems:bootstrap': () => wholeStore(() => deps.bootstrapMediaItems()),
    'mediaItems:migrate': (_context, items) =>
      wholeStore(async () => {
        demand(Array.isArray(items), 'legacy media items payload must be an array')
        return deps.migrateLegacyMediaItems(items)
      }),
    'mediaItems:save': (_context, items) =>
      mutation(() => {
        demand(Array.isArray(items), 'media items payload must be an array')
        return deps.saveMediaItems(items)
      }),
    'mediaItems:delete': (_context, ids) =>
      answered(() => {
        const areTexts = Array.isArray(ids) && ids.every((id) => typeof id === 'string')
        demand(areTexts, 'media item ids payload must be an array of strings')
        return deps.deleteMediaItemRecords(ids)
      }),
  }
}
