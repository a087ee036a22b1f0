/*
 * Mounts the result view over a fake window and checks what it shows and announces while the image
 * store changes under it. Most tests feed the store directly and read the view or the selection
 * afterwards; those that need a real preset go through openPreset, which also takes the outcome of
 * the run. Each test calls freshWindow before it takes a store, and unmounts its view at the end.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick } from 'vue'
import type { ArtifactRunMode, ArtifactRunResult } from '../../../common/types/media.ts'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { useImageGenerationPresets } from '../../store/media/imageGeneration.ts'
import { usePresets } from '../../store/presets.ts'
import { usePromptStore } from '../../store/prompt.ts'
import { toast } from '../../store/toast.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import WorkflowResult from './WorkflowResult.vue'

// Deleting c leaves the choice of b alone. Deleting b itself moves on to a, its older neighbour,
// and not to the newest; once a goes too, only d is left.
test('the newest result is shown, and whoever tidies up goes on from where he is', async () => {
  freshWindow({ 'mediaItems:save': () => ({ success: true }), 'mediaItems:delete': () => ({ success: true }) })
  const panel = useImageGenerationPresets()
  const view = mount(WorkflowResult, { props: { mode: 'imageGen' }, shallow: true })
  onTestFinished(() => view.unmount())
  const seen: unknown[] = []
  // Waits a tick, so that whatever watches the store has reacted before the id is noted.
  const look = async () => {
    await nextTick()
    seen.push(panel.selectedGeneratedImageId)
  }
  for (const id of ['a', 'b', 'c', 'd']) {
    panel.updateImage({
      ...{ id, type: 'image', state: 'done', mode: 'imageGen', settings: {} },
      imageUrl: `zmbx-media://media/${id}.png`,
    })
  }
  await look()
  panel.selectedGeneratedImageId = 'b'
  for (const id of ['c', 'b', 'a']) {
    panel.deleteImage(id)
    await look()
  }
  expect(seen).toEqual(['d', 'b', 'a', 'd'])
})

// The announcement must stay the same while the steps count up, or a screen reader would read out
// every step.
test('whoever can’t see a run hears that it has begun and what it has made, and which picture is shown', async () => {
  freshWindow({ 'mediaItems:save': () => ({ success: true }) })
  const panel = useImageGenerationPresets()
  panel.processing = true
  const view = mount(WorkflowResult, { props: { mode: 'imageGen' }, global: { stubs: { MediaActions: true } } })
  onTestFinished(() => view.unmount())
  // A set keeps each different text once, in the order it was first heard. Six looks during the
  // run may therefore add one entry only, and a step such as 1/2 that got into the text would show
  // up as another.
  const heard = new Set<string>()
  const listen = async () => {
    await nextTick()
    heard.add(view.get('[role=status]').text())
  }
  for (const id of ['a', 'b', 'c']) {
    for (const step of ['1/2', '2/2']) {
      panel.stepText = step
      await listen()
    }
    const imageUrl = `zmbx-media://media/${id}.png`
    panel.updateImage({ id, type: 'image', state: 'done', mode: 'imageGen', settings: { prompt: 'a boat' }, imageUrl })
  }
  panel.processing = false
  await listen()
  expect([...heard]).toEqual(['Generating', '3 results are ready.'])
  expect(view.get('img').attributes('alt')).toBe('Generated result: a boat, 3 of 3')
})

/**
 * Makes the preset the active one and mounts the view in the given mode. The answers must be there
 * before init asks for them, and the preset must be active before its settings are loaded. What
 * run returns decides how the generation ends.
 */
async function openPreset(mode: ArtifactRunMode, preset: ComfyUiPreset, run: () => Promise<ArtifactRunResult>) {
  freshWindow({
    reloadPresets: () => asFiles(preset),
    'mediaItems:bootstrap': () => ({ status: 'empty' }),
    'mediaItems:save': () => ({ success: true }),
    getComfyUIModels: () => [],
    'artifact:run': run,
  })
  const panel = useImageGenerationPresets()
  await panel.init()
  // Imports that have been started dynamically must be through before the preset is chosen.
  await vi.dynamicImportSettled()
  usePresets().activePresetName = preset.name
  panel.loadSettingsForActivePreset()
  const prompt = usePromptStore()
  prompt.setModeOnly(mode)
  const view = mount(WorkflowResult, { props: { mode }, shallow: true })
  onTestFinished(() => view.unmount())
  return { panel, prompt, view }
}

// The player reports the same error in both cases, so only the status of the file tells them
// apart: 206 means that the file is there and can't be played, 404 that it is gone.
test.each([
  [206, "can't be played"],
  [404, 'no longer in its folder'],
])('a video that the browser refuses, and whose file answers %s, %s', async (status, text) => {
  freshWindow({ 'mediaItems:save': () => ({ success: true }) })
  vi.stubGlobal('fetch', async () => new Response('', { status }))
  onTestFinished(() => void vi.unstubAllGlobals())
  const panel = useImageGenerationPresets()
  const film = { id: 'a', type: 'video', state: 'done', mode: 'video', settings: {} } as const
  panel.updateImage({ ...film, videoUrl: 'zmbx-media://media/a.mp4' })
  panel.selectedVideoId = 'a'
  const view = mount(WorkflowResult, { props: { mode: 'video' }, global: { stubs: { MediaActions: true } } })
  onTestFinished(() => view.unmount())
  // The error is fired by hand; the flush after it lets the request for the status end and its
  // text be drawn.
  await view.get('video').trigger('error')
  await flushPromises()
  expect(view.text()).toContain(text)
})

// The preset has a single picture slot, so the list of inputs holds one address. With a and b
// added and a chosen, it must be a again after the stop, neither b nor the unfinished c.
test('after a stop the next edit is made of the picture that was chosen, not of the newest', async () => {
  const slot = { type: 'image', label: 'Picture', nodeTitle: 'Picture', nodeInput: 'image', displayed: true }
  const settings = [{ ...slot, modifiable: true }] as ComfyUiPreset['settings']
  const edit = comfyPreset('Edit', { category: 'edit-images', settings })
  const { panel } = await openPreset('imageEdit', edit, async () => ({ state: 'cancelled', items: [] }))
  const [a, b] = ['a', 'b'].map((name) => `zmbx-media://media/input/${name}.png`)
  for (const url of [a!, b!]) panel.addReferenceImage(url, 'imageEdit')
  await flushPromises()
  panel.selectedEditedImageId = panel.generatedImages[0]!.id
  await flushPromises()
  // Still generating and without an address: this is the newest entry at the moment of the stop.
  panel.updateImage({ id: 'c', type: 'image', mode: 'imageEdit', state: 'generating', imageUrl: '', settings: {} })
  await flushPromises()
  panel.cancelGeneration()
  await flushPromises()
  expect(panel.comfyInputs.map(({ current }) => current)).toEqual([a])
})

// A success comes as a plain toast with a fixed text, a failure as an error toast with the run's
// own message.
test.each<[ArtifactRunResult['state'], 'show' | 'error', string]>([
  ['completed', 'show', 'The result is ready.'],
  ['failed', 'error', 'No memory'],
])('whoever is in another mode hears that a picture has %s', async (state, kind, text) => {
  // Held open, so that the user can change the mode and the view can go while the run is still
  // under way.
  const run = Promise.withResolvers<ArtifactRunResult>()
  const { prompt, view } = await openPreset('imageGen', comfyPreset('Draw'), () => run.promise)
  const told = vi.spyOn(toast, kind).mockReturnValue({ hide: () => {} })
  // Not awaited here: it ends only after the run is resolved below.
  const sent = prompt.submitPrompt('a boat')
  await flushPromises()
  prompt.setModeOnly('chat')
  view.unmount()
  const item = { id: 'a', type: 'image', mode: 'imageGen', state: 'done', imageUrl: '', settings: {} } as const
  // The error is given in both cases, so the completed one also shows that it isn't used there.
  run.resolve({ state, items: state === 'completed' ? [item] : [], error: 'No memory' })
  await sent
  expect(told.mock.lastCall?.[0]).toBe(text)
})
