import { afterEach, expect, test, vi } from 'vitest'
import type { DevToolsSession } from '../browser/devTools.ts'
import { createWindows, type WindowsOptions } from './windows.ts'

afterEach(() => void vi.useRealTimers())

test('a browser that never opens its window isn’t waited for without end', async () => {
  vi.useFakeTimers()
  const silent = { on() {}, tell() {} } as unknown as DevToolsSession
  const windows = createWindows({
    devTools: { browser: silent },
    first: { number: 1, width: 1, height: 1 },
  } as unknown as WindowsOptions)
  const outcome = windows.create({ title: '', width: 1, height: 1, frame: false, bridge: false }).catch(String)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await outcome).toContain('opened no window within 60 seconds')
})
