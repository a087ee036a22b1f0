/**
 * One page in a browser of its own, for what programs look at: the web as models read it, the pages that agents build.
 * It shares nothing with the application's window, has no bridge and refuses every permission. The page is drawn unseen
 * until it is shown; a browser can't change that while it runs, so showing and hiding start it again at the page's
 * address.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { describe } from '../windows/consoleMessages.ts'
import { followLoads, type PageLoads } from '../windows/pageLoads.ts'
import type { DevToolsSession } from './devTools.ts'
import { requireBrowser } from './findBrowser.ts'
import { hasDisplay, launchBrowser, type RunningBrowser } from './launchBrowser.ts'

export interface BrowserPageOptions {
  size: { width: number; height: number }
  /** Keeps cookies and storage. Without it they end with the page. */
  profileFolder?: string
  /** The program of a browser that the user chose. */
  browser?: string
  userAgent?: string
  /** The address, title or visibility changed, or the page has closed. */
  onChanged?(): void
  /** `kind` is the console call's own, or "error" for what nobody caught. */
  onConsole?(message: { kind: string; text: string }): void
}

export interface PageAnswer {
  /** Nothing for a page that came without HTTP. */
  status?: number
  statusText?: string
}

export interface BrowserPage {
  readonly url: string
  readonly title: string
  readonly isVisible: boolean
  readonly isClosed: boolean
  /** Settles when the page has loaded or the time is over. Rejects with "Failed to load <url>: <name> (<code>)". */
  navigate(url: string, timeoutMs?: number): Promise<PageAnswer>
  /** Waits for a page that may load now, after a click for instance. */
  settle(timeoutMs: number): Promise<void>
  /** False when there is nothing to go back to. */
  goBack(): Promise<boolean>
  /** Runs a script as if the user had, and answers its value as plain data. */
  evaluate(script: string): Promise<unknown>
  /** A PNG. */
  screenshot(): Promise<Buffer>
  /** A page that the user closes is hidden again. */
  show(): Promise<void>
  hide(): Promise<void>
  close(): Promise<void>
}

interface Seat {
  running: RunningBrowser
  page: DevToolsSession
  loads: PageLoads
  /** Its browser was told to end. */
  isLeft: boolean
}

const BLANK = 'data:text/html,'

export async function openBrowserPage(options: BrowserPageOptions): Promise<BrowserPage> {
  const { onChanged = () => {}, onConsole } = options
  const program = requireBrowser(options.browser)
  const profileFolder = options.profileFolder ?? (await mkdtemp(join(tmpdir(), 'zembrix-page-')))
  let url = ''
  let title = ''
  let isVisible = false
  let isClosed = false
  let lastAnswer: PageAnswer = {}
  let seat = await start(false)

  async function start(visible: boolean): Promise<Seat> {
    const running = launchBrowser(
      { program, headless: !visible, profileFolder },
      {
        address: BLANK,
        size: options.size,
        switches: [
          ...(options.userAgent ? [`--user-agent=${options.userAgent}`] : []),
          ...(visible ? [] : ['--mute-audio']),
        ],
      },
    )
    const { browser } = running.devTools
    // Without an origin this grants nothing to anybody and refuses the rest.
    browser.tell('Browser.grantPermissions', { permissions: [] })
    const { sessionId, targetId } = await firstPage(browser, running.exited)
    const page = running.devTools.page(sessionId)
    const loads = followLoads(page, targetId, {
      loaded: () => void readTitle(page).catch(() => {}),
      loadFailed() {},
      pageDestroyed() {},
    })
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => {
      if (targetInfo.targetId !== targetId || targetInfo.url === BLANK) return
      ;({ url, title } = targetInfo)
      onChanged()
    })
    browser.tell('Target.setDiscoverTargets', { discover: true })
    page.on('Network.responseReceived', ({ type, frameId, response: { status, statusText } }) => {
      if (type === 'Document' && frameId === targetId) lastAnswer = { status, statusText }
    })
    page.tell('Network.enable')
    if (onConsole) followConsole(page, onConsole)
    const next: Seat = { running, page, loads, isLeft: false }
    void running.exited.then(() => lose(next))
    return next
  }

  /** The browser tells most changes of a title, but not the first one. */
  async function readTitle(page: DevToolsSession) {
    const { result } = await page.send('Runtime.evaluate', { expression: 'document.title' })
    if (result.value === title) return
    title = result.value
    onChanged()
  }

  async function lose(lost: Seat) {
    lost.loads.lose()
    if (lost.isLeft) return
    // The user has closed the window.
    if (isVisible) return restart(false)
    isClosed = true
    onChanged()
  }

  async function restart(visible: boolean) {
    isVisible = visible
    // The old browser must be gone before a new one can have its profile.
    await leave()
    seat = await start(visible)
    if (url) await seat.loads.load(url).catch(() => {})
    onChanged()
  }

  async function leave() {
    seat.isLeft = true
    seat.running.devTools.browser.tell('Browser.close')
    await seat.running.exited
  }

  return {
    get url() {
      return url
    },
    get title() {
      return title
    },
    get isVisible() {
      return isVisible
    },
    get isClosed() {
      return isClosed
    },
    async navigate(address, timeoutMs) {
      lastAnswer = {}
      await within(seat.loads.load(address), timeoutMs)
      return lastAnswer
    },
    settle: (timeoutMs) => within(seat.loads.nextLoad(), timeoutMs),
    async goBack() {
      const { currentIndex, entries } = await seat.page.send('Page.getNavigationHistory')
      const previous = entries[currentIndex - 1]
      if (!previous || previous.url === BLANK) return false
      await seat.page.send('Page.navigateToHistoryEntry', { entryId: previous.id })
      return true
    },
    async evaluate(expression) {
      const { result, exceptionDetails } = await seat.page.send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      })
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
      return result.value
    },
    async screenshot() {
      return Buffer.from((await seat.page.send('Page.captureScreenshot')).data, 'base64')
    },
    async show() {
      if (!isVisible && hasDisplay()) await restart(true)
    },
    async hide() {
      if (isVisible) await restart(false)
    },
    async close() {
      isClosed = true
      await leave()
      if (!options.profileFolder) await rm(profileFolder, { recursive: true, force: true, maxRetries: 3 })
      onChanged()
    },
  }
}

/** Whatever opens later was opened by the page, and closes again. */
async function firstPage(browser: DevToolsSession, exited: RunningBrowser['exited']) {
  const first = Promise.withResolvers<{ sessionId: string; targetId: string }>()
  let isFirst = true
  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) => {
    if (!isFirst) return browser.tell('Target.closeTarget', { targetId })
    isFirst = false
    first.resolve({ sessionId, targetId })
  })
  browser.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  void exited.then(({ output }) => first.reject(new Error(`The browser ended at once. ${output.trim()}`)))
  return first.promise
}

function followConsole(page: DevToolsSession, tell: (message: { kind: string; text: string }) => void) {
  page.on('Runtime.consoleAPICalled', ({ type, args }) => tell({ kind: type, text: args.map(describe).join(' ') }))
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) => {
    tell({ kind: 'error', text: exception?.description ?? text })
  })
  page.on('Log.entryAdded', ({ entry: { level, text } }) => tell({ kind: level, text }))
  page.tell('Runtime.enable')
  page.tell('Log.enable')
}

async function within(work: Promise<void>, timeoutMs: number | undefined): Promise<void> {
  if (timeoutMs === undefined) return work
  work.catch(() => {})
  await Promise.race([work, delay(timeoutMs, undefined, { ref: false })])
}
