/*
 * Runs the gallery through the panel's store against a host that keeps the media records in a Map,
 * and compares what the panel shows with what that Map holds. open() prepares the window, the
 * host's answers and the store, but leaves init() to the test, which can so act before or during
 * hydration. The store's methods don't wait for their writes, so flushPromises() has to come
 * before a look at the records or the calls.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ImageMediaItem, MediaItem } from '../../../common/types/media.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { useErrors } from '../errors.ts'
import { useImageGenerationPresets } from './imageGeneration.ts'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

/**
 * Finished and in the media folder unless the fields say otherwise, so it counts as a result and
 * would be taken over as an input without a new file.
 */
function picture(id: string, fields: Partial<ImageMediaItem> = {}): ImageMediaItem {
  const imageUrl = `zmbx-media://media/${id}.png`
  return { id, type: 'image', state: 'done', mode: 'imageGen', imageUrl, settings: {}, ...fields }
}

interface OpenOptions {
  stored?: MediaItem[]
  /** What an older version has left in the browser's storage. */
  legacy?: object
  /**
   * Any other key answers the host channel of that name. It is spread last in open(), so it
   * replaces the default answer there.
   */
  [channel: string]: unknown
}

/** With the records as the main process keeps them. */
function open({ stored = [], legacy, ...answers }: OpenOptions = {}) {
  // A Map keeps the place of an id that is saved again, so onDisk() lists ids in the order of
  // their first save.
  const records = new Map(stored.map((item) => [item.id, item]))
  const host = freshWindow({
    'mediaItems:bootstrap': () =>
      records.size > 0 ? { status: 'ok', items: [...records.values()] } : { status: 'empty' },
    'mediaItems:save': (items) => {
      for (const item of items as MediaItem[]) records.set(item.id, item)
      return { success: true }
    },
    'mediaItems:delete': (ids) => {
      for (const id of ids) records.delete(id)
      return { success: true }
    },
    getComfyUIModels: () => [],
    ...(answers as Answers),
  })
  // Has to be there before init(), because hydration reads this key.
  if (legacy) localStorage.setItem('imageGenerationPresets', JSON.stringify(legacy))
  const panel = useImageGenerationPresets()
  const shown = () => panel.generatedImages.map(({ id, state }) => `${id} ${state}`)
  return { host, panel, shown, onDisk: () => [...records.keys()] }
}

test('what the user adds and deletes is on disk at once, and only what is finished', async () => {
  const { panel, onDisk, host } = open({ stored: [picture('old')] })
  // Shown, but not written: before hydration addGalleryItem() stops after changing the list. That
  // is why onDisk() holds only "new" further down.
  panel.addGalleryItem(picture('early'))
  await panel.init()
  // The second call gets the promise of the first, so the records are read once.
  await panel.init()
  expect(host.callsOf('mediaItems:bootstrap')).toHaveLength(1)
  panel.addGalleryItem(picture('new'))
  panel.addGalleryItem(picture('growing', { state: 'generating' }))
  panel.selectedGeneratedImageId = 'old'
  // The list is old, early, new, growing by now. Nothing comes before "old", so the selection
  // moves on to the one after it, "early".
  panel.deleteImage('old')
  await flushPromises()
  expect([onDisk(), panel.selectedGeneratedImageId, panel.generatedImages.map(({ id }) => id)]).toEqual([
    ['new'],
    'early',
    ['early', 'new', 'growing'],
  ])
  panel.addGalleryItem({ ...picture('film'), type: 'video', mode: 'video', videoUrl: 'zmbx-media://media/a.mp4' })
  panel.deleteAllImagesForMode('video')
  // "growing" has the same mode but is still in flight, so it is left out. The id of "early" is
  // sent although it has no record.
  panel.deleteAllImagesForMode('imageGen')
  await flushPromises()
  expect(host.callsOf('mediaItems:delete')).toEqual([[['old']], [['film']], [['early', 'new']]])
  expect(panel.generatedImages.map(({ id }) => id)).toEqual(['growing'])
})

test('a picture that is finished while the records are read is there, too', async () => {
  // Held open so that the event below arrives in the middle of hydration. The panel connects to
  // the stream before it reads the records, or the event would be lost.
  const records = Promise.withResolvers<object>()
  const { host, panel, shown } = open({ 'mediaItems:bootstrap': () => records.promise })
  const opened = panel.init()
  await flushPromises()
  host.emit({
    type: 'artifact-item',
    runId: 'own',
    owner: { kind: 'panel' },
    item: picture('new', { imageUrl: 'data:,' }),
  })
  // The records go first, followed by those items of the list whose ids aren't among them, hence
  // old before new.
  records.resolve({ status: 'ok', items: [picture('old')] })
  await opened
  expect(shown()).toEqual(['old done', 'new done'])
})

test('a picture that can’t be deleted is there again, and the user is told', async () => {
  const refused = () => ({ success: false, error: 'The disk is read-only' })
  const { panel, shown } = open({ stored: [picture('old'), picture('new')], 'mediaItems:delete': refused })
  await panel.init()
  panel.deleteImage('old')
  // Taken before the host's refusal can arrive: the picture leaves the list at once and is put
  // back at the front when the delete fails.
  const before = shown()
  await flushPromises()
  expect([before, shown()]).toEqual([['new done'], ['old done', 'new done']])
  expect(useErrors().lastError?.userMessage).toContain('The disk is read-only')
})

test('a picture that was deleted while it was being made stays away, also after a restart', async () => {
  const { panel, shown, host } = open()
  await panel.init()
  panel.updateImage(picture('a', { state: 'generating' }))
  panel.deleteImage('a')
  // The id is remembered as deleted, so this progress is dropped without a call.
  panel.updateImage(picture('a', { state: 'generating' }))
  // The finished item is dropped as well, but its maker has stored it by now, so a second delete
  // goes out.
  panel.updateImage(picture('a'))
  await flushPromises()
  expect([shown(), host.callsOf('mediaItems:delete')]).toEqual([[], [[['a']], [['a']]]])
})

test('a window that goes writes what nobody has written, once', async () => {
  const { panel, onDisk, host } = open({ stored: [picture('old')] })
  await panel.init()
  // updateImage() only changes the list. Neither of these two items reaches the disk before the
  // window goes.
  panel.updateImage(picture('made elsewhere'))
  panel.updateImage(picture('old', { isNsfwBlocked: true }))
  await flushPromises()
  expect(onDisk()).toEqual(['old'])
  // The first round saves both items in one call and remembers the very objects it wrote. The
  // second finds the same objects and sends nothing.
  for (let times = 0; times < 2; times += 1) {
    dispatchEvent(new Event('beforeunload'))
    await flushPromises()
  }
  expect([onDisk(), host.callsOf('mediaItems:save').map(([items]) => items.length)]).toEqual([
    ['old', 'made elsewhere'],
    [2],
  ])
})

test.each([
  ['is taken over, and its place is empty afterwards', { status: 'ok' as const }, ['old'], null, []],
  [
    'waits for the next start when it is refused',
    { status: 'error' as const, error: 'disk full' },
    [],
    { generatedImages: [{ id: 'old' }] },
    ['media-records/migrate-failed'],
  ],
])('the gallery of an older version %s', async (_, answer, ids, left, codes) => {
  // The key also holds fields of the panel's settings. They go even when the pictures are refused,
  // which leaves generatedImages alone in it.
  const { panel } = open({
    legacy: { generatedImages: [{ id: 'old' }], settingsPerPreset: {}, comfyInputsPerPreset: {} },
    'mediaItems:migrate': (items: MediaItem[]) => ({ ...answer, items }),
  })
  await panel.init()
  const rest = localStorage.getItem('imageGenerationPresets')
  expect([panel.generatedImages.map(({ id }) => id), rest && JSON.parse(rest)]).toEqual([ids, left])
  expect(useErrors().recentErrors.map(({ code }) => code)).toEqual(codes)
})

test.each([
  ['imageEdit', true],
  ['imageGen', false],
] as const)(
  'a picture that is taken over into %s becomes a file, and is selected there: %s',
  async (mode, selected) => {
    const { panel } = open({ saveImageToMediaInput: () => 'input/1.png' })
    await panel.init()
    // A data URL isn't in the media folder, so it has to be saved as a file. The source itself is
    // never added to the gallery, which makes the copy its first item.
    const source = picture('a', { imageUrl: 'data:image/png;base64,AA==' })
    await panel.copyImageAsInputForMode(source, mode)
    const copy = panel.generatedImages[0] as ImageMediaItem
    expect([copy.imageUrl, copy.sourceImageUrl, copy.fromImageGen, copy.mode]).toEqual([
      'zmbx-media://media/input/1.png',
      source.imageUrl,
      true,
      mode,
    ])
    // Only the modes that start from a picture select the copy; for imageGen the selection stays
    // null.
    expect(panel[mode === 'imageEdit' ? 'selectedEditedImageId' : 'selectedGeneratedImageId']).toBe(
      selected ? copy.id : null,
    )
  },
)
