/**
 * The gallery: one record for each generated picture, video or 3D model, beside the media files they point to, and an
 * index with their order. Two rules hold here whatever the caller sends: only finished items are kept, and no pixels go
 * into JSON.
 */
import { z } from 'zod'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import { MediaItemFileSchema, type MediaItem, type MediaItemsBootstrap } from '../../common/types/media.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import { assertSafeFileId, isSafeFileId } from '../kernel/files/jsonFiles.ts'
import { keepLeftovers } from './kit/legacyLeftovers.ts'
import { makeRecordFolder } from './kit/recordFolder.ts'
import { makeStoreSide, type Place, type StoreDeps } from './kit/storeSide.ts'
import { getMediaRecordsDemoDir, getMediaRecordsDir } from './userDataPaths.ts'

const MediaItemIndexFileSchema = z.object({ schemaVersion: z.literal(1), items: z.array(z.string()) })
type MediaItemIndexFile = z.infer<typeof MediaItemIndexFileSchema>

export function createMediaItemFiles(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'media-records',
    getPath: getMediaRecordsDir,
    getDemoPath: getMediaRecordsDemoDir,
    wipeFailed: 'demo media record wipe failed',
  })
  const gallery = makeRecordFolder<MediaItem, MediaItemIndexFile>({
    side,
    noun: 'media item',
    unreadable: { one: 'media/unreadable', several: 'media/many-unreadable' },
    recordSchema: MediaItemFileSchema,
    indexSchema: MediaItemIndexFileSchema,
    warnings: {
      recordUnreadable: 'media item record failed schema; treated as missing',
      indexMissing: 'media item index missing; rebuilding from record files',
      indexUnreadable: 'media item index failed schema; rebuilding from record files',
    },
    emptyIndex: { schemaVersion: 1, items: [] },
    cleanIndex: (index) => ({ ...index, items: index.items.filter((id) => isSafeFileId(id)) }),
    idsOf: (index) => index.items,
    addToIndex: (index, records) => {
      const time = ({ record }: (typeof records)[number]) => record.createdAt ?? 0
      const sorted = records.toSorted((one, other) => time(one) - time(other) || one.id.localeCompare(other.id))
      return { ...index, items: [...new Set([...index.items, ...sorted.map(({ id }) => id)])] }
    },
  })

  async function bootstrapMediaItems(): Promise<MediaItemsBootstrap> {
    const folder = side.placeToRead()
    return gallery.holdIndex(folder, async () => {
      const index = await gallery.readWholeIndex(folder)
      return index ? hydrate(folder, index) : { status: 'empty' }
    })
  }

  /**
   * The one-time upload of the gallery that the window kept by itself. It may run again: what is stored stays as it is.
   * The rescued items are the oldest, so the whole gallery is put in the order of its times.
   */
  async function migrateLegacyMediaItems(items: unknown[]): Promise<MediaItemsBootstrap> {
    const folder = side.placeToWrite()
    return gallery.holdIndex(folder, async () => {
      const existing = await gallery.readWholeIndex(folder)
      const known = new Set(existing?.items)
      const unusable: unknown[] = []
      let hasWritten = false
      for (const value of items) {
        const item = toDurableItem(value)
        if (!item) {
          side.warn('skipping legacy media item that failed schema or was not done')
          if (!isUnfinished(value)) unusable.push(value)
        } else if (!isUsableId(item.id)) {
          unusable.push(value)
        } else if (!known.has(item.id)) {
          await gallery.save(folder, item.id, () => item)
          known.add(item.id)
          hasWritten = true
        }
      }
      await keepLeftovers(side, folder, unusable)
      if (!hasWritten) return hydrate(folder, existing ?? { schemaVersion: 1, items: [] })
      const index = await gallery.rebuildIndex(folder)
      await gallery.writeIndex(folder, index)
      return hydrate(folder, index)
    })
  }

  /** Stores the finished ones of these items; without any, nothing is written. */
  async function saveMediaItems(values: unknown[]): Promise<void> {
    const items = values
      .map(toDurableItem)
      .filter((item) => item !== undefined)
      .filter(({ id }) => isUsableId(id))
    if (items.length === 0) return
    const folder = side.placeToWrite()
    await Promise.all(items.map((item) => gallery.save(folder, item.id, () => item)))
    await gallery.changeIndex(folder, (index) => ({
      ...index,
      items: [...new Set([...index.items, ...items.map(({ id }) => id)])],
    }))
    deps.emitStored('media')
  }

  /**
   * Answers its failures, apart from an id that can't be one. When a record can't be removed, the index stays as it is.
   */
  async function deleteMediaItemRecords(ids: string[]): Promise<IpcMutationResult> {
    for (const id of ids) assertSafeFileId(id, 'media item')
    try {
      const folder = side.placeToWrite()
      await Promise.all(ids.map((id) => gallery.remove(folder, id)))
      await gallery.changeIndex(folder, (index) => ({ ...index, items: index.items.filter((id) => !ids.includes(id)) }))
      return { success: true }
    } catch (failure) {
      const error = extractMessage(failure)
      side.warn(`media item record delete failed: ${error}`)
      return { success: false, error }
    }
  }

  async function hydrate(folder: Place, index: MediaItemIndexFile): Promise<MediaItemsBootstrap> {
    const items = await gallery.readAll(folder, index.items)
    return { status: 'ok', items: items.filter((item) => item !== undefined) }
  }

  function isUsableId(id: string): boolean {
    if (isSafeFileId(id)) return true
    side.warn(`skipping unsafe media item id: ${id}`)
    return false
  }

  return {
    bootstrapMediaItems,
    migrateLegacyMediaItems,
    saveMediaItems,
    deleteMediaItemRecords,
    wipeDemo: side.wipeDemo,
  }
}

function toDurableItem(value: unknown): MediaItem | undefined {
  const item = MediaItemFileSchema.safeParse(value)
  return item.success && item.data.state === 'done' ? withoutPixels(item.data) : undefined
}

/** A mask or a composite that a setting holds is a working copy of what lies in a file. */
function withoutPixels(item: MediaItem): MediaItem {
  if (!item.dynamicSettings) return item
  const isPixels = (value: unknown) => typeof value === 'string' && /^data:(image|video)\//.test(value)
  return {
    ...item,
    dynamicSettings: item.dynamicSettings.map((setting) =>
      isRecord(setting) && isPixels(setting.current) ? { ...setting, current: '' } : setting,
    ),
  }
}

/** An item that never got its media isn't worth keeping anywhere. */
function isUnfinished(value: unknown): boolean {
  return isRecord(value) && value.state !== undefined && value.state !== 'done'
}
