/** Follows which document a window shows, from its first byte to its end. */
import type { Protocol } from 'devtools-protocol/types/protocol.js'
import type { DevToolsSession } from '../browser/devTools.ts'
import { describeNetError } from '../browser/netErrors.ts'
import { isEmptyPage } from '../requests/addresses.ts'
import type { ShellWindowEvents } from '../types.ts'

interface PageLoads {
  /** The next `load` then only waits for it. */
  setOut(url: string): void
  load(url: string): Promise<void>
  reload(): Promise<void>
  /** The end of a loading that somebody else may have started. */
  nextLoad(): Promise<void>
  whereabouts(): Whereabouts
  /** The page crashed or its window closed. */
  lose(): void
}

export interface Whereabouts {
  /** Another number for each document. */
  document: number
  /** It makes way for another, now or in a moment. */
  isLeaving: boolean
  isLoading: boolean
}

interface LoadEvents {
  loaded(): void
  loadFailed(...failure: ShellWindowEvents['loadFailed']): void
  pageDestroyed(): void
}

/** Seconds. Some pages load themselves anew every few minutes; nobody waits for that. */
const A_MOMENT = 1
const SUPERSEDED = 'net::ERR_ABORTED'

export function followLoads(page: DevToolsSession, frameId: string, events: LoadEvents): PageLoads {
  let hasDocument = false
  let loading = 0
  let underWay: Promise<Protocol.Page.NavigateResponse> | undefined
  let lastLoaded: string | undefined
  let current: string | undefined
  let documents = 0
  let isLoading = false
  /** Another document is asked for, and hasn't come yet. */
  let isAwaited = false
  /** The page has said that it will ask for one. */
  let isAnnounced = false
  /** Which document came after which, while somebody waits for one: a page may lead on before it has loaded. */
  const leadsTo = new Map<string, string>()
  /** Resumed at every end of a loading, for those who wait to see whether it was theirs. */
  let changed = Promise.withResolvers<void>()

  function leaveDocument() {
    if (hasDocument) events.pageDestroyed()
    hasDocument = false
  }

  function hasArrived(loaderId: string): boolean {
    let last = loaderId
    for (let next = leadsTo.get(last); next !== undefined; next = leadsTo.get(last)) last = next
    return lastLoaded === last
  }

  function endLoading() {
    changed.resolve()
    changed = Promise.withResolvers()
  }

  /** When the page before leads on by itself just then, the browser drops this for it. It does so once. */
  async function navigate(url: string): Promise<Protocol.Page.NavigateResponse> {
    const answer = await page.send('Page.navigate', { url })
    const isSuperseded = answer.errorText === SUPERSEDED && !answer.isDownload && isAwaited
    return isSuperseded ? page.send('Page.navigate', { url }) : answer
  }

  page.on('Page.frameStartedLoading', (frame) => {
    if (frame.frameId === frameId) isLoading = isAwaited = true
  })
  page.on('Page.frameStoppedLoading', (frame) => {
    if (frame.frameId !== frameId) return
    // It was a file to download, or nothing at all.
    if (isAwaited) endLoading()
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
    documents += 1
    isAwaited = isAnnounced = false
    if (loading > 0 && current !== undefined && current !== frame.loaderId) {
      // One that comes back leads nowhere yet.
      leadsTo.delete(frame.loaderId)
      leadsTo.set(current, frame.loaderId)
    }
    current = frame.loaderId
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
    lastLoaded = loaderId
    endLoading()
    if (hasDocument) events.loaded()
  })
  page.tell('Page.enable')
  page.tell('Page.setLifecycleEventsEnabled', { enabled: true })

  return {
    setOut(url) {
      underWay = navigate(url)
      // Told to whoever loads it.
      underWay.catch(() => {})
    },
    async load(url) {
      loading++
      try {
        const navigation = underWay ?? navigate(url)
        underWay = undefined
        const { errorText, loaderId, isDownload } = await navigation
        if (isDownload) throw new Error(`Failed to load ${url}: it is a file to download, not a page`)
        if (errorText) {
          const failure = { ...describeNetError(errorText), url }
          events.loadFailed(failure)
          throw new Error(`Failed to load ${url}: ${failure.description} (${failure.code})`)
        }
        while (loaderId !== undefined && !hasArrived(loaderId)) await changed.promise
      } finally {
        loading--
        if (loading === 0) leadsTo.clear()
      }
    },
    async reload() {
      const next = changed.promise
      await page.send('Page.reload')
      await next
    },
    nextLoad: () => changed.promise,
    whereabouts: () => ({ document: documents, isLeaving: isAwaited || isAnnounced, isLoading }),
    lose() {
      leaveDocument()
      changed.promise.catch(() => {})
      changed.reject(new Error('The page is gone'))
      changed = Promise.withResolvers()
    },
  }
}
