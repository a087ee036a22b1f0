import { expect, test } from 'vitest'
import { fittingWorkflow } from './fitReference.ts'

test('a workflow that also takes the picture as it is gets it whole', () => {
  const load = { class_type: 'LoadImage', _meta: { title: 'Load Image' } }
  const scale = { class_type: 'ImageScaleToTotalPixels', inputs: { image: ['1', 0] } }
  const encode = { class_type: 'VAEEncode', inputs: { pixels: ['2', 0] } }
  const keep = { class_type: 'ImageCompositeMasked', inputs: { destination: ['1', 0] } }
  const scaled = { 1: load, 2: scale, 3: encode }
  const whole = { ...scaled, 4: keep }
  expect([fittingWorkflow(scaled, 'Load Image'), fittingWorkflow(whole, 'Load Image')]).toEqual([scaled, undefined])
  expect(fittingWorkflow(whole, 'Other')).toBe(whole)
})
