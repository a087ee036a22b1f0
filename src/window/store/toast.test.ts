/*
 * Checks how long a toast stays and what ends it, by moving a fake clock and reading the lines
 * left in the page. The animation is replaced by one that ends at once, so a hidden toast is gone
 * as soon as the pending promises have run. That is why time moves through the async variant, even
 * by 0 ms.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openDialogs } from '../lib/page/openDialogs.ts'
import { toast } from './toast.ts'

beforeEach(() => {
  vi.useFakeTimers()
  HTMLElement.prototype.animate = () => ({ finished: Promise.resolve() }) as unknown as Animation
})
afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

const shown = () => [...document.querySelectorAll('.zmbx-toast span')].map((line) => line.textContent)
const after = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('a toast replaces the one before, whose time doesn’t end the new one', async () => {
  toast.show('first')
  await after(3000)
  toast.error('<b>second</b>')
  expect(shown()).toEqual(['<b>second</b>'])
  // The first toast's timer, had it gone on, would fire 1000 ms from here.
  await after(3999)
  expect(shown()).toEqual(['<b>second</b>'])
  await after(1)
  expect(shown()).toEqual([])
})

// Duration, a time after which the text still stands, and what is then missing to its end; 0 where
// it doesn't end by itself.
test.each([
  [10_000, 9999, 1],
  [0, 1e9, 0],
])('a duration of %i ms', async (duration, stays, ends) => {
  toast.warning('text', { duration })
  await after(stays)
  expect(shown()).toEqual(['text'])
  if (ends) {
    await after(ends)
    expect(shown()).toEqual([])
  }
})

// Forty times five letters are 200, at 50 ms each 10,000 ms, which exceeds the least time of 4000.
test('a long text stays until it can be read', async () => {
  toast.error('word '.repeat(40))
  await after(9999)
  expect(shown()).toHaveLength(1)
  await after(1)
  expect(shown()).toEqual([])
})

test('its button hides it, then acts, once', async () => {
  const order: unknown[] = []
  toast.show('text', { action: { label: 'Open', run: () => order.push('run') }, settings: { duration: 0 } })
  const button = document.querySelector('button')!
  // Replaced after the toast has appeared, so that only its leaving is noted in `order`.
  HTMLElement.prototype.animate = () => {
    order.push('hide')
    return { finished: Promise.resolve() } as unknown as Animation
  }
  button.click()
  button.click()
  await after(0)
  expect([order, shown()]).toEqual([['hide', 'run'], []])
})

// The earlier toast is removed before the place is looked up, so the failure can't bring it back.
test('without its place it fails, and the toast before it is gone', () => {
  toast.success('first')
  expect(() => toast.warning('text', {}, '#nowhere')).toThrow('options.mounted is undefine')
  expect(shown()).toEqual([])
})

test('a dialog that opens ends news of success, and no other; what is told while it is open stays', async () => {
  onTestFinished(() => void (openDialogs.value = 0))
  toast.error('not saved')
  openDialogs.value++
  await after(500)
  expect(shown()).toEqual(['not saved'])
  // Shown with one dialog already open: only a further rise of the count ends it.
  toast.success('saved')
  await after(500)
  expect(shown()).toEqual(['saved'])
  openDialogs.value++
  await after(500)
  expect(shown()).toEqual([])
})

test('so does a page that takes the place of the view', async () => {
  toast.warning('not saved')
  toast.makeRoom()
  await after(500)
  expect(shown()).toEqual(['not saved'])
  toast.success('saved')
  toast.makeRoom()
  await after(500)
  expect(shown()).toEqual([])
})
