/*
 * Checks who gets the focus when its control is removed or disabled, and when `isElsewhere` counts
 * the user as busy. One listener on the document serves every test, while the body is built anew
 * before each. Timers are faked because the focus is handed on only after a delay.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { isElsewhere, keepFocus } from './keepFocus.ts'

beforeAll(keepFocus)
afterEach(() => void vi.useRealTimers())
beforeEach(() => {
  vi.useFakeTimers()
  document.body.innerHTML =
    '<main><button id="a"></button><aside><button id="b"></button><button id="c"></button></aside><input id="prompt-input" /></main>'
})

const control = (id: string) => document.getElementById(id) as HTMLButtonElement
const focused = () => document.activeElement?.id

test.each([
  ['a', 'prompt-input'],
  ['b', 'c'],
  ['c', 'b'],
])('the focus of %s, which goes, is taken by %s', (gone, heir) => {
  const going = control(gone)
  going.focus()
  going.blur()
  going.remove()
  expect(focused()).toBe('')
  vi.runAllTimers()
  expect(focused()).toBe(heir)
})

/**
 * The button's own listener runs before the one on the document, so `keepFocus` finds the button
 * disabled already and leaves it to `returnTo`.
 */
const work = () => {
  control('b').focus()
  // A browser takes the focus from what is off; this page only lets go of what isn't yet.
  control('b').addEventListener('focusout', () => (control('b').disabled = true), { once: true })
  control('b').blur()
}

test('a control that goes when its work is done hands on the focus then', async () => {
  work()
  await vi.runAllTimersAsync()
  expect(focused()).toBe('')
  control('b').remove()
  await vi.runAllTimersAsync()
  expect(focused()).toBe('c')
})

test('a control that is off while it works has the focus again afterwards, unless something else has it', async () => {
  work()
  control('b').disabled = false
  await vi.runAllTimersAsync()
  expect(focused()).toBe('b')

  work()
  // This focus ends the watch on `b`. Without that, `b` would take the focus once enabled, as `a`
  // has let go of it again.
  control('a').focus()
  control('a').blur()
  control('b').disabled = false
  await vi.runAllTimersAsync()
  expect(focused()).toBe('')
})

test.each([
  ['a button that the pointer has pressed', 'a', false, false],
  ['a button that the keyboard has come to', 'a', true, true],
  ['a panel', 'b', false, true],
])('on %s', (_, id, isByKeyboard, expected) => {
  control(id).focus()
  // Stands in for the answer to `:focus-visible`.
  vi.spyOn(control(id), 'matches').mockReturnValue(isByKeyboard)
  expect(isElsewhere()).toBe(expected)
})
