import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import { usePresets } from '../presets.ts'
import { useImageGenerationPresets } from './imageGeneration.ts'

const slot = (label: string, optional = false) => ({
  ...{ type: 'image', label, nodeTitle: label, nodeInput: 'image', optional },
  ...{ displayed: true, modifiable: true },
})
const edit = comfyPreset('Edit', {
  category: 'edit-images',
  settings: [slot('Style', true), slot('Picture'), slot('More', true)] as ComfyUiPreset['settings'],
})

test('a picture that was taken over for editing fills the place that needs one, and moves nobody who has it', async () => {
  freshWindow({
    reloadPresets: () => asFiles(edit),
    'mediaItems:bootstrap': () => ({ status: 'empty' }),
    'mediaItems:save': () => ({ success: true }),
    'preferences:read': () => ({ success: true, sections: {} }),
    getComfyUIModels: () => [],
  })
  const panel = useImageGenerationPresets()
  await panel.init()
  await vi.dynamicImportSettled()
  usePresets().activePresetName = 'Edit'
  panel.loadSettingsForActivePreset()
  const chosen = () => panel.comfyInputs.map(({ current }) => current || null)
  const choose = async (id: string, fromImageGen: boolean) => {
    const imageUrl = `zmbx-media://media/input/${id}.png`
    if (fromImageGen) panel.addReferenceImage(imageUrl, 'imageEdit')
    else {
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
  panel.comfyInputs[2]!.current = 'zmbx-media://media/input/second.png'
  await choose('second', true)
  expect(chosen()).toEqual([null, first, 'zmbx-media://media/input/second.png'])
})
