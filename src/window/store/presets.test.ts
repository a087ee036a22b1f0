/*
 * Drives the presets store against a host whose answers each test supplies, and checks the
 * catalogue, the lists of what can be picked, and the selection. Most tests go through
 * `loadPresets`, which opens a fresh window, creates the store and waits until loading has
 * settled. After that they swap host answers or change neighbouring stores such as the backends
 * and the product mode, and read the lists again.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { CLASSROOM_OPTIONS } from '../../common/lib/sharedUse/options.ts'
import type { PresetVariant } from '../../common/types/preset.ts'
import { freshWindow } from '../testing/freshWindow.ts'
import type { Answers } from '../testing/hostApi.ts'
import { asFiles, chatPreset, comfyPreset } from '../testing/presets.ts'
import { service } from '../testing/services.ts'
import { pretend, showModes, standIn } from '../testing/standIns.ts'
import { useBackendServices } from './backendServices.ts'
import { chatTools } from './chat/chatTools.ts'
import { useTextInference } from './chat/textInference.ts'
import { usePresets } from './presets.ts'
import { loadDevPresets } from './presets/devPresets.ts'
import { useProductMode } from './productMode.ts'
import { useDeveloperSettings } from './settings/developerSettings.ts'

beforeEach(() => {
  for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {})
})

/**
 * Description is glued to the name, so a preset called A with the description " of mine" reads "A
 * of mine" and shows which of two presets with one name has won. `names` is a function because the
 * list is read anew after each change.
 */
async function loadPresets(answers: Answers) {
  // The host has to answer before the store exists, as creating the store already starts a load.
  const host = freshWindow(answers)
  const presets = usePresets()
  await presets.init()
  await vi.dynamicImportSettled()
  await flushPromises()
  return { host, presets, names: () => presets.presets.map(({ name, description }) => `${name}${description ?? ''}`) }
}

/**
 * Fast and Fine name no backend and count as comfyui in the test that uses them. Two variants
 * share karvex, which lets a remembered choice be told from a default one.
 */
const variants: PresetVariant[] = [
  { name: 'Fast' },
  { name: 'Fine', overrides: { description: 'fine' } },
  { name: 'Karvex', backend: 'karvex', requiresService: 'karvex-backend' },
  { name: 'Karvex 2', backend: 'karvex' },
]

test('a broken file costs only itself, and a preset of the user stands in the place of the shipped one', async () => {
  const { names, presets } = await loadPresets({
    reloadPresets: () => [
      ...asFiles(chatPreset('A'), chatPreset('B')),
      { content: '{ no json', image: null },
      { content: '{"type":"film"}', image: null },
      {
        ...asFiles(chatPreset('C', { image: 'https://example.org/seen.png' }))[0],
        image: 'data:image/png;base64,AA==',
      },
    ],
    loadUserPresets: () => asFiles(chatPreset('Mine'), chatPreset('A', { description: ' of mine' })),
  })
  // The user's A takes the first place, where the shipped A was, while Mine, which replaces
  // nothing, goes to the end. The two unusable files leave no gap, so C has index 2.
  expect(names()).toEqual(['A of mine', 'B', 'C', 'Mine'])
  // The image delivered beside the file's content wins over the address written inside the preset.
  expect(presets.presets[2].image).toBe('data:image/png;base64,AA==')
})

test('reloading one half never takes the other away, and a failed reload takes nothing', async () => {
  const { host, names, presets } = await loadPresets({
    reloadPresets: () => asFiles(chatPreset('Shipped')),
    loadUserPresets: () => asFiles(chatPreset('Mine')),
  })
  // With a synchronous watcher each replacement of the list is recorded, even one that a later
  // replacement would hide. A single entry therefore proves that Mine was never missing in between
  // and that the failed reload replaced nothing.
  const lists: string[][] = []
  watch(
    () => presets.presets,
    () => lists.push(names()),
    { flush: 'sync' },
  )
  host.answer({ reloadPresets: () => asFiles(chatPreset('New')) })
  await presets.loadPresetsFromFiles()
  host.answer({ reloadPresets: () => Promise.reject(new Error('gone')) })
  await presets.loadPresetsFromFiles()
  expect(lists).toEqual([['New', 'Mine']])
})

test('saving and removing a preset of the user', async () => {
  // Plays the user's folder: a save pushes the text, and `push` returns the new length, so the
  // host always accepts. The next load hands back what was pushed.
  const saved: string[] = []
  const { host, names, presets } = await loadPresets({
    reloadPresets: () => asFiles(chatPreset('A')),
    saveUserPreset: (text) => saved.push(text) > 0,
    loadUserPresets: () => saved.map((content) => ({ content, image: null })),
    deleteUserPreset: (name) => name === 'A',
  })
  // The host would accept any text, so the first false is the store's own verdict on an incomplete
  // preset.
  expect([
    await presets.addPreset({ name: 'broken' }),
    await presets.addPreset(chatPreset('A', { description: ' of mine' })),
    names(),
  ]).toEqual([false, true, ['A of mine']])
  // Removing A uncovers the shipped A again. `saved` still contains the user's copy, so the result
  // can't come from reading the folder anew.
  expect([await presets.removeUserPreset('B'), await presets.removeUserPreset('A'), names()]).toEqual([
    false,
    true,
    ['A'],
  ])
  host.answer({ saveUserPreset: () => false })
  expect(await presets.addPreset(chatPreset('C'))).toBe(false)
})

test('lists hold what can be picked here and now', async () => {
  const { presets } = await loadPresets({
    reloadPresets: () =>
      asFiles(
        chatPreset('Plain'),
        chatPreset('First', { displayPriority: 5 }),
        chatPreset('Hidden', { excludeFromChatPresetPicker: true }),
        chatPreset('Npu', { requiresNpuSupport: true }),
        chatPreset('Partner', { requiresTrevane: true }),
        chatPreset('Listen', { category: 'audio', sttPreset: true }),
        comfyPreset('Draft'),
      ),
  })
  // The two lists follow different rules. `pickable` sorts by priority, which puts First ahead of
  // Plain, and lists Npu without any such device. `selectable` keeps the catalogue's order, chat
  // before audio, and demands the hardware.
  const pickable = () => presets.getPresetsByCategories(['chat', 'audio'], 'chat').map(({ name }) => name)
  const selectable = () => [...presets.chatPresets, ...presets.audioPresets].map(({ name }) => name)
  expect([pickable(), selectable()]).toEqual([
    ['First', 'Plain', 'Npu', 'Listen'],
    ['Plain', 'First', 'Listen'],
  ])

  // In this mode a speech preset needs another transcriber, so Listen drops out until external
  // transcription is reported below.
  useProductMode().productMode = 'voridu'
  expect([pickable(), selectable()]).toEqual([
    ['First', 'Plain', 'Npu'],
    ['Plain', 'First'],
  ])
  standIn({ speechSetup: { hasExternalTranscription: true } })
  expect([pickable(), selectable()]).toEqual([
    ['First', 'Plain', 'Npu', 'Listen'],
    ['Plain', 'First', 'Listen'],
  ])

  // A device id containing "NPU" admits Npu. Partner depends on the Trevane build being usable,
  // for which the artifact, the detected drive and the build variant are set together.
  const backends = useBackendServices()
  backends.info = [
    service('karvex-backend', { devices: [{ id: 'NPU.0', name: 'NPU', selected: true }] }),
    service('llamacpp-backend', { llamaCppTrevaneArtifactReady: true }),
  ]
  Object.assign(backends, { trevaneSsdDetected: true, llamaCppBuildVariant: 'ssd-offload' })
  expect(selectable()).toEqual(['Plain', 'First', 'Npu', 'Partner', 'Listen'])
})

test('a preset whose backend this computer cannot have is in no list, and one to be installed is', async () => {
  const { presets } = await loadPresets({
    reloadPresets: () =>
      asFiles(
        comfyPreset('Karvex Image', { requiresService: 'karvex-backend', toolCategory: 'create-images' }),
        comfyPreset('Draft', { toolCategory: 'create-images' }),
      ),
  })
  const backends = useBackendServices()
  const enablement = { builtinToolEnablement: {}, builtinToolPresetEnablement: {}, builtinToolDefaultPresets: {} }
  // The same rule is checked in two places, the store's own list and the workflows offered to the
  // chat.
  const lists = () => [
    presets.getPresetsByCategories(['create-images'], 'comfy').map(({ name }) => name),
    chatTools.getAvailableWorkflows(enablement).map(({ name }) => name),
  ]
  const [both, one] = [['Karvex Image', 'Draft'], ['Draft']]
  // A service that is listed but not installed can still be had, so its preset stays.
  backends.info = [service('karvex-backend', { status: 'notInstalled' }), service('comfyui-backend')]
  expect(lists()).toEqual([both, both])
  useProductMode().productMode = 'voridu'
  expect(lists()).toEqual([one, one])
  // Back in the first mode, only the absence of the service from the list can hide the preset.
  useProductMode().productMode = 'studio'
  backends.info = [service('comfyui-backend')]
  expect(lists()).toEqual([one, one])
})

test('a preset that no view can open is as good as not shipped', async () => {
  const { names, presets } = await loadPresets({
    reloadPresets: () =>
      asFiles(chatPreset('Agent', { agentPreset: true }), comfyPreset('Draft'), chatPreset('Assistant')),
  })
  // The preset that is about to vanish is made both the active and the last used one, so stale
  // names are covered too: `firstPresetOf` then falls back to the list, and the active preset
  // becomes null instead of another one.
  Object.assign(presets, { activePresetName: 'Agent', lastUsedPresetName: { chat: 'Agent' } })
  expect([names(), presets.firstPresetOf('chat')]).toEqual([['Agent', 'Draft', 'Assistant'], 'Agent'])
  showModes()
  await presets.loadPresetsFromFiles()
  expect([names(), presets.firstPresetOf('chat'), presets.activePreset]).toEqual([['Assistant'], 'Assistant', null])
})

test('a preset stored under its former name stays active, and keeps what was stored for it', async () => {
  const sections = {
    presets: { settingsPerPreset: { 'Game Maker': { a: 1 } }, lastUsedPresetName: { chat: 'Game Maker' } },
  }
  freshWindow({
    reloadPresets: () => asFiles(chatPreset('Dodo Rurid')),
    'preferences:read': () => ({ success: true, sections }),
  })
  // The storage must be filled between opening the window and creating the store, which is why
  // `loadPresets` isn't used here. The active name comes from this storage, the settings and the
  // last used name from the file.
  localStorage.setItem('presets', JSON.stringify({ activePresetName: 'Game Maker', activeVariantName: {} }))
  const presets = usePresets()
  // Already renamed before `init` has run.
  expect(presets.activePresetName).toBe('Dodo Rurid')
  await presets.init()
  await flushPromises()
  expect([presets.activePreset?.name, presets.settingsPerPreset, presets.getLastUsedPreset(['audio', 'chat'])]).toEqual(
    ['Dodo Rurid', { 'Dodo Rurid': { a: 1 } }, 'Dodo Rurid'],
  )
})

test('a preset with variants always runs with one, and each backend remembers its own', async () => {
  const { presets } = await loadPresets({
    reloadPresets: () => asFiles(comfyPreset('Draft', { variants }), comfyPreset('Plain')),
  })
  presets.activePresetName = 'Draft'
  expect([presets.activeVariantName, presets.getActiveBackend('Draft'), presets.getActiveBackend('Plain')]).toEqual([
    { Draft: 'Fast' },
    'comfyui',
    undefined,
  ])
  // With nothing remembered for karvex, the variant that requires a service is passed over,
  // although it comes first.
  expect([
    presets.getDistinctBackendsForPreset('Draft'),
    presets.pickInitialVariantForBackend('Draft', 'karvex'),
  ]).toEqual([['comfyui', 'karvex'], 'Karvex 2'])

  // Choosing Fine afterwards switches to comfyui but leaves Karvex remembered for its backend, so
  // it is now preferred to Karvex 2.
  presets.setActiveVariant('Draft', 'Karvex')
  presets.setActiveVariant('Draft', 'Fine')
  expect([
    presets.activePresetWithVariant?.description,
    presets.pickInitialVariantForBackend('Draft', 'karvex'),
  ]).toEqual(['fine', 'Karvex'])
  expect([presets.resolvePresetVariant('Draft', 'Gone')?.description, presets.resolvePresetVariant('Gone')]).toEqual([
    undefined,
    undefined,
  ])
  // Clearing the choice brings back the first variant, not Fine, which was active until now.
  presets.setActiveVariant('Draft', null)
  expect(presets.activeVariantName).toEqual({ Draft: 'Fast' })
})

test("a chat preset's settings also go to the store that loads them", async () => {
  const { presets } = await loadPresets({ reloadPresets: () => asFiles(chatPreset('Assistant'), comfyPreset('Draft')) })
  const mergeChatSettings = vi.fn()
  pretend(useTextInference(), { mergeSettingsOfPreset: mergeChatSettings })
  presets.saveSettingsForPreset('Assistant', { selectedDeviceId: 'GPU.0' })
  presets.saveSettingsForPreset('Assistant', { backend: 'karvex' })
  presets.saveSettingsForPreset('Draft', { seed: 1 })
  expect(presets.settingsPerPreset).toEqual({
    Assistant: { selectedDeviceId: 'GPU.0', backend: 'karvex' },
    Draft: { seed: 1 },
  })
  // Each call passes on just the settings it was given, while the presets store accumulates them.
  // Draft isn't a chat preset and is not passed on.
  expect(mergeChatSettings.mock.calls).toEqual([
    ['Assistant', { selectedDeviceId: 'GPU.0' }],
    ['Assistant', { backend: 'karvex' }],
  ])
})

test('developers get instant workflows at the end, under the rules of Shared Use', async () => {
  // Must be set before loading, when the extra presets are added to the catalogue.
  vi.stubGlobal('envVars', { debugToolsEnabled: true })
  const { names } = await loadPresets({
    reloadPresets: () => asFiles(chatPreset('A'), comfyPreset('Real', { toolCategory: 'create-images' })),
  })
  expect(names().map((name) => name.split(' (')[0])).toEqual([
    'A',
    'Real',
    'Dummy Image',
    'Dummy Edit',
    'Dummy Video',
    'Dummy 3D Model',
  ])

  // Once forced, the dummies displace Real, though its category is the one for creating images.
  useDeveloperSettings().forceDummyMediaWorkflows = true
  const choices = { builtinToolEnablement: {}, builtinToolPresetEnablement: {}, builtinToolDefaultPresets: {} }
  const offered = () => chatTools.getAvailableWorkflows(choices).map(({ name }) => name.split(' (')[0])
  expect(offered()).toEqual(['Dummy Image', 'Dummy Video'])

  globalThis.__ZMBX_SHARED_USE__ = { ...CLASSROOM_OPTIONS }
  expect(loadDevPresets().map(({ name }) => name)).toEqual(['Dummy Image (test)', 'Dummy Edit (test)'])
  vi.unstubAllGlobals()
})
