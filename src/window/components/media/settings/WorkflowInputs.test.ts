/*
 * Chooses a photo and a film in the panel of a workflow, closes the panel while the photo is still
 * being stored, and checks that a prompt sent then waits for both. The stores carry the pending
 * work, since the component is gone by that time.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { ComfyUiPreset } from '../../../../common/types/preset.ts'
import { useImageGenerationPresets } from '../../../store/media/imageGeneration.ts'
import { usePresets } from '../../../store/presets.ts'
import { usePromptAttachments } from '../../../store/prompt/attachments.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../../testing/presets.ts'
import WorkflowInputs from './WorkflowInputs.vue'

/** This test environment can't draw. */
vi.mock(import('../../../lib/images/drawing.ts'), async (original) => ({
  ...(await original()),
  asReferencePicture: async (file) => file,
}))

const input = (type: 'image' | 'video') => ({
  ...{ type, label: type, nodeTitle: type, nodeInput: type },
  ...{ displayed: true, modifiable: true },
})

test('a prompt waits for the photo and the film that were just chosen, also when the panel is closed', async () => {
  // Stays open until the test resolves it, which keeps the photo on its way while the panel
  // closes.
  const stored = Promise.withResolvers<string>()
  freshWindow({
    reloadPresets: () =>
      asFiles(comfyPreset('Edit', { settings: [input('image'), input('video')] as ComfyUiPreset['settings'] })),
    'mediaItems:bootstrap': () => ({ status: 'empty' }),
    'mediaItems:save': () => ({ success: true }),
    getComfyUIModels: () => [],
    saveImageToMediaInput: () => stored.promise,
  })
  const panel = useImageGenerationPresets()
  await panel.init()
  await vi.dynamicImportSettled()
  usePresets().activePresetName = 'Edit'
  panel.loadSettingsForActivePreset()
  const view = mount(WorkflowInputs)
  for (const [index, type] of ['image/png', 'video/mp4'].entries()) {
    const picker = view.findAll('input[type=file]')[index]!
    // The files of an input can't be set to a plain array, so the property is shadowed on the
    // element.
    Object.defineProperty(picker.element, 'files', { value: [new File(['.'], 'new', { type })] })
    await picker.trigger('change')
  }
  view.unmount()
  const whenSent = usePromptAttachments()
    .allThere()
    .then(() => panel.comfyInputs.map(({ current }) => current))
  // Gives the prompt the chance to go on too early. If it did, its inputs would be read before the
  // photo has its address.
  await flushPromises()
  stored.resolve('input/new.png')
  // The photo is named by its stored path, the film by its content: the single byte “.” is Lg== in
  // base64.
  expect(await whenSent).toEqual(['zmbx-media://media/input/new.png', 'data:video/mp4;base64,Lg=='])
})
