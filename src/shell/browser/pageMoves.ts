/** Follows a page of the web from one document to the next. It may lead on by itself, also before it has loaded. */
import type { DevToolsSession } from './devTools.ts'

/** Seconds. Some pages load themselves anew every few minutes; nobody waits for that. */
const A_MOMENT = 1

export function followMoves(page: DevToolsSession, frameId: string) {
  let document = 0
  let isLoading = false
  /** Another document is asked for, and hasn't come yet. */
  let isAwaited = false
  /** The page has said that it will ask for one. */
  let isAnnounced = false
  /** No server is still to answer: if nothing comes now, a script of the page's own never ends. */
  let isAnswered = true
  let settled = Promise.withResolvers<void>()

  function settle() {
    settled.resolve()
    settled = Promise.withResolvers()
  }

  page.on('Page.frameStartedLoading', (frame) => {
    if (frame.frameId === frameId) isLoading = isAwaited = true
  })
  page.on('Page.frameStoppedLoading', (frame) => {
    if (frame.frameId !== frameId) return
    // It was a file to download, or nothing at all.
    if (isAwaited) settle()
    isLoading = isAwaited = false
  })
  page.on('Page.frameScheduledNavigation', (next) => {
    if (next.frameId === frameId) isAnnounced = next.delay <= A_MOMENT
  })
  page.on('Page.frameClearedScheduledNavigation', (next) => {
    if (next.frameId === frameId) isAnnounced = false
  })
  page.on('Page.frameNavigated', ({ frame, type }) => {
    if (frame.id !== frameId) return
    document += 1
    isAwaited = isAnnounced = false
    // Such a page comes back as it was left, and loads nothing.
    if (type === 'BackForwardCacheRestore') settle()
  })
  page.on('Page.loadEventFired', settle)
  page.on('Network.requestWillBeSent', (request) => {
    if (request.type === 'Document' && request.frameId === frameId) isAnswered = false
  })
  page.on('Network.responseReceived', (response) => {
    if (response.type === 'Document' && response.frameId === frameId) isAnswered = true
  })

  return {
    whereabouts: () => ({
      /** Another number for each document. */
      document,
      /** It makes way for another, now or in a moment. */
      isLeaving: isAwaited || isAnnounced,
      /** The next one is on its way, or not all of this one is there. */
      isComing: isLoading || isAnnounced,
      isAnswered,
    }),
    /** The end of a loading that somebody else may have started, or of one that comes to nothing. */
    nextLoad: () => settled.promise,
  }
}
