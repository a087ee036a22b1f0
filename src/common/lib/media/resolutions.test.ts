/*
 * Checks how sizes are found: from the table, by search when the table has no answer, and through
 * a configuration that limits what is offered. The last cases go the other way, from a width and
 * height to the nearest offered size.
 */
import { expect, test } from 'vitest'
import {
  computeResolution,
  DEFAULT_RESOLUTION_CONFIG,
  findBestResolution,
  findClosestResolutionInConfig,
  getResolutionForConfig,
  getResolutionsFromConfig,
} from './resolutions.ts'

const one = { label: '1.0', totalPixels: 1024 ** 2 }

// Only the table understands "16:9"; without it the ratio counts as 1, hence the square. "0.75" is
// no tier, so that row is searched despite the table.
test.each([
  [one, '16/9', true, [1376, 768]],
  [one, '16/9', false, [1344, 768]],
  [one, '16:9', true, [1376, 768]],
  [one, '16:9', false, [1024, 1024]],
  [one, '12/5', true, [1536, 640]],
  [one, '9/21', true, [640, 1536]],
  [{ label: '0.75', totalPixels: 786_432 }, '16/9', true, [1152, 640]],
])('%j at %s, table: %s', (option, ratio, useTable, [width, height]) => {
  expect(computeResolution(option, ratio, useTable)).toEqual({
    width,
    height,
    totalPixels: width! * height!,
  })
})

test('the search prefers the smaller of two, and knows ratios that no size has', () => {
  expect(findBestResolution(262_144, 16 / 9)).toEqual({ width: 704, height: 384, totalPixels: 270_336 })
  expect(findBestResolution(495_616, 9 / 16)).toMatchObject({ width: 512, height: 960 })
  // Even the lowest height, 256, would need a width of 2560, beyond the limit of 1920.
  expect(findBestResolution(1_000_000, 10)).toEqual({ width: 0, height: 0, totalPixels: 0 })
})

test('a configuration offers its own tiers and ratios, in its order', () => {
  const sizes = getResolutionsFromConfig(DEFAULT_RESOLUTION_CONFIG)
  expect([sizes.length, sizes[0], sizes.at(-1)]).toMatchObject([
    36,
    { megapixels: '0.25', aspectRatio: '21/9', width: 768, height: 320 },
    { megapixels: '1.0', aspectRatio: '9/21', width: 640, height: 1536 },
  ])
  // The table has tier 1.2, but this configuration doesn't offer it; ratios must match its
  // spelling exactly.
  expect(getResolutionForConfig(DEFAULT_RESOLUTION_CONFIG, '1.2', '1/1')).toBeUndefined()
  expect(getResolutionForConfig(DEFAULT_RESOLUTION_CONFIG, '1.0', '16:9')).toBeUndefined()
})

// 960 x 960 is 128 away from both 896² and 1024², and the earlier tier wins.
test.each([
  [1000, 1000, '1.0', '1/1'],
  [960, 960, '0.8', '1/1'],
  [1920, 1080, '1.0', '21/9'],
])('nearest to %s x %s', (width, height, megapixelLabel, aspectRatio) => {
  expect(findClosestResolutionInConfig(DEFAULT_RESOLUTION_CONFIG, width, height)).toMatchObject({
    megapixelLabel,
    aspectRatio,
  })
  expect(findClosestResolutionInConfig({ ...DEFAULT_RESOLUTION_CONFIG, megapixels: [] }, 1, 1)).toBeUndefined()
})
