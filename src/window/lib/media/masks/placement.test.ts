/*
 * Follows a picture on a 768 by 512 canvas through placing, moving, resizing and cropping. Most
 * expectations are the paddings or the rounded crop, as a workflow is told them, so they cover the
 * rounding as well. The results of one step are the input of the next, as none of these functions
 * changes its argument.
 */
import { expect, test } from 'vitest'
import {
  cropEdge,
  move,
  paddingsOf,
  place,
  placeAgain,
  resize,
  roundedCrop,
  scaleOf,
  type Placement,
} from './placement.ts'

const canvas = { width: 768, height: 512 }
const square = { width: 512, height: 512 }
const none = { left: 0, top: 0, right: 0, bottom: 0 }

// The sides stand as left, top, right, bottom. The panorama is fitted to 768 by 51.2 and then
// raised to 64: its top is 230.4, what is left below is 217.6, and the scale follows the height,
// 64 / 512.
test.each([
  ['a small picture lies in the middle at its own size', { width: 256, height: 256 }, none, [256, 128, 256, 128], 1],
  ['a large one is fitted in', { width: 3072, height: 1024 }, none, [0, 128, 0, 128], 0.25],
  ['paddings put it where they say', square, { ...none, right: 256 }, [0, 0, 256, 0], 1],
  ['it lies in the corner of the room that they leave', square, { ...none, left: 512 }, [512, 0, 0, 256], 0.5],
  ['paddings without room count for nothing', square, { ...none, left: 500, right: 268 }, [128, 0, 128, 0], 1],
  ['a panorama is never lower than what can be grabbed', { width: 7680, height: 512 }, none, [0, 230, 0, 218], 0.125],
])('%s', (_, source, paddings, sides, scale) => {
  const placed = place(source, canvas, paddings)
  expect([Object.values(paddingsOf(placed, canvas)), scaleOf(placed, source)]).toEqual([sides, scale])
})

test('a picture stops at the edges, and what was cut off goes along', () => {
  const cut = cropEdge(place(square, canvas), 'left', 100, 0)
  // The whole picture counts at the edge, not what stays of it: x ends at 768 - 512 = 256, and the
  // 100 cut off make a left padding of 356.
  const moved = move(cut, canvas, 1000, -3)
  expect([moved.x, moved.y, moved.crop, paddingsOf(moved, canvas)]).toEqual([
    256,
    0,
    { x: 100, y: 0, width: 412, height: 512 },
    { left: 356, top: 0, right: 0, bottom: 0 },
  ])
})

test('resizing keeps the shape, the corner and the share that was cut off, and may enlarge', () => {
  const small = place({ width: 128, height: 64 }, canvas)
  const cut = cropEdge(small, 'right', -32, 0)
  const grown = resize(cut, { width: 128, height: 64 }, canvas, 128)
  expect([grown, scaleOf(grown, { width: 128, height: 64 })]).toEqual([
    { x: 320, y: 224, width: 256, height: 128, crop: { x: 0, y: 0, width: 192, height: 128 } },
    2,
  ])
  // From x = 320 there are 448 pixels to the right edge. The square below is stopped by the height
  // instead, and its width follows.
  expect(resize(cut, { width: 128, height: 64 }, canvas, 9999)).toMatchObject({ width: 448, height: 224 })
  expect(resize(place(square, canvas), square, canvas, 9999)).toMatchObject({ width: 512, height: 512 })
})

// The edge across from the moved one holds: a left edge goes no further than 512 - 64 = 448, and
// never beyond the picture itself.
test.each([
  ['left', 9999, [448, 0, 64, 512]],
  ['left', -50, [0, 0, 512, 512]],
  ['right', -9999, [0, 0, 64, 512]],
  ['top', 10.4, [0, 10, 512, 502]],
  ['bottom', -9999, [0, 0, 512, 64]],
] as const)('the %s edge moved by %i leaves %j', (edge, by, expected) => {
  const { x, y, width, height } = roundedCrop(cropEdge(place(square, canvas), edge, by, by))
  expect([x, y, width, height]).toEqual(expected)
})

test('a smaller canvas keeps the size of the picture; new paddings place it again, as far as it was cut', () => {
  const whole = place(square, canvas)
  const smaller = move(whole, { width: 400, height: 400 }, 0, 0)
  // The room to move is negative here, 400 - 512, and the lower limit of 0 wins.
  expect([smaller.x, smaller.width, paddingsOf(smaller, { width: 400, height: 400 })]).toEqual([0, 512, none])
  // The paddings leave 256 by 448, so the square is halved. The cut of 64 at the top is taken off
  // the padding of 64, which gives y = 0.
  const again: Placement = placeAgain(cropEdge(whole, 'top', 0, 64), square, canvas, { ...none, left: 512, top: 64 })
  expect(again).toEqual({ x: 512, y: 0, width: 256, height: 256, crop: { x: 0, y: 64, width: 256, height: 192 } })
})
