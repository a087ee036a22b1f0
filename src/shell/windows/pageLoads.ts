/** Follows which document a window shows, from its first byte to its end. */
import type { Protocol } from 'devtools-protocol/types/protocol.js'
import type { DevToolsSession } from '../browser/devTools.ts'
import { describeNetError } from '../browser/netErrors.ts'
import { isEmptyPage } from '../requests/addresses.ts'
import type { ShellWindowEvents } from '../types.ts'

interface PageLoads {
  /** The next `load` then only waits for it. */
  setOut(url: string): void
  /** `navigation`: it is asked for already. */
  load(url: string, navigation?: Promise<Protocol.Page.NavigateResponse>): Promise<void>
  reload(): Promise<void>
  /** The page crashed or its window closed. */
  lose(): void
}

interface LoadEvents {
  loaded(): void
  loadFailed(...failure: ShellWindowEvents['loadFailed']): void
  pageDestroyed(): void
}

export function followLoads(page: DevToolsSession, frameId: string, events: LoadEvents): PageLoads {
  let hasDocument = false
  let loading = 0
  let underWay: Promise<Protocol.Page.NavigateResponse> | undefined
  /** The present document, whichever it is. */
  let hasLoaded = false
  /** All that have come while somebody waits for one: it may lead on before it has loaded. */
  const arrived = new Set<string>()
  /** Resumed at every end of a loading, for those who wait to see whether it was theirs. */
  let changed = Promise.withResolvers<void>()

  function leaveDocument() {
    if (hasDocument) events.pageDestroyed()
    hasDocument = false
  }

  function endLoading() {
    hasLoaded = true
    changed.resolve()
    changed = Promise.withResolvers()
  }

  page.on('Page.frameNavigated', ({ frame, type }) => {
    if (frame.id !== frameId) return
    hasLoaded = false
    arrived.add(frame.loaderId)
    // Such a page comes back as it was left, and loads nothing.
    if (type === 'BackForwardCacheRestore') endLoading()
    leaveDocument()
    hasDocument = frame.unreachableUrl === undefined && !isEmptyPage(frame.url)
    if (frame.unreachableUrl && loading === 0 && !isEmptyPage(frame.unreachableUrl)) {
      events.loadFailed({ ...describeNetError('net::ERR_FAILED'), url: frame.unreachableUrl })
    }
  })
  page.on('Page.lifecycleEvent', ({ frameId: loadedFrame, loaderId, name }) => {
    if (loadedFrame !== frameId || name !== 'load') return
    // Of the first document a browser may tell nothing else.
    arrived.add(loaderId)
    endLoading()
    if (hasDocument) events.loaded()
  })
  page.tell('Page.enable')
  page.tell('Page.setLifecycleEventsEnabled', { enabled: true })

  return {
    setOut(url) {
      underWay = page.send('Page.navigate', { url })
      // Told to whoever loads it.
      underWay.catch(() => {})
    },
    async load(url, navigation = underWay ?? page.send('Page.navigate', { url })) {
      underWay = undefined
      loading++
      try {
        const { errorText, loaderId, isDownload } = await navigation
        if (isDownload) throw new Error(`Failed to load ${url}: it is a file to download, not a page`)
        if (errorText) {
          const failure = { ...describeNetError(errorText), url }
          events.loadFailed(failure)
          throw new Error(`Failed to load ${url}: ${failure.description} (${failure.code})`)
        }
        while (loaderId !== undefined && !(hasLoaded && arrived.has(loaderId))) await changed.promise
      } finally {
        loading--
        if (loading === 0) arrived.clear()
      }
    },
    async reload() {
      const next = changed.promise
      await page.send('Page.reload')
      await next
    },
    lose() {
      leaveDocument()
      changed.promise.catch(() => {})
      changed.reject(new Error('The page is gone'))
      changed = Promise.withResolvers()
    },
  }
}
