/*
 * Plays a window that ignores its first close request and reports `closed` on the second, to show
 * that `closeWindows` keeps asking until the window has gone.
 */
import { expect, test, vi } from 'vitest'
import type { ShellWindow } from '../../../shell/types.ts'
import { closeWindows } from './closeWindows.ts'

test('a window that misses the first request to close gets another', async () => {
  vi.useFakeTimers()
  const closed = Promise.withResolvers<void>()
  const close = vi.fn(() => {
    if (close.mock.calls.length === 2) closed.resolve()
  })
  const window = {
    title: '',
    setCloseHandler: () => {},
    on: (_name: 'closed', listener: () => void) => void closed.promise.then(listener),
    close,
  }
  const ended = closeWindows({ windows: () => [window as unknown as ShellWindow], close: async () => {} })
  // Room for five repeats at 200 ms; a count of exactly two shows that `closed` stopped the
  // interval.
  await vi.advanceTimersByTimeAsync(1000)
  await ended
  expect(close).toHaveBeenCalledTimes(2)
  vi.useRealTimers()
})
