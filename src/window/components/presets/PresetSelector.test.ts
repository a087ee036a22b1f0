/*
 * Mounts the selector on a presets store that is filled from a faked host, and checks what it
 * shows and what it asks for. The selector only emits its wishes; nobody answers them here, so a
 * test that wants a switch makes it in the store itself. Every test gets a new Pinia and a loaded
 * catalogue.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { usePresets } from '../../store/presets.ts'
import { fakeHostApi, kernelSnapshot, type FakeHostApi } from '../../testing/hostApi.ts'
import { asFiles, chatPreset } from '../../testing/presets.ts'
import PresetSelector from './PresetSelector.vue'

/**
 * `deep` needs a service and `away` another backend, and neither can run here, which leaves
 * `quick` and `other`. Writer stands last but is listed first because of its priority.
 */
const CATALOGUE = [
  chatPreset('Assistant', {
    description: 'Plain',
    extendedDescription: { quick: 'Answers at once.\nShort.', deep: 'Thinks first.' },
    tags: ['Chat'],
    variants: [
      { name: 'deep', displayName: 'Deep', requiresService: 'qwen3-tts-backend' },
      { name: 'quick', displayName: 'Quick' },
      { name: 'other', displayName: 'Other', overrides: { tags: ['Odd'] } },
      { name: 'away', backend: 'karvex' },
    ],
  }),
  chatPreset('Writer', { displayPriority: 5 }),
]

let host: FakeHostApi
let presets: ReturnType<typeof usePresets>

beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  host = fakeHostApi({
    reloadPresets: () => asFiles(...CATALOGUE),
    loadUserPresets: () => [],
    'kernel:getSnapshot': () => kernelSnapshot(),
  })
  setActivePinia(createPinia())
  presets = usePresets()
  // No load is requested here: creating the store sets it off, and both waits let it finish before
  // a test reads the presets.
  await vi.dynamicImportSettled()
  await flushPromises()
})

test('it describes the preset, and offers the variants that can run by their internal names', async () => {
  presets.activePresetName = 'Assistant'
  presets.setActiveVariant('Assistant', 'other')
  const selector = mount(PresetSelector, { props: { type: 'chat' } })
  expect([
    selector.get('[role=group]').attributes('aria-label'),
    selector.get('p').text(),
    selector.findAll('label').map((tile) => tile.text()),
  ]).toEqual(['Assistant preset information', 'Answers at once.\nShort.', ['Variant', 'Quick', 'Other']])
  // The variant's own tags take the place of the preset's `Chat`.
  expect(selector.get('.tags').text()).toBe('Odd')

  await selector.get('input[value=quick]').setValue()
  expect(selector.emitted('update:variant')).toEqual([['Assistant', 'quick']])
  // Its host may not switch.
  await nextTick()
  // The browser checks the clicked radio by itself, so the selector has to set it back to the
  // variant that is still active in the store.
  expect(selector.get<HTMLInputElement>('input:checked').element.value).toBe('other')
  presets.setActiveVariant('Assistant', 'quick')
  await nextTick()
  expect(selector.get<HTMLInputElement>('input:checked').element.value).toBe('quick')
})

test('a variant whose service is gone is replaced', () => {
  presets.activePresetName = 'Assistant'
  presets.setActiveVariant('Assistant', 'deep')
  const selector = mount(PresetSelector, { props: { type: 'chat' } })
  // `deep` is still the stored variant but can't run, so the first one that can is requested on
  // mounting and already shown as checked.
  expect(selector.emitted('update:variant')).toEqual([['Assistant', 'quick']])
  expect(selector.get<HTMLInputElement>('input[value=quick]').element.checked).toBe(true)
})

test('without a selection it asks for the last used preset, else for the first', () => {
  presets.activePresetName = null
  expect(mount(PresetSelector, { props: { type: 'chat' } }).emitted('update:modelValue')).toEqual([['Writer']])
  presets.setLastUsedPreset('chat', 'Assistant')
  expect(mount(PresetSelector, { props: { type: 'chat' } }).emitted('update:modelValue')).toEqual([['Assistant']])
})

test('a preset that leaves the list is replaced; one of another category shows nothing', async () => {
  const selector = mount(PresetSelector, { props: { type: 'chat', modelValue: 'Writer' } })
  // Only Assistant is left, so the reload takes away the preset that the prop names. The prop
  // keeps saying Writer, and nothing is shown for it.
  host.answer({ reloadPresets: () => asFiles(...CATALOGUE.slice(0, 1)) })
  await presets.loadPresetsFromFiles()
  await nextTick()
  expect([selector.emitted('update:modelValue'), selector.text()]).toEqual([[['Assistant']], ''])
})
