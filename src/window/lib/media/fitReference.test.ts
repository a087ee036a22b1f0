/*
 * Checks when a reference picture is shrunk before it is stored and when it goes on untouched. One
 * test runs the whole way through fitReference with a stubbed resize, the other asks
 * fittingWorkflow directly with small node graphs.
 */
import { expect, test, vi } from 'vitest'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { fitReference, fittingWorkflow } from './fitReference.ts'

/** This test environment can't draw. */
vi.mock(import('../images/drawing.ts'), async (original) => ({
  ...(await original()),
  // It never calls the size callback it is given, so a changed result shows that resize was
  // reached, not which size was asked for.
  resize: async () => new Blob(['small'], { type: 'image/png' }),
}))

test.each([
  ['resolution', 'data:image/png;base64,c21hbGw='],
  ['seed', 'data:image/png;base64,bGFyZ2U='],
] as const)(
  'a photo shrinks to the size of its film only where the preset offers one: %s',
  async (settingName, fitted) => {
    const setting = { type: 'string', label: '', displayed: true, modifiable: true, settingName } as const
    const preset = {
      category: 'create-videos',
      settings: [setting],
      comfyUiApiWorkflow: {},
    } as unknown as ComfyUiPreset
    const photo = 'data:image/png;base64,bGFyZ2U='
    expect(await fitReference(photo, preset, 'Load Image', { width: 512, height: 512 })).toBe(fitted)
  },
)

test('a workflow that also takes the picture as it is gets it whole', () => {
  const load = { class_type: 'LoadImage', _meta: { title: 'Load Image' } }
  const scale = { class_type: 'ImageScaleToTotalPixels', inputs: { image: ['1', 0] } }
  const encode = { class_type: 'VAEEncode', inputs: { pixels: ['2', 0] } }
  const keep = { class_type: 'ImageCompositeMasked', inputs: { destination: ['1', 0] } }
  const scaled = { 1: load, 2: scale, 3: encode }
  const whole = { ...scaled, 4: keep }
  // Node 3 reads from node 2, so it doesn't count as a taker of the picture; node 4 reads node 1
  // directly beside the scaler, which gives undefined.
  expect([fittingWorkflow(scaled, 'Load Image'), fittingWorkflow(whole, 'Load Image')]).toEqual([scaled, undefined])
  expect(fittingWorkflow(whole, 'Other')).toBe(whole)
})
