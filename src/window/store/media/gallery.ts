/**
 * Everything that was generated, loaded or taken over as an input, as the image, edit and video modes show it. The main
 * process keeps a record of each finished item; this is their live projection. Items are replaced, never edited, so a list of
 * thousands costs nothing until one of them changes. Part of the image panel's store.
 */
import { onScopeDispose, ref, shallowRef, type Ref } from 'vue'
import { cloneForIpc } from '../../../common/lib/cloneForIpc.ts'
import { hasDisplayableMedia, isImage, isInFlight } from '../../../common/lib/media/mediaItems.ts'
import type { ArtifactRunMode, MediaItem } from '../../../common/types/media.ts'
import { demandSuccess } from '../../lib/answers.ts'
import { explain } from '../../lib/codedTexts.ts'
import { imageUrlToDataUri, saveImageToMediaInput } from '../../lib/images/images.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'
import { makeForwardPersist, reportPersistFailure } from '../preferences/forwardPersist.ts'
import { captureLegacyFields } from '../preferences/legacyFields.ts'

/** Shared with the panel's saved settings, which older versions kept there as well. */
export const LEGACY_KEY = 'imageGenerationPresets'
const FLUSH_AGAIN_MS = 300
const REJECTED_WRITE = 'the media record file store rejected the write'

const forward = makeForwardPersist({ code: 'media-records/persist-failed', technicalMessage: REJECTED_WRITE })

export function setUpGallery() {
  const generatedImages = shallowRef<readonly MediaItem[]>([])
  const selectedGeneratedImageId = ref<string | null>(null)
  const selectedEditedImageId = ref<string | null>(null)
  const selectedVideoId = ref<string | null>(null)
  const mediaRecordsHydrated = ref(false)
  const selections: Record<ArtifactRunMode, Ref<string | null>> = {
    imageGen: selectedGeneratedImageId,
    imageEdit: selectedEditedImageId,
    video: selectedVideoId,
  }
  /** As their records hold them, as far as this window knows. */
  const written = new Map<string, MediaItem>()
  /** What the user has deleted while it was still being made comes no more. */
  const deleted = new Set<string>()

  /* Reading */

  async function hydrate(): Promise<void> {
    const items = await readRecords()
    if (items) {
      // A run may have sent items before the window had read the others.
      const known = new Set(items.map(({ id }) => id))
      generatedImages.value = [...items, ...generatedImages.value.filter(({ id }) => !known.has(id))]
      for (const item of items) if (item.state === 'done') written.set(item.id, item)
    }
    mediaRecordsHydrated.value = true
  }

  /* Changing */

  function updateImage(item: MediaItem): void {
    if (deleted.has(item.id)) {
      // Its maker has stored it in the meantime.
      if (item.state === 'done') forward(() => hostApi.mediaItems.delete([item.id]))
      return
    }
    const at = generatedImages.value.findIndex(({ id }) => id === item.id)
    generatedImages.value = at < 0 ? [...generatedImages.value, item] : generatedImages.value.with(at, item)
  }

  /** Found by whoever shows the picture; it may be deleted by then. */
  function setBlocked(id: string, isNsfwBlocked: boolean): void {
    const item = generatedImages.value.find((candidate) => candidate.id === id)
    if (item && isImage(item) && item.isNsfwBlocked !== isNsfwBlocked) updateImage({ ...item, isNsfwBlocked })
  }

  function addGalleryItem(item: MediaItem): void {
    generatedImages.value = [...generatedImages.value, item]
    if (!mediaRecordsHydrated.value || item.state !== 'done') return
    forward(async () => {
      demandSuccess(await hostApi.mediaItems.save([cloneForIpc(item)]), REJECTED_WRITE)
      written.set(item.id, item)
    })
  }

  /** Takes items out of the list alone: placeholders have no records. */
  function removeItems(ids: readonly string[]): void {
    const gone = new Set(ids)
    generatedImages.value = generatedImages.value.filter(({ id }) => !gone.has(id))
  }

  function deleteItems(items: readonly MediaItem[]): void {
    const ids = items.map(({ id }) => id)
    for (const item of items) if (isInFlight(item)) deleted.add(item.id)
    removeItems(ids)
    for (const selection of Object.values(selections)) {
      if (selection.value !== null && ids.includes(selection.value)) selection.value = null
    }
    if (!mediaRecordsHydrated.value || ids.length === 0) return
    for (const id of ids) written.delete(id)
    void deleteStored(items)
  }

  /** What can't be deleted would be there again after the next start, so it stays here as well. */
  async function deleteStored(items: readonly MediaItem[]): Promise<void> {
    try {
      demandSuccess(await hostApi.mediaItems.delete(items.map(({ id }) => id)), REJECTED_WRITE)
    } catch (failure) {
      generatedImages.value = [...items.filter(({ state }) => state === 'done'), ...generatedImages.value]
      const userMessage = t('MEDIA_DELETE_FAILED', { reason: explain(failure) })
      useErrors().report(failure, { code: 'media-records/delete-failed', category: 'backend', userMessage })
    }
  }

  /** Whoever looks at it goes on with the next older one, so that a long history can be sorted out from anywhere in it. */
  function deleteImage(id: string): void {
    const item = generatedImages.value.find((candidate) => candidate.id === id)
    if (!item) return
    const next = selections[item.mode].value === id ? neighbourOf(item) : undefined
    deleteItems([item])
    if (next) selections[item.mode].value = next.id
  }

  function neighbourOf(item: MediaItem): MediaItem | undefined {
    const results = generatedImages.value.filter(
      (candidate) => candidate === item || (candidate.mode === item.mode && isResult(candidate)),
    )
    const at = results.indexOf(item)
    return results[at - 1] ?? results[at + 1]
  }

  /** What isn't finished ends as it stands, so that nothing stays "generating" for ever. */
  function settleItems(state: 'stopped' | 'failed', isMeant: (item: MediaItem) => boolean = () => true): void {
    if (!generatedImages.value.some((item) => isInFlight(item) && isMeant(item))) return
    generatedImages.value = generatedImages.value.map((item) =>
      isInFlight(item) && isMeant(item) ? { ...item, state } : item,
    )
  }

  /** A picture from outside, which the next run starts from. It can be chosen again later. */
  function addReferenceImage(imageUrl: string, mode: 'imageEdit' | 'video'): void {
    const id = crypto.randomUUID()
    const origin = { fromImageGen: true, settings: {}, createdAt: Date.now() }
    addGalleryItem({ id, type: 'image', mode, state: 'done', imageUrl, ...origin })
    selections[mode].value = id
  }

  async function copyImageAsInputForMode(item: MediaItem, mode: ArtifactRunMode): Promise<void> {
    const copy: MediaItem = { ...item, id: crypto.randomUUID(), createdAt: Date.now(), mode }
    if (isImage(copy)) {
      const imageUrl = await keepAsInput(copy.imageUrl)
      addGalleryItem({ ...copy, imageUrl, sourceImageUrl: copy.imageUrl, fromImageGen: true })
    } else addGalleryItem(copy)
    if (mode !== 'imageGen') selections[mode].value = copy.id
  }

  /* Writing what nobody has written, when the window goes */

  let flushing = false
  let again: ReturnType<typeof setTimeout> | undefined

  async function flush(): Promise<void> {
    clearTimeout(again)
    if (!mediaRecordsHydrated.value) return
    if (flushing) {
      again = setTimeout(flush, FLUSH_AGAIN_MS)
      return
    }
    flushing = true
    try {
      const done = generatedImages.value.filter(({ state }) => state === 'done')
      await saveChanged(done.filter((item) => written.get(item.id) !== item))
      const kept = new Set(done.map(({ id }) => id))
      await deleteGone([...written.keys()].filter((id) => !kept.has(id)))
    } finally {
      flushing = false
    }
  }

  async function saveChanged(items: MediaItem[]): Promise<void> {
    if (items.length === 0) return
    try {
      demandSuccess(await hostApi.mediaItems.save(cloneForIpc(items)), REJECTED_WRITE)
      for (const item of items) written.set(item.id, item)
    } catch (error) {
      reportPersistFailure(error, { code: 'media-records/save-failed', technicalMessage: REJECTED_WRITE })
    }
  }

  async function deleteGone(ids: string[]): Promise<void> {
    if (ids.length === 0) return
    const technicalMessage = 'the media record file store rejected the delete'
    try {
      demandSuccess(await hostApi.mediaItems.delete(ids), technicalMessage)
      for (const id of ids) written.delete(id)
    } catch (error) {
      reportPersistFailure(error, { code: 'media-records/delete-failed', technicalMessage })
    }
  }

  const flushNow = () => void flush()
  addEventListener('beforeunload', flushNow)
  onScopeDispose(() => removeEventListener('beforeunload', flushNow))

  return {
    hydrate,
    selections,
    removeItems,
    settleItems,
    members: {
      generatedImages,
      selectedGeneratedImageId,
      selectedEditedImageId,
      selectedVideoId,
      mediaRecordsHydrated,
      addGalleryItem,
      addReferenceImage,
      updateImage,
      setBlocked,
      removeItems,
      deleteImage,
      deleteAllImages: () => deleteItems(generatedImages.value),
      /** Whoever tidies up while a film is being made still waits for it. */
      deleteAllImagesForMode: (mode: ArtifactRunMode) =>
        deleteItems(generatedImages.value.filter((item) => item.mode === mode && !isInFlight(item))),
      copyImageAsInputForMode,
    },
  }
}

/** To look at one of the inputs would load it into the workflow. */
function isResult(item: MediaItem): boolean {
  return item.state === 'done' && hasDisplayableMedia(item) && !(isImage(item) && item.fromImageGen)
}

/**
 * The stored gallery, with what an older version of the application kept in the browser's storage. That copy goes when it has
 * been taken over, and waits for the next start when it hasn't. Nothing when there is nothing, or it can't be read.
 */
async function readRecords(): Promise<MediaItem[] | undefined> {
  const legacy = captureLegacyFields(LEGACY_KEY, ['generatedImages'], true)
  const older = legacy.read()?.generatedImages
  try {
    const stored = await hostApi.mediaItems.bootstrap()
    const items = stored.status === 'ok' ? stored.items : undefined
    if (!Array.isArray(older) || older.length === 0) {
      if (stored.status !== 'error') legacy.forget()
      else reportUnread(new Error(stored.error), 'the record file store rejected the boot hydration')
      return items
    }
    const merged = await hostApi.mediaItems.migrate(older)
    if (merged.status === 'ok') {
      legacy.forget()
      return merged.items
    }
    if (merged.status === 'error') {
      const technicalMessage = 'the legacy gallery upload failed; keeping the key to retry'
      reportPersistFailure(new Error(merged.error), { code: 'media-records/migrate-failed', technicalMessage })
    }
    return items
  } catch (error) {
    reportUnread(error, 'the record file store did not answer')
    return undefined
  }
}

function reportUnread(error: unknown, technicalMessage: string): void {
  reportPersistFailure(error, { code: 'media-records/bootstrap-failed', technicalMessage })
}

/** A picture of the media folder stays where it is; any other becomes a file there. */
async function keepAsInput(url: string): Promise<string> {
  if (url.startsWith('zmbx-media://')) return url
  try {
    return await saveImageToMediaInput(await imageUrlToDataUri(url))
  } catch (error) {
    useErrors().report(error, {
      category: 'generation',
      code: 'generation/copy-input-failed',
      userMessage: t('MEDIA_COPY_INPUT_FAILED'),
    })
    return url
  }
}
