/*
 * Runs the hang watch on fake timers, against a page that answers only when the test says so.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DevToolsSession } from '../browser/devTools.ts'
import { watchForHangs } from './hangs.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a page that stays silent is told of, one that only was slow or has ended is not', async () => {
  let answer = () => {}
  const page = { send: () => new Promise<void>((resolve) => (answer = resolve)) }
  const tell = vi.fn()
  const watch = watchForHangs(page as unknown as DevToolsSession, tell)

  watch.start()
  await vi.advanceTimersByTimeAsync(30_000)
  answer()
  await vi.advanceTimersByTimeAsync(30_000)
  expect(tell).not.toHaveBeenCalled()
  // The answer at 30 s reset the count. The checks at 40, 50 and 60 s raise it to 3, which is
  // still allowed; the one at 70 s makes it 4.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(tell).toHaveBeenCalledOnce()

  watch.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(tell).toHaveBeenCalledOnce()
})
