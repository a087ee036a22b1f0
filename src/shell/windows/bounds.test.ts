import { expect, test } from 'vitest'
import { dragged } from './bounds.ts'

const at = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const window = at(100, 100, 800, 600)
const none = { left: false, top: false, right: false, bottom: false }

test.each([
  ['the title bar moves the window', none, 30, -20, at(130, 80, 800, 600)],
  ['a corner leaves the opposite one in place', { ...none, left: true, top: true }, 50, 40, at(150, 140, 750, 560)],
  ['the right edge moves alone', { ...none, right: true }, 50, 40, at(100, 100, 850, 600)],
  ['the smallest size stops the edge, not the window', { ...none, left: true }, 700, 0, at(420, 100, 480, 600)],
])('%s', (_name, edges, byX, byY, expected) => {
  expect(dragged(window, edges, byX, byY)).toEqual(expected)
})
