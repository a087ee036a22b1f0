/**
 * What the desktop shell offers the main process. Everything behind these interfaces knows the browser, the window
 * system and the operating system; everything in front of them doesn't.
 */
import type { BuildInfo } from '../common/types/bridge.ts'
import type { FirstQuestion } from './page/messages.ts'

export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}

export interface ShellOptions {
  /** The browser's profile, a folder of its own inside the application's data. */
  profileFolder: string
  /** The built window; its index.html is the application's document. */
  documentFolder: string
  /** Address of a development server that serves the document instead. */
  developmentServer?: string
  /** The text of the built `page/bridge.ts`. */
  bridgeScript: string
  envVars: BuildInfo
  /** The program of a browser that the user chose. */
  browser?: string
  /** Opens the windows to developer tools of other programs. Any program on this computer can then steer them. */
  debuggingPort?: string
  /** Where the browser keeps its own passwords; its own choice without it. */
  passwordStore?: 'basic'
  proxy?: { server: string; bypass?: string }
  /** The window fills the screen and the user can't leave it. */
  kiosk?: boolean
  /** The document is dark: what the browser shows before it is dark as well. */
  isDark?: boolean
  requests: WebRequestPolicy
  /** Answers the requests for addresses of the application's own schemes, by the scheme's name. */
  schemes: Record<string, (request: SchemeRequest) => Promise<SchemeResponse>>
  log(level: 'info' | 'warn' | 'error', message: string): void
}

export interface Shell {
  ipc: Ipc
  /** The address of the application's document. */
  documentUrl: string
  /** The first window is there as soon as the browser is; each further one takes a moment. */
  createWindow(options: WindowOptions): Promise<ShellWindow>
  /** Every window that isn't destroyed. */
  windows(): ShellWindow[]
  /** Changes the document's text each time on its way to a page, also that of the empty one before it. */
  prepareDocument(change: (html: string) => Promise<string>): void
  /** The part of the screen that windows may cover, as the main window sees it. */
  workArea(): Promise<{ width: number; height: number }>
  onWorkAreaChanged(listener: (area: { width: number; height: number }) => void): void
  /** Ends the browser with all its windows, without asking anybody. It also ends when this process does. */
  close(): Promise<void>
}

/** Names the window that sent a message. */
export interface RequestContext {
  sender: ShellWindow
}

export interface WindowOptions {
  title: string
  width: number
  height: number
  /**
   * A frameless window draws its own title bar, in an element with the attribute `data-window-drag`. Where the system
   * keeps its frame all the same, the document's root has the attribute `data-system-frame`. The first window is
   * frameless in any case.
   */
  frame: boolean
  /** Only the application's own document gets the bridge. */
  bridge: boolean
  /** Sets out for this address before there is a window to `load` it in, which then only waits for it. */
  url?: string
  /**
   * What every document asks first. It is answered while the browser is still busy with the page, so that no script has to
   * wait. Before the window is there the handlers can't know who asks.
   */
  firstQuestions?: readonly FirstQuestion[]
  /** The same for the first document alone. What a later one needs to know depends on the work that goes on by then. */
  openingQuestions?: readonly FirstQuestion[]
  /** A picture's path. */
  icon?: string
}

export interface ConsoleMessage {
  level: 'debug' | 'info' | 'warning' | 'error'
  text: string
  source: string
  line: number
}

export interface ShellWindowEvents {
  /** The document finished loading; fires again after every reload. */
  loaded: []
  loadFailed: [failure: { code: number; description: string; url: string }]
  console: [message: ConsoleMessage]
  /** The page is gone: reloaded, navigated away, crashed or closed. */
  pageDestroyed: []
  crashed: [details: { reason: string; exitCode: number }]
  /** The page hasn't reacted for half a minute; fires again as long as it doesn't. Nobody can close its window. */
  unresponsive: []
  closed: []
}

export interface ShellWindow {
  readonly id: number
  readonly title: string
  readonly destroyed: boolean
  /** Its page has crashed, and no other has loaded since. */
  readonly isCrashed: boolean
  on<Name extends keyof ShellWindowEvents>(name: Name, listener: (...args: ShellWindowEvents[Name]) => void): () => void
  /** Asked before the window closes; false keeps it open. Without a handler every close is allowed. */
  setCloseHandler(handler: () => boolean): void
  /** Asked before the page leaves its document or opens a new window; only 'allow' lets the page do it. */
  setNavigationHandler(handler: (request: { url: string; newWindow: boolean }) => 'allow' | 'refuse'): void
  /** Settles when the document has loaded, rejects when it can't. */
  load(url: string): Promise<void>
  reload(): Promise<void>
  /** Pushes one payload to the page. Throws when the window is destroyed. */
  push(channel: string, payload: unknown): void
  /** Asks to close, as the window's close button does. */
  close(): void
  /** Closes without asking anybody. */
  destroy(): Promise<void>
  getBounds(): Promise<Rectangle>
  setBounds(bounds: Partial<Rectangle>): Promise<void>
  minimize(): Promise<void>
  restore(): Promise<void>
  maximize(): Promise<void>
  setFullScreen(on: boolean): Promise<void>
  isFullScreen(): Promise<boolean>
  isMinimized(): Promise<boolean>
  /** Brings the window to the front, also when it is minimised. */
  focus(): Promise<void>
  setZoom(factor: number): Promise<void>
  /** Only the window that has the focus may do so; another one leaves it as it is. */
  clearClipboard(): Promise<void>
  openDeveloperTools(): Promise<void>
  /**
   * Ends what the page has dropped, and the unpacked pictures that it doesn't show: by itself the browser keeps them while there
   * is memory. The page may stand still for a moment.
   */
  releaseMemory(): Promise<void>
}

export interface SchemeRequest {
  url: string
  method: string
  headers: Record<string, string>
}

export interface SchemeResponse {
  status: number
  headers: Record<string, string>
  /** For a file the shell adds the type, serves the part that the page asks for, and answers that one is missing. */
  body: Uint8Array | { file: string }
}

/** Hooks on everything that pages of the application's profile request. */
export interface WebRequestPolicy {
  requestHeaders?(request: SchemeRequest): Record<string, string>
  responseHeaders?(response: { url: string; headers: Record<string, string[]> }): Record<string, string[]>
  /** Names of the permissions that are granted, as the browser's protocol calls them; every other one is refused. */
  permissions: string[]
}

export interface Ipc {
  handle(channel: string, handler: (context: RequestContext, ...args: unknown[]) => unknown): void
  on(channel: string, listener: (context: RequestContext, ...args: unknown[]) => void): void
}
