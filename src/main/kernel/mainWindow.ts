/**
 * The application's one window: how it is created, what of the log reaches it and comes from it, and where its page may
 * go. The document is loaded separately, once everything it calls exists. A new window can't answer what an old one was
 * asked, so creating it first settles all open questions.
 */
import { isRecord } from '../../common/lib/isRecord.ts'
import type { InvokeChannelName } from '../../common/types/channels.ts'
import type { ShellWindow, WindowOptions } from '../../shell/types.ts'
import { appLoggerInstance } from '../observability/appLogger.ts'
import { createConsoleRelay } from './consoleRelay.ts'
import { isLoopbackUrl } from './webRequestPolicy.ts'

export interface MainWindowDeps {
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
  showErrorBox(title: string, message: string): Promise<void>
}

/**
 * What the stores read while the window opens: the answers are there when its scripts are. Conversations aren't among
 * them: they have to be read after the window knows which turns are running.
 */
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
  'ragDocuments:read',
]
const LOG_ATTACH_DELAY_MS = 100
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
    icon: deps.icon,
    firstQuestions: FIRST_QUESTIONS,
  })
  deps.onCreated(window)
  window.setCloseHandler(deps.mayClose)
  window.on('console', createConsoleRelay(appLoggerInstance))
  window.on('loaded', () => onLoaded(window, deps))
  window.on('crashed', ({ reason, exitCode }) => {
    appLoggerInstance.error(`render-process-gone: reason=${reason} exitCode=${exitCode}`, 'host-backend', true)
    const report = [
      'The application window has crashed unexpectedly.',
      '',
      `Reason: ${reason}`,
      `Exit code: ${exitCode}`,
      '',
      'Check logs for details:',
      appLoggerInstance.pathToLogFiles,
    ]
    // Without a display the log has to do.
    deps.showErrorBox('Zembrix — Renderer Crashed', report.join('\n')).catch(() => {})
  })
  window.on('loadFailed', ({ code, description, url }) => {
    if (code === NAVIGATION_CANCELLED) return
    appLoggerInstance.error(`did-fail-load: code=${code} desc="${description}" url="${url}"`, 'host-backend', true)
  })
  window.setNavigationHandler(({ url, newWindow }) => {
    if (!newWindow && isAppDocumentUrl(url, deps.documentUrl)) return 'allow'
    if (newWindow ? opensOutside(url) : /^https?:/i.test(url)) deps.openExternal(url)
    return 'refuse'
  })
  return window
}

/** The page may reload itself, also under another query or fragment. */
function isAppDocumentUrl(url: string, documentUrl: string): boolean {
  return URL.canParse(url) && new URL(url).origin === new URL(documentUrl).origin
}

/** Links that ask for a window of their own open in the user's browser; plain http only for this computer. */
function opensOutside(url: string): boolean {
  return url.startsWith('https:') || isLoopbackUrl(url)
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
