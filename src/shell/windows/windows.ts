/**
 * Opens and follows the application's windows. A window is asked for under an address of its own, by which its page is
 * known when the browser reports it. Whatever else opens in this browser was opened by nobody here, such as the
 * browser's own "new window" shortcut, and is closed again.
 */
import { settlesWithin } from '../../common/lib/settlesWithin.ts'
import type { DevTools } from '../browser/devTools.ts'
import { BrowserForbiddenError } from '../browser/launchBrowser.ts'
import { emptyPageUrl } from '../requests/addresses.ts'
import type { RequestContext, ShellWindow, WindowOptions } from '../types.ts'
import {
  answerFirstQuestions,
  createShellWindow,
  type OpenWindow,
  type WindowPage,
  type WindowServices,
} from './shellWindow.ts'

export interface Windows {
  create(options: WindowOptions): Promise<ShellWindow>
  list(): ShellWindow[]
  /** The browser is gone, and every window with it. */
  end(exitCode: number, expected: boolean, isForbidden?: boolean): void
}

/** The user closed the window before there was anything in it. */
export class WindowClosedError extends Error {}

/** A browser that starts from a cold, busy disk may take half of it. One that hangs takes for ever. */
const PAGE_COMES_WITHIN_MS = 60_000

export interface WindowsOptions extends Omit<WindowServices, 'browser'> {
  devTools: DevTools
  /** The window with which the browser started. */
  first: { number: number; width: number; height: number }
  /** The first window fills the screen, and the browser lets nobody out. */
  kiosk: boolean
  /** Opens a further one. */
  open(address: string, options: WindowOptions): void
}

const beforeTheWindow: RequestContext = {
  get sender(): never {
    throw new Error('This is asked before there is a window')
  },
}

export function createWindows({ devTools, first, kiosk, open, ...services }: WindowsOptions): Windows {
  const { browser } = devTools
  const pages = new Map<string, PromiseWithResolvers<WindowPage>>()
  const openWindows = new Map<string, OpenWindow>()
  /** The pages of all windows that the user sees, also of one that nobody has asked for yet. */
  const livePages = new Set<string>()
  let lastNumber = first.number

  const expectPage = (number: number) => {
    const page = Promise.withResolvers<WindowPage>()
    pages.set(emptyPageUrl(number), page)
    return page.promise
  }
  const firstPage = expectPage(first.number)
  // Nobody may ever ask for it, when the browser ends at once.
  firstPage.catch(() => {})

  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, url } }) => {
    const expected = pages.get(url)
    if (!expected) return browser.tell('Target.closeTarget', { targetId })
    pages.delete(url)
    livePages.add(targetId)
    const session = devTools.page(sessionId)
    session.tell('Runtime.runIfWaitingForDebugger')
    const isFirst = url === emptyPageUrl(first.number)
    // Who waits for the first page loads a document at once.
    const isUntouched = isFirst && !firstIsFree && !kiosk
    // It set out before its request could be answered here.
    if (isFirst && !isUntouched) session.tell('Page.navigate', { url })
    expected.resolve({ id: Number(url.slice(url.lastIndexOf('/') + 1)), targetId, session, isUntouched })
  })
  browser.on('Target.detachedFromTarget', ({ sessionId, targetId }) => {
    devTools.forget(sessionId)
    if (targetId) close(targetId)
  })
  browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    openWindows.get(targetId)?.crash(status, errorCode)
  })
  browser.tell('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  browser.tell('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] })

  function close(targetId: string) {
    livePages.delete(targetId)
    const closed = openWindows.get(targetId)
    openWindows.delete(targetId)
    closed?.end()
  }

  let firstIsFree = true
  function findPage(options: WindowOptions): Promise<WindowPage> {
    if (firstIsFree) {
      firstIsFree = false
      return firstPage
    }
    const number = ++lastNumber
    const page = expectPage(number)
    open(emptyPageUrl(number), options)
    return page
  }

  /** The browser remembers sizes of its own for further windows; these appear in the middle. */
  async function place({ session }: WindowPage, window: ShellWindow, { width, height }: WindowOptions) {
    const { result } = await session.send('Runtime.evaluate', {
      expression: '[screen.availWidth, screen.availHeight]',
      returnByValue: true,
    })
    const [screenWidth, screenHeight]: [number, number] = result.value
    const middle = (room: number, size: number) => Math.max(0, Math.round((room - size) / 2))
    await window.setBounds({ x: middle(screenWidth, width), y: middle(screenHeight, height), width, height })
  }

  return {
    async create(options) {
      const isFirst = firstIsFree
      const { width, height } = options
      const firstAnswers = answerFirstQuestions(services.ipc, options, beforeTheWindow, true)
      const comingPage = findPage(options)
      if (!(await settlesWithin(comingPage, PAGE_COMES_WITHIN_MS))) {
        const seconds = PAGE_COMES_WITHIN_MS / 1000
        throw new Error(
          `The browser opened no window within ${seconds} seconds. The policy DeveloperToolsAvailability may forbid it.`,
        )
      }
      const page = await comingPage
      const failUnlessOpen = () => {
        if (!livePages.has(page.targetId)) throw new WindowClosedError(`The window "${options.title}" was closed`)
      }
      failUnlessOpen()
      const opened = createShellWindow(page, options, { browser, ...services }, firstAnswers)
      openWindows.set(page.targetId, opened)
      try {
        if (!isFirst) await place(page, opened.window, options)
        else if (kiosk) await opened.window.setFullScreen(true)
        else if (width !== first.width || height !== first.height) await opened.window.setBounds({ width, height })
      } catch (error) {
        failUnlessOpen()
        throw error
      }
      return opened.window
    },
    list: () => [...openWindows.values()].map(({ window }) => window),
    end(exitCode, expected, isForbidden = false) {
      const Ended = isForbidden ? BrowserForbiddenError : Error
      // With its last window closed it ends as it should.
      const reason = expected ? new WindowClosedError('The window was closed') : new Ended('The browser has ended')
      for (const page of pages.values()) page.reject(reason)
      for (const { crash } of expected ? [] : openWindows.values()) crash('browser-ended', exitCode)
      // A page that nobody has asked for yet was closed only if the browser ended as it should.
      for (const targetId of expected ? livePages : openWindows.keys()) close(targetId)
    },
  }
}
