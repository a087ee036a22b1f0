import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { DemoProfileSchema } from '../../../common/types/sharedUse.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import { pretend } from '../../testing/standIns.ts'
import { usePresets } from '../presets.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'
import { useImageGenerationPresets } from './imageGeneration.ts'

const slot = (label: string, optional = false) => ({
  ...{ type: 'image', label, nodeTitle: label, nodeInput: 'image', optional },
  ...{ displayed: true, modifiable: true },
})
/**
 * The slot that needs a picture is in the middle, between two optional ones. Filling simply the
 * first slot would show up at once.
 */
const edit = comfyPreset('Edit', {
  category: 'edit-images',
  settings: [slot('Style', true), slot('Picture'), slot('More', true)] as ComfyUiPreset['settings'],
})

async function openPanel(preset = edit) {
  freshWindow({
    reloadPresets: () => asFiles(preset),
    // The path that a stored picture gets. The station's picture is recognised by it below.
    saveImageToMediaInput: () => 'input/example.png',
    'mediaItems:bootstrap': () => ({ status: 'empty' }),
    'mediaItems:save': () => ({ success: true }),
    'preferences:read': () => ({ success: true, sections: {} }),
    getComfyUIModels: () => [],
  })
  const panel = useImageGenerationPresets()
  await panel.init()
  await vi.dynamicImportSettled()
  usePresets().activePresetName = 'Edit'
  // Missing and empty values both become null, so the expected lists needn't tell them apart.
  return { panel, chosen: () => panel.comfyInputs.map(({ current }) => current || null) }
}

test('a picture that was taken over for editing fills the place that needs one, and moves nobody who has it', async () => {
  const { panel, chosen } = await openPanel()
  panel.loadSettingsForActivePreset()
  const choose = async (id: string, fromImageGen: boolean) => {
    const imageUrl = `zmbx-media://media/input/${id}.png`
    if (fromImageGen) panel.addReferenceImage(imageUrl, 'imageEdit')
    else {
      // A result has no `fromImageGen`, which is what keeps it out of the slots. It is added
      // before it is selected, since the selection is looked up by id.
      panel.addGalleryItem({ id, type: 'image', state: 'done', mode: 'imageEdit', imageUrl, settings: {} })
      panel.selectedEditedImageId = id
    }
    await flushPromises()
    return imageUrl
  }

  const first = await choose('first', true)
  expect(chosen()).toEqual([null, first, null])
  await choose('result', false)
  expect(chosen(), 'a result isn’t what it was made from').toEqual([null, first, null])
  // Put by hand into the last slot. Choosing the same picture afterwards must find it there and
  // neither move it nor replace the first.
  panel.comfyInputs[2]!.current = 'zmbx-media://media/input/second.png'
  await choose('second', true)
  expect(chosen()).toEqual([null, first, 'zmbx-media://media/input/second.png'])
})

test('a station’s own picture gives way to the one that a visitor has brought', async () => {
  const { panel, chosen } = await openPanel({ ...edit, settings: [slot('Picture')] as ComfyUiPreset['settings'] })
  const inputImage = 'data:image/png;base64,AA=='
  const profile = DemoProfileSchema.parse({ defaults: { chatPreset: '', chatModel: '' }, inputImage })
  // Guidance has to be on before the settings are loaded, or no station picture is shown.
  pretend(useDemoMode(), { guidance: true, profile })
  panel.loadSettingsForActivePreset()
  await flushPromises()
  expect(chosen()).toEqual(['zmbx-media://media/input/example.png'])

  const imageUrl = 'zmbx-media://media/boat.png'
  await panel.copyImageAsInputForMode(
    { id: 'boat', type: 'image', state: 'done', mode: 'imageGen', imageUrl, settings: {} },
    'imageEdit',
  )
  // Loads once more, which gives the station's picture another chance to come in. The visitor's
  // has to stay.
  panel.loadSettingsForActivePreset()
  await flushPromises()
  expect(chosen()).toEqual([imageUrl])
})
