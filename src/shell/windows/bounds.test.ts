/*
 * Checks how a drag changes a window's rectangle, and by which steps a window gets from one state
 * to another. The table calls `dragged` with plain numbers; the other tests run `controlBounds` on
 * a fake browser that keeps nothing but one state string. The fake refuses direct changes between
 * two special states, so a skipped step fails the test.
 */
import { expect, test } from 'vitest'
import type { DevToolsSession } from '../browser/devTools.ts'
import { controlBounds, dragged } from './bounds.ts'

const at = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const window = at(100, 100, 800, 600)
const none = { left: false, top: false, right: false, bottom: false }

// In the last row the width would be 800 - 700 = 100 and is held at 480; the right edge stays at
// 900, so x becomes 900 - 480 = 420. In the row before, 50.5 rounds to 51.
test.each([
  ['the title bar moves the window', none, 30, -20, at(130, 80, 800, 600)],
  ['a corner leaves the opposite one in place', { ...none, left: true, top: true }, 50, 40, at(150, 140, 750, 560)],
  ['the right edge moves alone', { ...none, right: true }, 50, 40, at(100, 100, 850, 600)],
  ['a pointer between two pixels leaves whole ones', { ...none, left: true }, 50.5, 0.5, at(151, 100, 749, 600)],
  ['the smallest size stops the edge, not the window', { ...none, left: true }, 700, 0, at(420, 100, 480, 600)],
])('%s', (_name, edges, byX, byY, expected) => {
  expect(dragged(window, edges, byX, byY)).toEqual(expected)
})

function open(state: string) {
  const browser = {
    async send(method: string, { bounds }: { bounds?: { windowState: string } }) {
      if (method === 'Browser.getWindowForTarget') return { windowId: 1, bounds: { windowState: state } }
      const next = bounds!.windowState
      // Full screen to minimised therefore takes two calls, by way of `normal`; a single one would
      // end here.
      if (next !== 'normal' && state !== 'normal') throw new Error('restore it to normal state first')
      state = next
    },
  }
  return { window: controlBounds(browser as unknown as DevToolsSession, ''), state: () => state }
}

test('a window in full screen can be minimised, and the other way round', async () => {
  const { window, state } = open('fullscreen')
  await window.minimize()
  expect(state()).toBe('minimized')
  await window.setFullScreen(true)
  expect(state()).toBe('fullscreen')
})

test.each([
  ['normal', 'maximized'],
  ['maximized', 'normal'],
  ['fullscreen', 'fullscreen'],
])('after a double click on its title bar a window that was %s is %s', async (before, after) => {
  const { window, state } = open(before)
  await window.follow({ kind: 'toggleMaximize' })
  expect(state()).toBe(after)
})
