import { afterEach, expect, test, vi } from 'vitest'
import type { DevToolsSession } from '../browser/devTools.ts'
import { emptyPageUrl } from '../requests/addresses.ts'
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
  // As long as `create` waits for a page. The fake clock has to be in place before that wait
  // begins.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await outcome).toContain('opened no window within 60 seconds')
})

test('a window that is closed before the browser has told of it was closed, and no start has failed', async () => {
  const { windows, opening } = silentBrowser()
  windows.end(0, true)
  await expect(opening).rejects.toThrow(WindowClosedError)
})

test('so was one that is closed while it gets its size', async () => {
  const listeners: Record<string, (event: object) => void> = {}
  const page = { on() {}, tell() {} }
  // Serves both events: attaching reads `targetInfo`, detaching the `targetId` beside it.
  const target = { sessionId: 'page', targetId: 'page', targetInfo: { targetId: 'page', url: emptyPageUrl(1) } }
  const browser = {
    on: (name: string, listener: () => void) => void (listeners[name] = listener),
    tell() {},
    async send() {
      listeners['Target.detachedFromTarget']!(target)
      throw new Error('No target with given id')
    },
  }
  const devTools = { browser, page: () => page, forget() {} }
  const first = { number: 1, width: 1, height: 1 }
  const windows = createWindows({ devTools, first } as unknown as WindowsOptions)
  // A width of 2 differs from the first window's 1, so `create` has to set the bounds, and that
  // command meets the closing.
  const opening = windows.create({ title: '', width: 2, height: 1, frame: false, bridge: false })
  listeners['Target.attachedToTarget']!(target)
  await expect(opening).rejects.toThrow(WindowClosedError)
})
