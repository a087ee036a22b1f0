/**
 * The application's one window: how it is created, what of the log reaches it and comes from it, and where its page may
 * go. The document is loaded separately, once everything it calls exists. A new window can't answer what an old one was
 * asked, so creating it first settles all open questions.
 */
import { isPrivateHost, isThisComputer } from '../../../common/lib/hosts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { InvokeChannelName } from '../../../common/types/manifest.ts'
import { toSchemeUrl } from '../../../shell/requests/addresses.ts'
import type { Dialogs } from '../../../shell/system/dialogs.ts'
import type { ShellWindow, WindowOptions } from '../../../shell/types.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'
import { userTexts } from '../userTexts.ts'
import { typedSend } from '../wire/ipc.ts'
import { createConsoleRelay } from './consoleRelay.ts'

interface MainWindowDeps {
  createShellWindow(options: WindowOptions): Promise<ShellWindow>
  icon: string
  /** The application's own document; the page may go nowhere else. */
  documentUrl: string
  /** Points the modules that talk to the window at the new one, and settles what the old one was asked. */
  onCreated(window: ShellWindow): void
  /** Whether the window may close now. When not, the user is asked. */
  mayClose(): boolean
  /** The stored settings for developers, as the window wrote them. */
  readDeveloperSettings(): Promise<unknown>
  isDevelopment: boolean
  openExternal(url: string): void
  /** Settles when the user has read it. */
  showCrash(title: string, message: string): Promise<void>
  showMessageBox: Dialogs['showMessageBox']
  /** Without the question of `mayClose`. */
  quit(): void
}

/** What the stores read while the window opens: the answers are there when its scripts are. */
const FIRST_QUESTIONS: InvokeChannelName[] = [
  'getDemoModeSettings',
  'getInitialPage',
  'getLocalSettings',
  'getLocaleSettings',
  'getInitSetting',
  'preferences:read',
  'reloadPresets',
  'loadUserPresets',
  'loadModels',
  'getDownloadedGGUFLLMs',
  'getDownloadedKarvexLLMModels',
  'getDownloadedEmbeddingModels',
  'getBackendLaunchSettings',
  'permissions:list',
]
/** A window that opens again has to know which turns and services are running by then. */
const OPENING_QUESTIONS: [InvokeChannelName, ...unknown[]][] = [['conversations:bootstrap', null], ['getServices']]
const LOG_ATTACH_DELAY_MS = 100
/** A page that crashes again so soon would go on doing so, and waits for the rest of this time. */
const REVIVED_FOR_MS = 60_000
const DEVELOPER_TOOLS_DELAY_MS = 500
/** The page went elsewhere before it had loaded: no failure. */
const NAVIGATION_CANCELLED = -3

export async function createMainWindow(deps: MainWindowDeps): Promise<ShellWindow> {
  const window = await deps.createShellWindow({
    title: 'ZEMBRIX',
    width: 1440,
    height: 951,
    frame: false,
    bridge: true,
    url: deps.documentUrl,
    icon: deps.icon,
    firstQuestions: FIRST_QUESTIONS.map((channel) => [channel]),
    openingQuestions: OPENING_QUESTIONS,
  })
  deps.onCreated(window)
  window.setCloseHandler(deps.mayClose)
  window.on('console', createConsoleRelay(appLoggerInstance))
  window.on('loaded', () => onLoaded(window, deps))
  followCrashes(window, deps)
  let isAsking = false
  window.on('unresponsive', async () => {
    if (isAsking) return
    isAsking = true
    if (await wantsToQuit(deps)) deps.quit()
    isAsking = false
  })
  window.on('loadFailed', ({ code, description, url }) => {
    if (code === NAVIGATION_CANCELLED) return
    appLoggerInstance.error(`did-fail-load: code=${code} desc="${description}" url="${url}"`, 'host-backend', true)
  })
  window.setNavigationHandler(({ url, newWindow }) => {
    if (!newWindow && isAppDocumentUrl(url, deps.documentUrl)) return 'allow'
    // What a model calls a link often leads nowhere, such as "README.md": that is an address of ours, without a page.
    const isOurs = sameOrigin(url, deps.documentUrl) || toSchemeUrl(url) !== undefined
    if (!isOurs && URL.canParse(url) && /^https?:/i.test(url) && !(newWindow && leadsToNeighbour(url)))
      deps.openExternal(url)
    return 'refuse'
  })
  return window
}

/** A page takes the window's title bar with it: nothing in there could bring it back, or close it. So it is reloaded. */
function followCrashes(window: ShellWindow, { showCrash }: MainWindowDeps) {
  let revivedAt = -Infinity
  let isTelling = false
  function revive() {
    // The user may have reloaded it meanwhile.
    if (window.destroyed || !window.isCrashed) return
    revivedAt = performance.now()
    window.reload().catch((error) => appLoggerInstance.error(`Could not reload the window: ${error}`, 'host-backend'))
  }
  window.on('crashed', async ({ reason, exitCode }) => {
    setTimeout(revive, Math.max(0, revivedAt + REVIVED_FOR_MS - performance.now()))
    appLoggerInstance.error(`render-process-gone: reason=${reason} exitCode=${exitCode}`, 'host-backend', true)
    // One that crashes all night must not fill the screen and the memory.
    if (isTelling) return
    isTelling = true
    const say = await userTexts()
    await showCrash(say('crashTitle'), say('crashed', { reason, exitCode, logs: appLoggerInstance.pathToLogFiles }))
    isTelling = false
  })
}

/** A window that hangs can't be closed, and its own close button hangs with it. */
async function wantsToQuit({ showMessageBox }: MainWindowDeps): Promise<boolean> {
  appLoggerInstance.warn('The window does not respond', 'host-backend', true)
  const say = await userTexts()
  const buttons = [say('quit'), say('wait')]
  const question = { type: 'warning' as const, title: 'Zembrix', message: say('hangs'), buttons }
  // Without a display the log has to do.
  const answer = await showMessageBox(question).catch(() => undefined)
  return answer?.response === 0
}

/** After any change of the screens the window covers the one it is on, unless it is minimised or does so by itself. */
export async function fitToScreen(window: ShellWindow, area: { width: number; height: number }) {
  if (window.destroyed) return
  typedSend(window, 'display-metrics-changed', area)
  try {
    if ((await window.isMinimized()) || (await window.isFullScreen())) return
    await window.setBounds({ x: 0, y: 0, ...area })
  } catch (error) {
    appLoggerInstance.warn(`Could not fit the window: ${error}`, 'host-backend')
  }
}

/** A model may name any device of the home network in a link, and some of them do things when they are only looked at. */
function leadsToNeighbour(url: string): boolean {
  const { protocol, hostname } = new URL(url)
  return protocol === 'http:' && isPrivateHost(hostname) && !isThisComputer(hostname)
}

/** The page may reload itself, also under another query or fragment. */
function isAppDocumentUrl(url: string, documentUrl: string): boolean {
  return sameOrigin(url, documentUrl) && new URL(url).pathname === new URL(documentUrl).pathname
}

function sameOrigin(url: string, documentUrl: string): boolean {
  return URL.canParse(url) && new URL(url).origin === new URL(documentUrl).origin
}

function onLoaded(window: ShellWindow, deps: MainWindowDeps) {
  setTimeout(() => {
    if (window.destroyed) return
    appLoggerInstance.onWebcontentReady(window)
    appLoggerInstance.info('[HA-DIAG] forwarder installed — renderer perf logs will appear here', 'ha-diag')
  }, LOG_ATTACH_DELAY_MS)
  setTimeout(async () => {
    if (window.destroyed) return
    try {
      const stored = await deps.readDeveloperSettings()
      const choice = isRecord(stored) ? stored.openDevConsoleOnStartup : undefined
      if (typeof choice === 'boolean' ? choice : deps.isDevelopment) await window.openDeveloperTools()
    } catch (error) {
      appLoggerInstance.error(`Failed to check developer settings: ${error}`, 'host-backend')
    }
  }, DEVELOPER_TOOLS_DELAY_MS)
}
