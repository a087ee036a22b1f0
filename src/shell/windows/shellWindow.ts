/** One window of the application: a page of the browser with what a window needs beyond a page. */
import { existsSync, readFileSync } from 'node:fs'
import type { EnvVars } from '../../common/types/bridge.ts'
import type { DevToolsSession } from '../browser/devTools.ts'
import type { IpcSwitchboard } from '../ipc.ts'
import type { FromPage, ToPage } from '../page/messages.ts'
import { emptyPageUrl, toPageUrl } from '../requests/addresses.ts'
import { contentType } from '../requests/contentTypes.ts'
import type { RequestContext, ShellWindow, WindowOptions } from '../types.ts'
import { controlBounds } from './bounds.ts'
import { relayConsole } from './consoleMessages.ts'
import { createWindowEvents } from './events.ts'
import { watchForHangs } from './hangs.ts'
import { answerLeaving } from './leaving.ts'
import { followLoads } from './pageLoads.ts'
import { connectPage, type PageDocument } from './pageWire.ts'
import { awaitBridge, setOutWithBridge } from './setOut.ts'
import type { WorkArea } from './workArea.ts'

/**
 * `id` is the number at the end of the page's own empty address. `targetId` names the page in
 * commands to the whole browser and serves as the id of its main frame.
 */
export interface WindowPage {
  id: number
  targetId: string
  session: DevToolsSession
  /** Nobody has sent it anywhere yet. */
  isUntouched: boolean
}

export interface WindowServices {
  browser: DevToolsSession
  ipc: IpcSwitchboard
  bridgeScript: string
  envVars: EnvVars
  documentOrigin: string
  /** Where not, the system's frame stays around the page's own. */
  canDropFrame: boolean
  workArea: WorkArea
  /** What the frame asks for sets out at once and arrives no earlier than that. */
  holdAnswers(frameId: string, until: Promise<unknown>): void
  /** The frame gets no document but the application's own. */
  keepHome(frameId: string): void
  log(level: 'error', message: string): void
}

/**
 * The application gets `window`; `crash` and `end` are for whoever hears the browser's events. A
 * crashed window can load again, an ended one is gone for good.
 */
export interface OpenWindow {
  window: ShellWindow
  crash(reason: string, exitCode: number): void
  /** The browser has closed it. */
  end(): void
}

/** Begins at once. */
export function answerFirstQuestions(
  ipc: IpcSwitchboard,
  { firstQuestions = [], openingQuestions = [] }: WindowOptions,
  context: RequestContext,
  isOpening: boolean,
): Promise<ToPage>[] {
  // Numbers start at 1 and run over both lists. With two first questions and one opening question,
  // a later document gets 1 and 2 answered anew and `['noAnswer', 3]`. The callback is async, so a
  // question that throws rejects its own answer alone.
  return [...firstQuestions, ...openingQuestions].map(async ([channel, ...args], index): Promise<ToPage> =>
    isOpening || index < firstQuestions.length
      ? ipc.answer(context, index + 1, channel, args)
      : ['noAnswer', index + 1],
  )
}

type NavigationHandler = Parameters<ShellWindow['setNavigationHandler']>[0]

export function createShellWindow(
  { id, targetId, session: page, isUntouched }: WindowPage,
  options: WindowOptions,
  services: WindowServices,
  /** For the first document. */
  firstAnswers: Promise<ToPage>[],
): OpenWindow {
  const { browser, ipc, log } = services
  const events = createWindowEvents()
  let destroyed = false
  let isCrashed = false
  // Only the first document takes these. Later ones have their questions asked when they come,
  // with the window as sender.
  let prepared: Promise<ToPage>[] | undefined = firstAnswers
  let mayClose = () => true
  let navigationHandler: NavigationHandler = () => 'allow'

  const bounds = controlBounds(browser, targetId)
  const hangs = watchForHangs(page, () => events.emit('unresponsive'))
  const loads = followLoads(page, targetId, {
    // Reads `wire`, which is set further down, so this may run only once the function has got that
    // far. A load also ends the crashed state and starts the watch for hangs that `crash` has
    // stopped.
    loaded() {
      isCrashed = false
      // A picture names itself after its file.
      if (!wire) page.tell('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(options.title)}` })
      hangs.start()
      events.emit('loaded')
    },
    loadFailed: (failure) => events.emit('loadFailed', failure),
    pageDestroyed: () => events.emit('pageDestroyed'),
  })
  // Registered before the page is sent anywhere below, since the script runs only in documents
  // that come after it. An icon file that doesn't exist is passed over; reading it would throw.
  if (options.icon && existsSync(options.icon)) {
    page.tell('Page.addScriptToEvaluateOnNewDocument', { source: addIcon(options.icon) })
  }
  relayConsole(page, (message) => events.emit('console', message))
  // Wrapped in functions, so that each question goes to the handler of that moment. Passing
  // `mayClose` itself would keep the first one, which agrees to everything.
  answerLeaving(page, targetId, {
    mayClose: () => mayClose(),
    mayLeaveTo: (url) => navigationHandler({ url, newWindow: false }) === 'allow',
  })
  page.tell('Runtime.enable')
  if (options.bridge) services.keepHome(targetId)
  // Falsy for a page without the bridge. The questions in `setup` must keep the order of
  // `answerFirstQuestions`, whose answers refer to them by position.
  const wire =
    options.bridge &&
    connectPage({
      page,
      frameId: targetId,
      receive,
      script: services.bridgeScript,
      setup: {
        binding: `zembrix${crypto.randomUUID()}`,
        handover: crypto.randomUUID(),
        origin: services.documentOrigin,
        envVars: services.envVars,
        frameless: !options.frame && services.canDropFrame,
        firstQuestions: [...(options.firstQuestions ?? []), ...(options.openingQuestions ?? [])],
      },
      firstAnswers() {
        const answers = prepared ?? answerFirstQuestions(ipc, options, { sender: window }, false)
        prepared = undefined
        return answers
      },
    })

  // Last, since from now on the page takes no commands before its document is there. That one waits for the bridge.
  let bridged: Promise<unknown> = Promise.resolve()
  // Only an untouched page goes to `options.url` from here. One that has been elsewhere waits for
  // `load`, even if there is a URL.
  if (isUntouched && options.url !== undefined) {
    const url = toPageUrl(options.url)
    const setOut = () => loads.setOut(url)
    if (wire) bridged = setOutWithBridge({ bridge: wire.ready, hold, setOut, showEmptyPage })
    else setOut()
  } else if (wire) bridged = awaitBridge({ bridge: wire.ready, showEmptyPage })
  // Told to whoever loads it.
  bridged.catch(() => {})

  function hold(until: Promise<unknown>) {
    services.holdAnswers(targetId, until)
  }

  function showEmptyPage() {
    page.tell('Page.navigate', { url: emptyPageUrl(id) })
  }

  // Answers go to `from`, the document that asked, and not to `wire`, as the page may hold another
  // document by then.
  function receive(message: FromPage, from: PageDocument) {
    switch (message[0]) {
      case 'invoke':
        return void ipc.answer({ sender: window }, message[1], message[2], message[3]).then(from.tell)
      case 'send':
        return ipc.hear({ sender: window }, message[1], message[2])
      case 'filePath':
        return answerFilePath(from, message[1])
      case 'leave':
        return leave(message[1], message[2])
      case 'workArea':
        return void services.workArea.report(message[1], readDisplays)
      case 'frame':
        return bounds.follow(message[1]).catch(logFailure)
    }
  }

  // The `avail` values leave out what the system keeps for itself, such as a taskbar. When the
  // command fails, `report` takes the display as unchanged and tells no listener.
  async function readDisplays() {
    const { screenInfos } = await page.send('Emulation.getScreenInfos')
    return screenInfos.map((display) => ({
      left: display.availLeft,
      top: display.availTop,
      width: display.availWidth,
      height: display.availHeight,
    }))
  }

  async function answerFilePath(from: PageDocument, id: number) {
    from.tell(['answer', id, await from.filePath(id).catch(() => '')])
  }

  // For a new window, asking the handler is all that happens here, whatever it answers; this page
  // stays where it is.
  function leave(url: string, newWindow: boolean) {
    const answer = navigationHandler({ url, newWindow })
    if (answer === 'allow' && !newWindow) page.tell('Page.navigate', { url })
  }

  function logFailure(error: unknown) {
    if (!destroyed) log('error', `Window "${options.title}": ${error}`)
  }

  const window: ShellWindow = {
    id,
    title: options.title,
    get destroyed() {
      return destroyed
    },
    get isCrashed() {
      return isCrashed
    },
    on: events.on,
    setCloseHandler: (handler) => {
      mayClose = handler
    },
    setNavigationHandler: (handler) => {
      navigationHandler = handler
    },
    // A bridge that failed shows itself here: `bridged` rejects, and nothing is loaded.
    async load(url) {
      await bridged
      await loads.load(toPageUrl(url))
      // Nothing lies behind the document: going back would end on an empty page.
      page.tell('Page.resetNavigationHistory')
    },
    reload: loads.reload,
    push(channel, payload) {
      if (destroyed) throw new Error(`The window "${options.title}" is gone`)
      if (wire) wire.tell(['push', channel, payload])
    },
    close: () => page.tell('Page.close'),
    // Listens before it asks, so that the event can't be missed, and settles once `end` has run.
    // The close handler is replaced first, or it could refuse. A second call in the meantime waits
    // as well.
    async destroy() {
      if (destroyed) return
      const closed = new Promise<void>((resolve) => events.on('closed', resolve))
      mayClose = () => true
      browser.tell('Target.closeTarget', { targetId })
      await closed
    },
    ...bounds,
    async focus() {
      if (await bounds.isMinimized()) await bounds.restore()
      await page.send('Page.bringToFront')
    },
    // Zero leaves size and pixel density as they are, so only `scale` takes effect: a factor of
    // 1.5 shows the page at 150 percent.
    async setZoom(factor) {
      await page.send('Emulation.setDeviceMetricsOverride', {
        width: 0,
        height: 0,
        deviceScaleFactor: 0,
        mobile: false,
        scale: factor,
      })
    },
    async clearClipboard() {
      await page.send('Runtime.evaluate', {
        expression: "navigator.clipboard.writeText('').catch(() => {})",
        awaitPromise: true,
        // Without a click or a key just before, a page may not write there.
        userGesture: true,
      })
    },
    async openDeveloperTools() {
      await browser.send('Target.openDevTools', { targetId })
    },
    async releaseMemory() {
      await page.send('Memory.simulatePressureNotification', { level: 'critical' })
    },
  }

  return {
    window,
    // `isCrashed` is set before the event, so listeners already see it. When the browser ends
    // unexpectedly, `crash` is called detached from this object, so it can't use `this`.
    crash(reason, exitCode) {
      isCrashed = true
      hangs.stop()
      events.emit('crashed', { reason, exitCode })
      loads.lose()
    },
    // `destroyed` is set first: whoever hears `closed` finds the window gone, and a further call
    // does nothing.
    end() {
      if (destroyed) return
      destroyed = true
      hangs.stop()
      loads.lose()
      events.emit('closed')
    },
  }
}

/** A window's icon is its document's; documents that bring none get the application's. */
function addIcon(file: string): string {
  // The file is read once, when the window is created, and travels inside the script, so documents
  // need no request for it.
  const href = `data:${contentType(file)};base64,${readFileSync(file, 'base64')}`
  return `addEventListener('DOMContentLoaded', () => {
    if (document.querySelector('link[rel~=icon]')) return
    document.head.append(Object.assign(document.createElement('link'), { rel: 'icon', href: ${JSON.stringify(href)} }))
  })`
}
