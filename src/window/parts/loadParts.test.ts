/*
 * Checks how a part gets into the window, how it fails and comes back, and how its texts keep to
 * the chosen language. Where it can, a test replaces a part's `load`, so that the real loader runs
 * on a small made-up module or on a failure. The last test instead imports the real parts and
 * holds them against the listed modes.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed } from 'vue'
import { t } from '../lib/texts.ts'
import { useErrors } from '../store/errors.ts'
import { useI18N } from '../store/i18n.ts'
import { freshWindow } from '../testing/freshWindow.ts'
import { laterStores } from './laterStores.ts'
import { laterView, loadPart } from './loadParts.ts'
import type { PartModule } from './part.ts'
import { partNames, parts, type ListedPart } from './parts.ts'
import PartsIn from './PartsIn.vue'

/** As the list has them, before tests change them. */
const listed = partNames.map((name) => ({ name, modes: [...(parts[name] as ListedPart).modes] }))

beforeEach(() => void freshWindow())
afterEach(() => void vi.restoreAllMocks())

test('a part comes with its texts, stores, views and components, where the window reads them', async () => {
  const imagePanel = { generatedImages: [] } as unknown as NonNullable<typeof laterStores.imagePanel>
  const Mark = { props: ['at'], template: '', render: () => 'a mark' }
  const media: PartModule = {
    english: { COM_CLOSE: 'Shut' },
    part: {
      start: () => ({ imagePanel }),
      views: { video: { component: Mark, key: 'video' } },
      places: { titleBar: [Mark] },
    },
  }
  vi.spyOn(parts.media, 'load').mockResolvedValue(media as never)
  // Computed before the store exists: adding the key to the shallow reactive `laterStores` must
  // make Vue evaluate it again.
  const isThere = computed(() => laterStores.imagePanel !== undefined)
  const titleBar = mount(PartsIn, { props: { place: 'titleBar' } })
  // Asking for `laterView('video')` is what starts the load. It finds `media` by the mode and
  // returns undefined for now.
  expect([isThere.value, titleBar.text(), laterView('video')]).toEqual([false, '', undefined])

  await flushPromises()
  expect([isThere.value, titleBar.text(), laterView('video')?.key]).toEqual([true, 'a mark', 'video'])
  expect(t('COM_CLOSE')).toBe('Shut')
})

test('a part that fails is reported, and comes when it is needed again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Only the first call rejects; later ones go through to the real `load`.
  const load = vi.spyOn(parts.games, 'load').mockRejectedValueOnce(new Error('no file'))
  // Doesn't throw, since the loader catches the failure, reports it and forgets the promise.
  await loadPart('games')
  expect(useErrors().lastError?.code).toBe('window/part-not-loaded')
  await Promise.all([loadPart('games'), loadPart('games')])
  // One call failed, and the two made together share the second, since the later finds the earlier
  // one's promise.
  expect(load).toHaveBeenCalledTimes(2)
})

test('the texts of a part follow the window’s language', async () => {
  const i18n = useI18N()
  // All three overlap: the last language asked for must win over both German and the part's own
  // English.
  await Promise.all([
    i18n.changeLanguage('de'),
    i18n.addPart('media', { COM_CLOSE: 'Shut' }),
    i18n.changeLanguage('es'),
  ])
  expect(t('COM_CLOSE')).toBe('Cerrar')
})

test('every mode that the list names has its view in the part', async () => {
  for (const { name, modes } of listed) {
    // Calls `load` directly, so no part's `start` runs. A part may have more views than the list
    // names.
    const { part } = await parts[name].load()
    expect(Object.keys(part.views ?? {}), name).toEqual(expect.arrayContaining(modes))
  }
  // The whole window is read for it.
}, 60_000)
