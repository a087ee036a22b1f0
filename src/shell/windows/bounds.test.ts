import { expect, test } from 'vitest'
import { dragged } from './bounds.ts'

const window = { x: 100, y: 100, width: 800, height: 600 }
const none = { left: false, top: false, right: false, bottom: false }

test.each([
  ['the title bar moves the window', none, 30, -20, { x: 130, y: 80, width: 800, height: 600 }],
  ['a corner leaves the opposite one in place', { ...none, left: true, top: true }, 50, 40, { x: 150, y: 140, width: 750, height: 560 }],
  ['the right edge moves alone', { ...none, right: true }, 50, 40, { x: 100, y: 100, width: 850, height: 600 }],
  ['the smallest size stops the edge, not the window', { ...none, left: true }, 700, 0, { x: 420, y: 100, width: 480, height: 600 }],
])('%s', (_name, edges, byX, byY, expected) => {
  expect(dragged(window, edges, byX, byY)).toEqual(expected)
})
