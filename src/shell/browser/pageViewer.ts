/**
 * A window onto a page that is drawn unseen. The page stays in its own browser and isn't disturbed: the window shows its
 * pictures as they change, and hands on what the user does to them.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol/types/protocol.js'
import type { DevToolsSession } from './devTools.ts'
import { closeBrowser, launchBrowser, type RunningBrowser } from './launchBrowser.ts'
import { followUser } from './pageViewerScript.js'

export interface PageViewer {
  /** The window is gone, whoever closed it. */
  closed: Promise<void>
  showAddress(url: string): void
  focus(): void
  close(): void
}

interface PageViewerOptions {
  program: string
  title: string
  /** Of the page; the window adds its line with the address. */
  size: { width: number; height: number }
}

/** What the window's own script tells, already in the page's terms. */
type UserInput =
  | { kind: 'mouse'; event: Protocol.Input.DispatchMouseEventRequest }
  | { kind: 'key'; event: Protocol.Input.DispatchKeyEventRequest }
  | { kind: 'text'; text: string }

const BINDING = 'tellZembrix'
const ADDRESS_LINE = 28

export async function openPageViewer(page: DevToolsSession, options: PageViewerOptions): Promise<PageViewer> {
  const { program, size, title } = options
  const profileFolder = await mkdtemp(join(tmpdir(), 'zembrix-view-'))
  const running = launchBrowser(
    { program, headless: false, profileFolder },
    {
      address: `data:text/html,${encodeURIComponent(viewerDocument(title))}`,
      size: { width: size.width, height: size.height + ADDRESS_LINE },
    },
  )
  let isClosed = false
  const closed = running.exited.then(async () => {
    isClosed = true
    page.tell('Page.stopScreencast')
    await rm(profileFolder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  })
  const view = await connectView(running)
  const call = (name: string, value: unknown) =>
    view.send('Runtime.evaluate', { expression: `${name}(${JSON.stringify(value)})` })

  view.on('Runtime.bindingCalled', ({ payload }) => forward(page, JSON.parse(payload) as UserInput))
  await view.send('Runtime.enable')
  await view.send('Runtime.addBinding', { name: BINDING })
  await view.send('Runtime.evaluate', {
    expression: `(${followUser})(${JSON.stringify({ ...size, binding: BINDING })})`,
  })

  page.on('Page.screencastFrame', ({ data, sessionId }) => {
    // The page goes on hearing of its pictures here when another window shows it.
    if (isClosed) return
    // The next picture comes once this one is there: a slow window must not pile them up.
    const shown = call('showPicture', data).catch(() => {})
    void shown.then(() => page.tell('Page.screencastFrameAck', { sessionId }))
  })
  page.tell('Page.startScreencast', { format: 'jpeg', quality: 90 })

  return {
    closed,
    showAddress: (url) => void call('showAddress', url).catch(() => {}),
    focus: () => view.tell('Page.bringToFront'),
    close: () => void closeBrowser(running),
  }
}

async function connectView({ devTools: { browser, page }, exited }: RunningBrowser): Promise<DevToolsSession> {
  const attached = Promise.withResolvers<DevToolsSession>()
  browser.on('Target.attachedToTarget', ({ sessionId }) => attached.resolve(page(sessionId)))
  const filter = [{ type: 'page' }]
  browser.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter })
  void exited.then(({ output }) => attached.reject(new Error(`The window could not be opened. ${output.trim()}`)))
  return attached.promise
}

function forward(page: DevToolsSession, input: UserInput) {
  if (input.kind === 'mouse') page.tell('Input.dispatchMouseEvent', input.event)
  else if (input.kind === 'key') page.tell('Input.dispatchKeyEvent', input.event)
  else page.tell('Input.insertText', { text: input.text })
}

function viewerDocument(title: string): string {
  return `<!doctype html><meta charset="utf-8"><title>${title.replaceAll('<', '&lt;')}</title><style>
    :root { color-scheme: light dark; font: 13px/${ADDRESS_LINE}px system-ui, sans-serif }
    body { margin: 0; height: 100vh; display: grid; grid-template-rows: ${ADDRESS_LINE}px 1fr; overflow: hidden }
    p { margin: 0; padding: 0 12px; overflow: hidden; white-space: nowrap; text-overflow: ellipsis }
    img { width: 100%; height: 100%; min-height: 0; object-fit: contain; object-position: top; outline: 0; user-select: none }
  </style><p></p><img tabindex="0" autofocus draggable="false" alt="">`
}
