/*
 * Checks the order in which a window's first document, its bridge and the empty page come, on fake
 * timers. `openPage` stands in for the browser and records the pages in the order they appear; the
 * bridge comes at once or only after an empty page. One test runs `awaitBridge` alone, and the
 * last counts the navigations that `followLoads` asks for.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DevToolsSession } from '../browser/devTools.ts'
import { followLoads } from './pageLoads.ts'
import { awaitBridge, setOutWithBridge } from './setOut.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A browser whose page makes the bridge at once, or only once another page has come after it. */
function openPage(answersAtOnce: boolean) {
  const bridge = Promise.withResolvers<void>()
  if (answersAtOnce) bridge.resolve()
  let held: Promise<unknown> = Promise.resolve()
  const seen: string[] = []
  // A page shows up only once the promise given to `hold` has settled. `setOutWithBridge` must
  // therefore hold before it sets out, or the document would be seen too early.
  const show = (page: string) => void held.then(() => seen.push(page))
  const ready = setOutWithBridge({
    bridge: bridge.promise,
    hold: (until) => void (held = until),
    setOut: () => show('document'),
    showEmptyPage() {
      show('empty')
      // Registered after `show`, so the empty page is on the list before the bridge is there.
      void held.then(() => bridge.resolve())
    },
  })
  return { ready, seen }
}

test('the first document sets out at once where the page takes commands', async () => {
  const { ready, seen } = openPage(true)
  // No time is advanced here: a bridge that is there must not cost any waiting.
  await ready
  expect(seen).toEqual(['document'])
})

test('a page that takes no commands is replaced, and the document comes after that', async () => {
  const { ready, seen } = openPage(false)
  await vi.advanceTimersByTimeAsync(1000)
  await ready
  // The list is document, empty, document, since the fake also shows the first attempt when the
  // hold ends after 1000 ms. Only what follows it matters.
  expect(seen.slice(-2)).toEqual(['empty', 'document'])
})

test('a page that waits for its document is replaced, too, until one takes commands', async () => {
  const bridge = Promise.withResolvers<void>()
  const showEmptyPage = vi.fn(() => {
    // The first empty page changes nothing, so the loop has to wait and try again.
    if (showEmptyPage.mock.calls.length === 2) bridge.resolve()
  })
  const ready = awaitBridge({ bridge: bridge.promise, showEmptyPage })
  // Two waits of 1000 ms run out, each followed by an empty page; the third finds the bridge.
  await vi.advanceTimersByTimeAsync(2000)
  await ready
  expect(showEmptyPage).toHaveBeenCalledTimes(2)
})

test('a document that gave way to the empty page doesn’t come back by itself, in the way of the next one', async () => {
  const listeners: Record<string, (event: object) => void> = {}
  const send = vi.fn(async () => {
    listeners['Page.frameStartedLoading']!({ frameId: 'frame' })
    return { errorText: 'net::ERR_ABORTED' }
  })
  const page = { send, tell() {}, on: (name: string, listener: () => void) => void (listeners[name] = listener) }
  const events = { loaded() {}, loadFailed() {}, pageDestroyed() {} }
  followLoads(page as unknown as DevToolsSession, 'frame', events).setOut('https://zembrix.localhost/')
  // Advancing by 0 lets pending promise callbacks run, so that a repeated navigation would be
  // counted.
  await vi.advanceTimersByTimeAsync(0)
  expect(send).toHaveBeenCalledOnce()
})
