/*
 * Checks the size to which a reference picture is shrunk before it is stored, and the slot that a
 * picture from the history takes. Sizes come from the nodes of a workflow first and from the pixel
 * budget of a video last; `size` and `scaler` keep those cases short.
 */
import { expect, test } from 'vitest'
import {
  fittedReferenceSize,
  kontextReferenceSize,
  referencePixelBudget,
  referenceSlotToFill,
  scaleToTotalPixels,
} from './referenceFit.ts'

const size = (width: number, height: number) => ({ width, height })
const scaler = (inputs: object) => ({ class_type: 'ImageScaleToTotalPixels', inputs })

// For 4032 × 3024 the factor is √(1,048,576 / 12,192,768) ≈ 0.293, which gives about 1182 × 887
// and, in steps of 16, 1184 × 880. An edge or a budget of 0 returns the size unchanged, and a step
// of 0 counts as 1.
test.each([
  [4032, 3024, 1, 16, size(1184, 880)],
  [1920, 1080, 1, 16, size(1360, 768)],
  [100, 100, 1, 16, size(1024, 1024)],
  [4000, 3000, 0.25, 16, size(592, 448)],
  [0, 100, 1, 16, size(0, 100)],
  [64, 64, 0, 16, size(64, 64)],
  [1000, 1000, 1, 0, size(1024, 1024)],
])('%i × %i at %d megapixels in steps of %i', (width, height, megapixels, step, expected) =>
  expect(scaleToTotalPixels(width, height, megapixels, step)).toEqual(expected),
)

test('the workflow decides the size, else the budget, which never enlarges', () => {
  const video = referencePixelBudget('create-videos', 512, 512)
  expect(video).toEqual({ megapixels: 0.25, resolutionSteps: 16 })
  expect(referencePixelBudget('edit-images', 512, 512)).toBeUndefined()
  const kontext = { 1: { class_type: 'FluxKontextImageScale' }, 2: scaler({ megapixels: 1 }) }
  const twoScalers = {
    1: scaler({ megapixels: 1, resolution_steps: 8 }),
    2: scaler({ megapixels: 0.5, resolution_steps: 16 }),
  }
  // Two scalers give the smaller budget and the coarser step: 1000 × √0.5243 ≈ 724, which is 720
  // in steps of 16 but would be 728 in steps of 8. Megapixels linked to another node count as 1.
  expect([
    fittedReferenceSize(4032, 2268, kontext),
    fittedReferenceSize(1000, 1000, twoScalers),
    fittedReferenceSize(1000, 1000, { 1: scaler({ megapixels: ['5', 0] }) }),
    fittedReferenceSize(4000, 3000, { 1: { class_type: 'LoadImage' } }),
    fittedReferenceSize(256, 256, {}, video),
    fittedReferenceSize(4000, 3000, {}, video),
  ]).toEqual([size(1392, 752), size(720, 720), size(1024, 1024), undefined, undefined, size(592, 448)])
  expect([kontextReferenceSize(1, 1000), kontextReferenceSize(100, 0)]).toEqual([size(672, 1568), size(1568, 672)])
})

test('a picture from the history takes the first slot that needs one, and never a second place', () => {
  const required = { value: '' }
  const optional = { value: '', optional: true }
  // A required slot wins over an earlier optional one. With optional slots only, `findIndex` gives
  // -1, which is raised to 0.
  expect([
    referenceSlotToFill([optional, required], 'a'),
    referenceSlotToFill([optional], 'a'),
    referenceSlotToFill([required, { value: 'a', optional: true }], 'a'),
    referenceSlotToFill([], 'a'),
    referenceSlotToFill([required], ''),
  ]).toEqual([1, 0, undefined, undefined, undefined])
})
