/*
 * Checks which language the window picks, how texts switch and what happens when something is
 * lacking or late. Choosing goes through the store, while the texts live in a module outside it
 * that computed values can follow. Because that module outlives a store, the hook sets the
 * language back to English before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { computed } from 'vue'
import { presetDisplayName } from '../lib/presets/names.ts'
import { presetText } from '../lib/presets/texts.ts'
import { addTexts, t, type MessageKey } from '../lib/texts.ts'
import { freshWindow } from '../testing/freshWindow.ts'
import { useI18N } from './i18n.ts'

// One key only, so that any other text shows the fallback to English while German is on.
vi.mock('../i18n/de.json', () => ({ default: { COM_CLOSE: 'Schließen' } }))

beforeEach(async () => {
  freshWindow()
  await useI18N().changeLanguage('en-US')
})

// The override comes first, then the stored choice, then the system's locale. Values that are not
// offered are skipped, so xx and yy leave the decision to en-US.
test.each([
  ['es-MX', null, null, 'es'],
  ['fr-FR', null, null, 'en-US'],
  ['zh-HK', null, null, 'zh-TW'],
  ['C', null, null, 'en-US'],
  ['en-US', 'ja', null, 'ja'],
  ['en-US', 'ja', 'de', 'de'],
  ['en-US', 'xx', 'yy', 'en-US'],
])('system %s, chosen %s, override %s: %s', async (locale, chosen, languageOverride, expected) => {
  freshWindow({ getLocaleSettings: () => ({ locale, languageOverride }) })
  // Must be stored before `init`, which reads it.
  if (chosen) localStorage.setItem('locale', chosen)
  await useI18N().init()
  const { langName } = useI18N()
  // One language in three places: the store, the storage and the page. `init` stores its result
  // even when the user chose nothing.
  expect([langName, localStorage.getItem('locale'), document.documentElement.lang]).toEqual(Array(3).fill(expected))
})

test('a text follows the language, and shows in English where the language lacks it', async () => {
  const shown = computed(() => `${t('COM_CLOSE')}, ${t('COM_CANCEL')}, ${t('CLOSE_MORE', { count: 2 })}`)
  expect(shown.value).toBe('Close, Cancel, and 2 more')
  // A choice may also come as an option object with a `value`.
  await useI18N().changeLanguage({ value: 'de' })
  expect(shown.value).toBe('Schließen, Cancel, and 2 more')
  await useI18N().changeLanguage('en-US')
  expect(shown.value).toBe('Close, Cancel, and 2 more')
})

test('shipped presets speak the language too, and what users wrote stays as it is', async () => {
  const shown = () => [
    presetDisplayName('Draft Image'),
    presetText('Fast'),
    presetDisplayName('COM_CLOSE'),
    presetText('Agent'),
  ]
  expect(shown()).toEqual(['Draft Image', 'Fast', 'COM_CLOSE', 'Agent'])
  await useI18N().changeLanguage('pl')
  expect(shown()).toEqual(['Szkic obrazu', 'Szybko', 'COM_CLOSE', 'Agent'])
})

test('of two changes in flight the later one wins, and an unknown language changes nothing', async () => {
  const i18n = useI18N()
  // Changes run one after the other in the order of the calls, so German is applied first and
  // English replaces it. The unknown language returns before it joins the queue.
  await Promise.all([i18n.changeLanguage('de'), i18n.changeLanguage('en-US'), i18n.changeLanguage('tlh')])
  expect([i18n.langName, t('COM_CLOSE')]).toEqual(['en-US', 'Close'])
})

test('a main process that does not answer leaves the window in English', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  freshWindow({ getLocaleSettings: () => Promise.reject(new Error('gone')) })
  await useI18N().init()
  expect(useI18N().langName).toBe('en-US')
})

test('a text that was asked for before its part had come is shown as soon as it is there', () => {
  // The cast is needed because this key is not among the known ones.
  const key = 'LATE' as MessageKey
  const shown = computed(() => t(key))
  // Reading it here makes the computed value depend on the missing text, so adding that text
  // brings it up to date.
  expect(shown.value).toBe('')
  addTexts({ [key]: 'Late' })
  expect(shown.value).toBe('Late')
})
