/*
 * Checks what a run sends to the host and what it leaves in the gallery, with a plain object in
 * place of the panel. `window` loads one preset and returns `run`, which fills in kind and
 * workflow, and `sent`, which reads the first request that the host received. Placeholders reach
 * the gallery through `updateImage` and leave it through `removeItems`, so the map shows what a
 * user would see. Tests change the host's answers to let a run be refused, fail midway, reject or
 * be cancelled.
 */
import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { MediaItem } from '../../../common/types/media.ts'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import { usePresets } from '../presets.ts'
import { createRunArtifact, type ArtifactRequest, type RunPanels } from './runArtifact.ts'

const picture = 'data:image/png;base64,AA=='
const setting = (settingName: string, defaultValue: string | number) =>
  ({
    type: 'string',
    label: settingName,
    displayed: true,
    modifiable: true,
    settingName,
    defaultValue,
  }) as ComfyUiPreset['settings'][number]
/**
 * The node input is `x` throughout, so saved values are named like `LoRA.x`. Fields in `more` come
 * last and win.
 */
const input = (type: 'image' | 'model', nodeTitle: string, more = {}) => ({
  type,
  label: nodeTitle,
  displayed: true,
  modifiable: true,
  nodeTitle,
  nodeInput: 'x',
  ...(type === 'model' && { modelType: 'lora' }),
  ...more,
})

/**
 * A test's own answers are spread after the usual ones and replace them. The wait after `init`
 * lets the presets arrive before a run looks for its workflow by name.
 */
async function window(preset: ComfyUiPreset, answers: Answers = {}, saved: RunPanels['comfyInputsPerPreset'] = {}) {
  const host = freshWindow({
    reloadPresets: () => asFiles(preset),
    'artifact:run': () => ({ state: 'completed', items: [] }),
    'artifact:cancel': () => undefined,
    ...answers,
  })
  await usePresets().init()
  await vi.dynamicImportSettled()
  await flushPromises()
  // Keyed by id, as updates have to replace an item and not add a second one.
  const gallery = new Map<string, MediaItem>()
  // `lastError` starts as `old` so that a test can see a run clear it. The mocks record calls
  // without touching the gallery.
  const panel: RunPanels = {
    comfyInputsPerPreset: saved,
    safetyCheck: true,
    showPreview: false,
    lastError: 'old',
    generationParentActivityId: null,
    // A getter, so the run sees the gallery as it is at that moment, including its own
    // placeholders.
    get generatedImages() {
      return [...gallery.values()]
    },
    updateImage: (item) => void gallery.set(item.id, item),
    removeItems: (ids) => ids.forEach((id) => gallery.delete(id)),
    trackArtifactRun: vi.fn(),
    untrackArtifactRun: vi.fn(),
    failRun: vi.fn(),
  }
  const run = createRunArtifact(() => panel)
  return {
    host,
    panel,
    gallery,
    run: (request: Partial<ArtifactRequest> = {}, context = {}) =>
      run({ kind: 'create-image', workflow: preset.name, ...request }, context),
    // Fails if nothing was sent. It stays with the first request even after further runs.
    sent: () => host.callsOf('artifact:run')[0]![0],
  }
}

test('what nobody says has a sound value, what the preset says counts, and the request wins', async () => {
  const plain = await window(comfyPreset('Plain'))
  // Neither request nor preset says more than the prompt, so the rest are the fallbacks of
  // `createRunArtifact`. Its 6 steps differ from the panel's 4.
  await plain.run({ prompt: 'a lion' })
  expect(plain.sent().params).toEqual({
    prompt: 'a lion',
    negativePrompt: 'nsfw',
    seed: -1,
    inferenceSteps: 6,
    width: 512,
    height: 512,
    batchSize: 1,
  })

  const settings = [
    setting('inferenceSteps', 30),
    setting('negativePrompt', 'blurry'),
    setting('seed', 7),
    setting('resolution', '1024x768'),
    setting('batchSize', 4),
  ]
  const { run, sent, gallery } = await window(comfyPreset('Rich', { settings }))
  // The request overrides steps, seed, batch size and negative prompt. The size isn't mentioned,
  // so 1024 and 768 come from the preset's resolution.
  await run({ negativePrompt: 'custom', params: { seed: 42, inferenceSteps: 12, batchSize: 2 } })
  expect(sent().params).toEqual({
    prompt: '',
    negativePrompt: 'custom',
    seed: 42,
    inferenceSteps: 12,
    width: 1024,
    height: 768,
    batchSize: 2,
  })
  // A batch of 2 makes two placeholders, and the seed goes up by one for each: 42, then 43.
  expect([...gallery.values()].map((item) => item.settings)).toEqual(
    [42, 43].map((seed) => ({
      preset: 'Rich',
      variant: undefined,
      device: 0,
      seed,
      inferenceSteps: 12,
      negativePrompt: 'custom',
      resolution: '1024x768',
      batchSize: 2,
    })),
  )
  expect(sent().items).toHaveLength(2)
})

test('a film is made once, and in its own gallery', async () => {
  const { run, sent } = await window(comfyPreset('Film', { mediaType: 'video', category: 'create-videos' }))
  // Asks for 4 and gets 1, since a preset whose media type is video makes one film per run.
  await run({ params: { batchSize: 4 } })
  expect(sent()).toMatchObject({ mode: 'video', params: { batchSize: 1 }, origin: 'renderer', modelsConsented: false })
})

// An unknown variant falls back to the first one, and a known one is taken as asked. The
// description shows whose overrides were applied.
test.each([
  ['Bogus', 'Standard', 'first'],
  ['Fast', 'Fast', 'second'],
])('variant %s', async (asked, variant, description) => {
  const variants = [
    { name: 'Standard', overrides: { description: 'first' } },
    { name: 'Fast', overrides: { description: 'second' } },
  ]
  const inputs = [
    input('model', 'LoRA', { optional: true }),
    input('model', 'Other', { optional: true }),
  ] as ComfyUiPreset['settings']
  // The values are saved under the variant that is really used. Asking for `Bogus` must therefore
  // find those of `P:Standard`; the input with nothing saved gets `None`.
  const { run, sent } = await window(
    comfyPreset('P', { variants, settings: inputs }),
    {},
    { [`P:${variant}`]: { 'LoRA.x': 'mine' } },
  )
  await run({ variant: asked })
  expect(sent()).toMatchObject({
    variant,
    preset: { name: 'P', description },
    inputs: [{ current: 'mine' }, { current: 'None' }],
  })
})

test('the picture to edit goes into the first slot that waits for one, for this run only', async () => {
  // The first slot has a default and so doesn't wait for a picture. The second does, even though
  // an older one is saved for it.
  const settings = [
    input('image', 'Fixed', { defaultValue: 'logo' }),
    input('image', 'Load Image'),
  ] as ComfyUiPreset['settings']
  const saved = { Edit: { 'Load Image.x': 'old' } }
  const { run, sent, gallery } = await window(comfyPreset('Edit', { settings, category: 'edit-images' }), {}, saved)
  await run({ source: picture })
  expect(sent()).toMatchObject({
    mode: 'imageEdit',
    source: picture,
    inputs: [{ current: 'logo' }, { current: picture }],
  })
  expect([...gallery.values()]).toMatchObject([{ sourceImageUrl: picture }])
  // The picture goes into the request alone. What the user had saved for this input must still be
  // there for the next run.
  expect(saved.Edit['Load Image.x']).toBe('old')

  // Just the slot with the fixed logo is left, so there is no place for the picture. This and an
  // unknown workflow come back as results, not rejections, and nothing is sent.
  const none = await window(comfyPreset('None', { settings: settings.slice(0, 1) }))
  expect(await none.run({ source: picture })).toMatchObject({ error: 'No suitable image input found in the preset' })
  expect(await none.run({ workflow: 'Gone' })).toMatchObject({ state: 'failed', error: 'Unknown workflow "Gone"' })
  expect(none.host.callsOf('artifact:run')).toEqual([])
})

test('a run that is refused leaves nothing in the gallery, one that failed on its way keeps what it shows', async () => {
  const { run, gallery, panel, host } = await window(comfyPreset('P'), {
    'artifact:run': () => ({ state: 'failed', items: [], error: 'Malformed artifact run request' }),
  })
  await run()
  // The host touched no item before it refused, so the placeholder is removed. The null shows that
  // the earlier `old` was cleared.
  expect([gallery.size, panel.lastError]).toEqual([0, null])
  host.answer({
    'artifact:run': ({ items }) => {
      // Marks the item as failed before the run ends, as a run does that got under way. Such an
      // item has to stay, or the user would lose sight of the failure.
      panel.updateImage({ ...items![0]!, state: 'failed' })
      return { state: 'failed', items: [], error: 'no memory' }
    },
  })
  await run()
  expect([...gallery.values()]).toMatchObject([{ state: 'failed' }])
  // A rejected call is turned into a failed result, and the panel gets the run's id, its one item
  // and the message.
  host.answer({ 'artifact:run': () => Promise.reject(new Error('The app window was replaced')) })
  expect(await run()).toEqual({ state: 'failed', items: [], error: 'The app window was replaced' })
  expect(panel.failRun).toHaveBeenCalledWith(expect.any(String), [expect.any(String)], 'The app window was replaced')
})

test('an abort cancels exactly this run, and before it is sent nothing happens at all', async () => {
  const { run, host, gallery, sent } = await window(comfyPreset('P'))
  // The signal is aborted before the call, so neither a request nor a placeholder may come about.
  expect(await run({}, { abortSignal: AbortSignal.abort() })).toEqual({ state: 'cancelled', items: [] })
  expect([host.callsOf('artifact:run').length, gallery.size]).toEqual([0, 0])
  const abort = new AbortController()
  host.answer({
    'artifact:run': async () => {
      // Aborts while the host is still working on the request, which is when a cancel has
      // something to end.
      abort.abort()
      return { state: 'cancelled', items: [] }
    },
  })
  await run({}, { abortSignal: abort.signal })
  abort.abort()
  // The run aborted beforehand was not sent, so the first request is this one, and its id is the
  // one to be cancelled, once.
  expect(host.callsOf('artifact:cancel')).toEqual([[sent().runId]])
})
