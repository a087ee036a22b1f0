/*
 * Checks that undo gives back the exact pixels from before a stroke, also when an earlier mask
 * arrives late. Each stroke goes through begin, a change of the pixels, touch and end, in this
 * order, since end compares with the copy that begin took.
 */
import { expect, test } from 'vitest'
import { emptyMask, stampDisc, stampLine } from './mask.ts'
import { createMaskHistory } from './maskHistory.ts'

test('a stroke over an older one is taken back without it', () => {
  const mask = emptyMask(9, 5)
  const history = createMaskHistory()
  stampDisc(mask, { x: 4.5, y: 2.5, radius: 1.5 }, 'brush')
  const before = mask.pixels.slice()
  for (const tool of ['brush', 'eraser'] as const) {
    history.begin(mask)
    history.touch(stampLine(mask, { x: 0, y: 2.5 }, { x: 9, y: 2.5, radius: 1.5 }, tool))
    history.end(mask)
    expect(mask.pixels).not.toEqual(before)
    history.undo(mask)
    expect([mask.pixels, history.isEmpty.value]).toEqual([before, true])
  }
})

test.each(['after', 'during'])('what was painted earlier stays below a stroke when it is read %s it', (when) => {
  const earlier = emptyMask(5, 1)
  earlier.pixels.set([0, 1, 1, 0, 0])
  const mask = emptyMask(5, 1)
  const history = createMaskHistory()
  history.begin(mask)
  mask.pixels.set([0, 0, 1, 1, 0])
  history.touch({ left: 0, top: 0, right: 5, bottom: 1 })
  if (when === 'during') history.paintBelow(mask, earlier)
  history.end(mask)
  if (when === 'after') history.paintBelow(mask, earlier)
  // The late mask claims pixel 2 for itself, so the stroke keeps just pixel 3, and undo clears no
  // more than that.
  expect([...mask.pixels]).toEqual([0, 1, 1, 1, 0])
  history.undo(mask)
  expect(mask).toEqual(earlier)
})
