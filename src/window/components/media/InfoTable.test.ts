/*
 * Mounts the table once with generation parameters and three workflow inputs, then compares its
 * terms and values as one flat list.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test } from 'vitest'
import type { ComfyDynamicInputWithCurrent } from '../../../common/types/media.ts'
import { showLanguage } from '../../lib/texts.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import InfoTable from './InfoTable.vue'

test('what a picture was made with reads as in the settings, and a mask is shown', () => {
  freshWindow()
  // The decimal mark comes from the language texts, so with a comma 0.5 reads as “0,5”. The reset
  // keeps that from outlasting the test.
  showLanguage({ COM_DECIMAL_MARK: ',' })
  onTestFinished(() => showLanguage(null))
  const input = { nodeTitle: 'n', nodeInput: 'i', label: 'Mask' }
  const table = mount(InfoTable, {
    props: {
      generationParameters: { device: 0, batchSize: 2, showPreview: true },
      dynamicInputs: [
        { ...input, type: 'inpaintMask', current: 'zmbx-media://media/input/mask.png' },
        { ...input, nodeInput: 'b', type: 'boolean', label: 'Tiled', current: false },
        { ...input, nodeInput: 'f', type: 'number', label: 'Filter', current: 0.5 },
      ] as ComfyDynamicInputWithCurrent[],
    },
  })
  // The mask's value has no text because it is an image, which the second figure counts. The
  // device gets no row.
  expect([table.findAll('dt, dd').map((cell) => cell.text()), table.findAll('dd img').length]).toEqual([
    ['Batch Count', '2', 'Show Preview', 'Yes', 'Mask', '', 'Tiled', 'No', 'Filter', '0,5'],
    1,
  ])
})
