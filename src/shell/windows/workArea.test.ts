/*
 * Reports a series of work areas to one `createWorkArea` and checks which of them reach the
 * listener.
 */
import { expect, test } from 'vitest'
import { createWorkArea } from './workArea.ts'

const large = { left: 0, top: 0, width: 1920, height: 1040 }
const small = { left: 1920, top: 0, width: 1280, height: 1024 }
const smaller = { ...small, width: 1024, height: 768 }

test('a window that moves to another display keeps its place; one whose display changes or goes is told', async () => {
  const workArea = createWorkArea()
  const told: object[] = []
  workArea.onChanged((area) => told.push(area))
  const report = async (area: typeof large, displays: (typeof large)[]) => {
    await workArea.report(area, async () => displays)
    return told.splice(0)
  }

  // The second report only moves: `large` is still among the displays. In the third `small` has
  // shrunk, in the fourth `smaller` is gone, so both are told.
  expect([
    await report(large, [large, small]),
    await report(small, [large, small]),
    await report(smaller, [large, smaller]),
    await report(large, [large]),
  ]).toEqual([[], [], [{ width: 1024, height: 768 }], [{ width: 1920, height: 1040 }]])
})
