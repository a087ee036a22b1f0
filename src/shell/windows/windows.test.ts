import { afterEach, expect, test, vi } from 'vitest'
import type { DevToolsSession } from '../browser/devTools.ts'
import { createWindows, WindowClosedError, type WindowsOptions } from './windows.ts'

afterEach(() => void vi.useRealTimers())

function silentBrowser() {
  const silent = { on() {}, tell() {} } as unknown as DevToolsSession
  const first = { number: 1, width: 1, height: 1 }
  const windows = createWindows({ devTools: { browser: silent }, first } as unknown as WindowsOptions)
  const opening = windows.create({ title: '', width: 1, height: 1, frame: false, bridge: false })
  return { windows, opening }
}

test('a browser that never opens its window isn’t waited for without end', async () => {
  vi.useFakeTimers()
  const outcome = silentBrowser().opening.catch(String)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await outcome).toContain('opened no window within 60 seconds')
})

test('a window that is closed before the browser has told of it was closed, and no start has failed', async () => {
  const { windows, opening } = silentBrowser()
  windows.end(0, true)
  await expect(opening).rejects.toThrow(WindowClosedError)
})
