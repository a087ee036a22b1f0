import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import { usePresets } from '../presets.ts'
import { useImageGenerationPresets } from './imageGeneration.ts'

// `void` matters: Vitest takes a function returned from `beforeEach` for a cleanup and calls it,
// and a spy is a function.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))

const shown = { displayed: true, modifiable: true }
/**
 * Has a `settingName` but no `nodeTitle`, so the panel counts it among the standard settings and
 * leaves it out of `comfyInputs`.
 */
const standard = (settingName: string, defaultValue?: string | number | boolean, modifiable = true) =>
  ({ type: 'number', label: settingName, displayed: true, modifiable, settingName, defaultValue }) as const
/**
 * `fields` is spread last, so a test can replace the type, the node input or `modifiable`. The
 * saved name of such an input is title and node input, as in `width.value`.
 */
const input = (nodeTitle: string, fields: object = {}) => ({
  type: 'number',
  label: nodeTitle,
  nodeTitle,
  nodeInput: 'value',
  ...shown,
  ...fields,
})

/**
 * The `width` input starts at 64 while the resolution says 1024x768, so a test can tell whether
 * the size was passed on. The required model is the same file that the host lists as
 * `own---repo/sub/a.safetensors`, only spelled otherwise.
 */
const large = comfyPreset('Large', {
  settings: [
    standard('resolution', '1024x768'),
    standard('inferenceSteps', 20),
    standard('seed'),
    standard('safetyCheck', true, false),
    input('width', { defaultValue: 64 }),
    input('SafetyCheckerStrength', { defaultValue: 0.9, modifiable: false }),
    input('Painting', { type: 'image', nodeInput: 'image' }),
    input('LoRA', { type: 'model', modelType: 'lora', optional: true, defaultValue: '' }),
  ] as ComfyUiPreset['settings'],
  requiredModels: [{ type: 'lora', model: 'own/repo/sub/a.safetensors' }],
  variants: [{ name: 'Fast' }, { name: 'Fine' }],
})

/**
 * Has an input for the width but no standard size setting, so loading it must leave the input's
 * own 1024 alone.
 */
const sized = comfyPreset('Sized', {
  settings: [input('width', { defaultValue: 1024 })] as ComfyUiPreset['settings'],
})

/**
 * On a plain object, `__proto__` would reach the prototype instead of an entry. The lists of
 * models have to take it as a key like the others.
 */
const odd = comfyPreset('Odd', {
  settings: [input('Model', { type: 'model', modelType: '__proto__' })] as ComfyUiPreset['settings'],
})

async function open(sections: Record<string, unknown> = {}) {
  const host = freshWindow({
    reloadPresets: () => asFiles(large, comfyPreset('Small'), odd, sized),
    'mediaItems:bootstrap': () => ({ status: 'empty' }),
    'preferences:read': () => ({ success: true, sections }),
    'artifact:run': () => ({ state: 'cancelled', items: [] }),
    // The same two files come back whatever kind is asked for. The required one is second here, so
    // a test can see it move to the front.
    getComfyUIModels: () => ['sub/b.safetensors', 'own---repo/sub/a.safetensors'],
  })
  const panel = useImageGenerationPresets()
  await panel.init()
  const presets = usePresets()
  // The store has to settle before the first `choose`, or work left over from the start could mix
  // with the settings that a test loads.
  await vi.dynamicImportSettled()
  await flushPromises()
  // Preset and variant are set before loading, because loading reads the key that both make up.
  // The flush at the end gives the lists of models time to arrive.
  const choose = async (name: string, variant?: string) => {
    presets.activePresetName = name
    if (variant) presets.setActiveVariant(name, variant)
    panel.loadSettingsForActivePreset()
    await flushPromises()
  }
  // Searches the current list at each call. An entry kept from before a write would go on showing
  // its own old value.
  const valueOf = (title: string) => panel.comfyInputs.find(({ nodeTitle }) => nodeTitle === title)?.current
  return { host, panel, choose, valueOf }
}

test('each variant keeps its own settings, also a seed that changes alone, and a reset forgets only those', async () => {
  const { panel, choose } = await open()
  await choose('Large')
  // No variant was chosen, so the first one, Fast, is in use. The seed has no default in the
  // preset and falls back to -1.
  expect([panel.width, panel.height, panel.inferenceSteps, panel.seed]).toEqual([1024, 768, 20, -1])
  panel.seed = 7
  // `Large` has no setting named `width` or `height`. The new size is saved as its resolution,
  // 512x512, and comes back from there.
  Object.assign(panel, { width: 512, height: 512 })
  await choose('Large', 'Fine')
  expect([panel.width, panel.seed]).toEqual([1024, -1])
  panel.inferenceSteps = 9
  await choose('Small')
  // `Small` lists no settings: width and steps are the panel's own 512 and 4, and without a
  // modifiable prompt setting none is required.
  expect([panel.width, panel.inferenceSteps, panel.requiresUserPrompt, panel.comfyInputs]).toEqual([512, 4, false, []])
  await choose('Large', 'Fast')
  expect([panel.width, panel.seed, panel.inferenceSteps]).toEqual([512, 7, 20])
  // Empties Fast alone and loads it again, so the width goes from 512 back to the preset's 1024.
  // The 9 steps saved for Fine must survive this.
  panel.resetActivePresetSettings()
  expect([panel.width, panel.seed]).toEqual([1024, -1])
  await choose('Large', 'Fine')
  expect(panel.inferenceSteps).toBe(9)
})

test('an input for models whose kind has an odd name can choose like any other', async () => {
  const { panel, choose } = await open()
  await choose('Odd')
  // Two files on disk and no required model make two options. The input isn't optional, so `None`
  // isn't added.
  expect(panel.comfyInputs[0]?.options).toHaveLength(2)
})

test('a workflow’s inputs take the size, the locked strength and every model that fits', async () => {
  // Both saved values have to give way: 0.1 because the strength is locked at 0.9, and the empty
  // text because an optional model shows `None` instead.
  const saved = { 'SafetyCheckerStrength.value': 0.1, 'LoRA.value': '' }
  const { panel, choose, valueOf } = await open({
    imageGenerationPresets: { settingsPerPreset: {}, comfyInputsPerPreset: { 'Large:Fast': saved } },
  })
  await choose('Large')
  expect([valueOf('width'), valueOf('SafetyCheckerStrength'), valueOf('LoRA')]).toEqual([1024, 0.9, 'None'])
  // By now the input holds a saved 1024. A width that the user picks still replaces it, unlike one
  // that comes from loading.
  panel.width = 640
  await flushPromises()
  expect(valueOf('width')).toBe(640)
  expect(panel.comfyInputs.find(({ type }) => type === 'model')?.options).toEqual([
    'None',
    'own---repo\\sub\\a.safetensors',
    'sub\\b.safetensors',
  ])
})

test('to look at a workflow changes none of its sizes', async () => {
  const { panel, choose, valueOf } = await open()
  await choose('Large')
  await choose('Sized')
  const seen = [valueOf('width')]
  // Index 0 is the `width` input in both presets, since standard settings are filtered out of this
  // list.
  panel.comfyInputs[0]!.current = 832
  await choose('Large')
  panel.comfyInputs[0]!.current = 640
  await choose('Sized')
  seen.push(valueOf('width'))
  await choose('Large')
  // 1024 is the untouched default of `Sized`; 832 and 640 were entered by hand and must outlast
  // the loading of the other preset.
  expect([...seen, valueOf('width')]).toEqual([1024, 832, 640])
})

test('pictures that an input holds whole stay out of the preferences', async () => {
  const { host, panel, choose, valueOf } = await open()
  await choose('Large')
  // Starts after `open` and `choose`, which wait for real asynchronous work.
  vi.useFakeTimers()
  const write = (current: string) =>
    Object.assign(
      panel.comfyInputs.find(({ type }) => type === 'image')!,
      { current },
    )
  write('data:image/png;base64,AA==')
  expect(valueOf('Painting')).toBe('data:image/png;base64,AA==')
  // Lets a delayed write go out while the inline picture is still the current value. Otherwise the
  // second picture could replace it before the filter had anything to remove.
  await vi.advanceTimersByTimeAsync(400)
  write('zmbx-media://media/a.png')
  await vi.advanceTimersByTimeAsync(400)
  vi.useRealTimers()
  const painted = host
    .callsOf('preferences:write')
    .filter(([section]) => section === 'imageGenerationPresets')
    .map(([, value]) => (value as { comfyInputsPerPreset: Record<string, object> }).comfyInputsPerPreset['Large:Fast'])
  expect(painted.at(-1)).toMatchObject({ 'Painting.image': 'zmbx-media://media/a.png' })
  // Looks through all the recorded writes, not just the last, because an earlier one could have
  // carried the picture.
  expect(JSON.stringify(painted)).not.toContain('data:image')
})

test('a run is made with what was set when it was asked for', async () => {
  const { host, panel, choose } = await open()
  await choose('Large', 'Fast')
  Object.assign(panel, { prompt: 'A boat', seed: 7 })
  // Not awaited yet: prompt, seed and preset change while the run is on its way. The request can
  // show the old values only if they were taken at the call.
  const run = panel.generate('imageGen')
  Object.assign(panel, { prompt: 'A tower', seed: 8 })
  await choose('Small')
  await run
  expect(host.callsOf('artifact:run')[0]![0]).toMatchObject({
    variant: 'Fast',
    preset: { name: 'Large' },
    params: { prompt: 'A boat', seed: 7, width: 1024, inferenceSteps: 20 },
  })
})

test('a stop ends the run that was begun here, and leaves the one that a phone waits for', async () => {
  const { host, panel, choose } = await open()
  // Stays open until the host is told to cancel, so `isOver` can't settle by itself and the stop
  // is what ends it.
  const run = Promise.withResolvers<{ state: 'cancelled'; items: [] }>()
  host.answer({
    'artifact:run': () => run.promise,
    'artifact:cancel': () => run.resolve({ state: 'cancelled', items: [] }),
  })
  await choose('Small')
  panel.trackArtifactRun('of a phone')
  const isOver = panel.generate()
  // `generate` does asynchronous work before it sends. A stop before that point would test
  // something else.
  await expect.poll(() => host.callsOf('artifact:run')).toHaveLength(1)
  await panel.stopGeneration()
  await isOver
  const { runId } = host.callsOf('artifact:run')[0]![0]
  // One cancel call with one argument, the id of the run begun here. The tracked id `of a phone`
  // must not turn up.
  expect([host.callsOf('artifact:cancel'), panel.processing]).toEqual([[[runId]], false])
})

test('a picture that takes its time goes to the preset that it was loaded for', async () => {
  const { panel, choose, valueOf } = await open()
  await choose('Large', 'Fast')
  // Kept on purpose across the switch to Fine: the entry remembers the key `Large:Fast` under
  // which it was made, and writes there.
  const waiting = panel.comfyInputs.find(({ type }) => type === 'image')!
  await choose('Large', 'Fine')
  waiting.current = 'zmbx-media://media/a.png'
  expect(valueOf('Painting')).toBeUndefined()
  await choose('Large', 'Fast')
  expect(valueOf('Painting')).toBe('zmbx-media://media/a.png')
})
