/**
 * One page in a browser of its own, for what programs look at: the web as models read it, the pages that agents build.
 * It shares nothing with the application's window and has no bridge. It is refused every permission, further windows,
 * downloads and questions to the user. The page is drawn unseen; showing it opens a window onto it and changes nothing.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { readProxyFromEnv, type ProxySettings } from '../requests/environmentProxy.ts'
import { proxySwitches, signInAtProxy } from '../requests/proxySignIn.ts'
import { describe } from '../windows/consoleMessages.ts'
import { followLoads } from '../windows/pageLoads.ts'
import type { DevToolsSession } from './devTools.ts'
import { requireBrowser } from './findBrowser.ts'
import { closeBrowser, hasDisplay, launchBrowser, type RunningBrowser } from './launchBrowser.ts'
import { followMoves } from './pageMoves.ts'
import { openPageViewer, type PageViewer } from './pageViewer.ts'

interface BrowserPageOptions {
  size: { width: number; height: number }
  /** Keeps cookies and storage. Without it they end with the page. */
  profileFolder?: string
  /** The program of a browser that the user chose. */
  browser?: string
  userAgent?: string
  /** Of the window that shows it. */
  title?: string
  /** The address, title or visibility changed, or the page has closed. */
  onChanged?(): void
  /** `kind` is the console call's own, or "error" for what nobody caught. */
  onConsole?(message: { kind: string; text: string }): void
}

interface PageAnswer {
  /** Nothing for a page that came without HTTP. */
  status?: number
  statusText?: string
}

export interface BrowserPage {
  readonly url: string
  readonly title: string
  readonly isVisible: boolean
  readonly isClosed: boolean
  /**
   * Settles when the page has loaded, or with what has arrived once the time is over. Rejects with "Failed to load <url>:
   * <name> (<code>)", also when nothing has arrived by then. A signal counts only together with a time.
   */
  navigate(url: string, timeoutMs?: number, signal?: AbortSignal): Promise<PageAnswer>
  /** Keeps the present page when another one is on its way. */
  stopLoading(): void
  /** Waits for a page that may load now, after a click for instance. */
  settle(timeoutMs: number, signal?: AbortSignal): Promise<void>
  /** False when there is nothing to go back to, or another page than the one that is wanted. */
  goBack(wanted?: string): Promise<boolean>
  /** Runs a script as if the user had, and answers its value as plain data. Rejects with `PageHangsError`. */
  evaluate(script: string, timeoutMs?: number): Promise<unknown>
  /** The same beside the page's own scripts, which can't change what this one relies on. Both see one document. */
  evaluateApart(script: string, timeoutMs?: number): Promise<unknown>
  /**
   * The same for a script that only looks. A page that leads on by itself meanwhile is looked at where it leads, unless that
   * takes too long.
   */
  read(script: string, timeoutMs?: number, signal?: AbortSignal): Promise<unknown>
  /** A PNG. Rejects with `PageHangsError`. */
  screenshot(timeoutMs?: number): Promise<Buffer>
  /** Its scripts stand still, and it costs nothing, until `resume`; meanwhile it can only be closed. */
  pause(): void
  resume(): void
  /** The page stays as it is. Without a display there is nothing to show it on. */
  show(): Promise<void>
  hide(): Promise<void>
  close(): Promise<void>
}

const BLANK = 'data:text/html,'
/** For a page that leads on, and on. */
const FOLLOWED_MS = 30_000
const LOOK_AGAIN_MS = 50

/** Some script of the page's own never ends. Nothing but `close` helps then. */
export class PageHangsError extends Error {}

export async function openBrowserPage(options: BrowserPageOptions): Promise<BrowserPage> {
  const { size, onChanged = () => {}, onConsole } = options
  const program = requireBrowser(options.browser)
  const profileFolder = options.profileFolder ?? (await mkdtemp(join(tmpdir(), 'zembrix-page-')))
  const proxy = readProxyFromEnv(process.env)
  const running = launchBrowser(
    { program, headless: true, profileFolder },
    {
      address: BLANK,
      size,
      switches: [
        '--mute-audio',
        ...proxySwitches(proxy),
        ...(options.userAgent ? [`--user-agent=${options.userAgent}`] : []),
      ],
    },
  )
  const { browser } = running.devTools
  // Without an origin this grants nothing to anybody and refuses the rest.
  browser.tell('Browser.grantPermissions', { permissions: [] })
  browser.tell('Browser.setDownloadBehavior', { behavior: 'deny' })
  if (proxy) signIn(browser, proxy)
  const { sessionId, targetId } = await firstPage(browser, running.exited)
  const page = running.devTools.page(sessionId)

  let url = ''
  let title = ''
  let isClosed = false
  let viewer: Promise<PageViewer> | undefined
  let lastAnswer: PageAnswer | undefined

  const loads = followLoads(page, targetId, {
    loaded: () => void readTitle().catch(() => {}),
    loadFailed() {},
    pageDestroyed() {},
  })
  const { whereabouts, nextLoad } = followMoves(page, targetId)
  browser.on('Target.targetInfoChanged', ({ targetInfo }) => {
    if (targetInfo.targetId !== targetId || targetInfo.url === BLANK) return
    ;({ url, title } = targetInfo)
    void viewer?.then((shown) => shown.showAddress(url))
    onChanged()
  })
  page.on('Network.responseReceived', ({ type, frameId, response: { status, statusText } }) => {
    if (type === 'Document' && frameId === targetId) lastAnswer = { status, statusText }
  })
  page.tell('Network.enable')
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    // Nobody is there to answer. Only a page that asks whether it may be left has to hear yes.
    page.tell('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' })
  })
  if (onConsole) followConsole(page, onConsole)
  const ended = running.exited.then(async () => {
    isClosed = true
    loads.lose()
    void viewer?.then((shown) => shown.close())
    // The page is closed, whoever still holds a file of it.
    if (!options.profileFolder) await rm(profileFolder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
    onChanged()
  })
  ended.catch(() => {})

  /** The browser tells most changes of a title, but not the first one. What it knows of a title has an end. */
  async function readTitle() {
    const { targetInfo } = await browser.send('Target.getTargetInfo', { targetId })
    if (targetInfo.title === title) return
    title = targetInfo.title
    onChanged()
  }

  async function evaluate(expression: string, contextId?: number): Promise<unknown> {
    const options = { expression, contextId, awaitPromise: true, returnByValue: true, userGesture: true }
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', options)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  async function evaluateApart(expression: string): Promise<unknown> {
    const world = { frameId: targetId, worldName: 'zembrix' }
    const { executionContextId } = await page.send('Page.createIsolatedWorld', world)
    return evaluate(expression, executionContextId)
  }

  const stopLoading = () => page.tell('Page.stopLoading')

  /** When the page before leads on by itself just then, the browser drops this for it. It does so once. */
  async function askFor(url: string, isWanted: () => boolean) {
    const answer = await page.send('Page.navigate', { url })
    const isSuperseded = answer.errorText === 'net::ERR_ABORTED' && !answer.isDownload && whereabouts().isLeaving
    return isSuperseded && isWanted() ? page.send('Page.navigate', { url }) : answer
  }

  async function read(script: string, timeoutMs?: number, signal?: AbortSignal): Promise<unknown> {
    const latest = performance.now() + FOLLOWED_MS
    for (;;) {
      const { document, isAnswered } = whereabouts()
      const isFinal = () => {
        const now = whereabouts()
        return (now.document === document && !now.isLeaving) || isClosed || performance.now() > latest
      }
      try {
        const answer = await reacting(evaluateApart(script), timeoutMs)
        if (isFinal()) return answer
      } catch (error) {
        // While a server takes its time with the next page, this one answers nobody.
        const hangs = error instanceof PageHangsError && isAnswered && whereabouts().isAnswered
        if (hangs || isFinal()) throw error
      }
      do await delay(LOOK_AGAIN_MS, undefined, { signal })
      while (whereabouts().isComing && performance.now() < latest)
    }
  }

  return {
    get url() {
      return url
    },
    get title() {
      return title
    },
    get isVisible() {
      return viewer !== undefined
    },
    get isClosed() {
      return isClosed
    },
    async navigate(address, timeoutMs, signal) {
      lastAnswer = undefined
      let isOver = false
      const asked = askFor(address, () => !isOver)
      isOver = await within(loads.load(address, asked), timeoutMs, signal)
      if (isOver) {
        stopLoading()
        signal?.throwIfAborted()
        if (!lastAnswer) throw new Error(`Failed to load ${address}: ERR_TIMED_OUT (-7)`)
      }
      return lastAnswer ?? {}
    },
    stopLoading,
    async settle(timeoutMs, signal) {
      await within(Promise.race([nextLoad(), ended]), timeoutMs, signal)
    },
    async goBack(wanted) {
      const { currentIndex, entries } = await page.send('Page.getNavigationHistory')
      const previous = entries[currentIndex - 1]
      if (!previous || previous.url === BLANK || previous.url !== (wanted ?? previous.url)) return false
      await page.send('Page.navigateToHistoryEntry', { entryId: previous.id })
      return true
    },
    evaluate: (script, timeoutMs) => reacting(evaluate(script), timeoutMs),
    evaluateApart: (script, timeoutMs) => reacting(evaluateApart(script), timeoutMs),
    read,
    async screenshot(timeoutMs) {
      return Buffer.from((await reacting(page.send('Page.captureScreenshot'), timeoutMs)).data, 'base64')
    },
    pause() {
      // The browser would go on drawing a page that is only frozen, since nothing hides it. It may take up a pause before
      // what was sent earlier, and refuses it until the debugger is there.
      page.send('Debugger.enable').then(
        () => page.tell('Debugger.pause'),
        () => {},
      )
    },
    resume: () => page.tell('Debugger.disable'),
    async show() {
      if (isClosed || !hasDisplay()) return
      if (viewer) return (await viewer).focus()
      const opening = openPageViewer(page, { program, size, title: options.title ?? '' })
      viewer = opening
      const forget = () => {
        if (viewer === opening) viewer = undefined
        onChanged()
      }
      opening.then(({ closed }) => closed.then(forget), forget)
      ;(await opening).showAddress(url)
      onChanged()
    },
    async hide() {
      const shown = await viewer
      shown?.close()
      await shown?.closed
    },
    async close() {
      await closeBrowser(running)
      await ended
    },
  }
}

/**
 * Whatever opens later was opened by the page, and closes again. Nobody may attach to it: the page would wait for it, and
 * never go on.
 */
async function firstPage(browser: DevToolsSession, exited: RunningBrowser['exited']) {
  const first = Promise.withResolvers<string>()
  let isFirst = true
  browser.on('Target.targetCreated', ({ targetInfo: { targetId, type } }) => {
    if (type !== 'page') return
    if (!isFirst) return browser.tell('Target.closeTarget', { targetId })
    isFirst = false
    first.resolve(targetId)
  })
  browser.tell('Target.setDiscoverTargets', { discover: true })
  void exited.then(({ output }) => first.reject(new Error(`The browser ended at once. ${output.trim()}`)))
  const targetId = await first.promise
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
  return { sessionId, targetId }
}

/** The browser asks for a password only where it may be kept from asking for the page, and then remembers it. */
function signIn(browser: DevToolsSession, proxy: ProxySettings) {
  signInAtProxy(browser, proxy)
  browser.on('Fetch.requestPaused', ({ requestId }) => browser.tell('Fetch.continueRequest', { requestId }))
  browser.tell('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests: true })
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

/** Whether the time was over before the work, or nobody waits for it any more. */
async function within(work: Promise<void>, timeoutMs: number | undefined, signal?: AbortSignal): Promise<boolean> {
  const done = work.then(() => false)
  if (timeoutMs === undefined) return done
  done.catch(() => {})
  return Promise.race([done, delay(timeoutMs, true, { ref: false, signal }).catch(() => true)])
}

async function reacting<Answer>(work: Promise<Answer>, timeoutMs: number | undefined): Promise<Answer> {
  if (timeoutMs === undefined) return work
  work.catch(() => {})
  const late = delay(timeoutMs, undefined, { ref: false }).then(() => {
    throw new PageHangsError(`The page didn't react within ${timeoutMs / 1000} seconds`)
  })
  late.catch(() => {})
  return Promise.race([work, late])
}
