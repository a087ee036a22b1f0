/**
 * The desktop shell: windows without a browser of our own. It starts the browser that the user has, as a part of this
 * process, and steers it over a pipe; nothing in front of this module could tell which browser that is.
 */
import { requireBrowser } from './browser/findBrowser.ts'
import { takeHeadStart } from './browser/headStart.ts'
import {
  closeBrowser,
  hasDisplay,
  isForbidden,
  openAppWindow,
  prepareBrowser,
  runBrowser,
  type BrowserOptions,
} from './browser/launchBrowser.ts'
import { whyNoSandbox } from './browser/sandbox.ts'
import { createIpc } from './ipc.ts'
import { DOCUMENT_ORIGIN, emptyPageUrl } from './requests/addresses.ts'
import { answerRequests } from './requests/answerRequests.ts'
import { proxySwitches } from './requests/proxySignIn.ts'
import { canDragFiles } from './system/open.ts'
import type { Shell, ShellOptions } from './types.ts'
import { createWindows } from './windows/windows.ts'
import { createWorkArea } from './windows/workArea.ts'
import { dropFrame } from './x11/dropFrame.ts'

export { BrowserMissingError } from './browser/findBrowser.ts'
export { BrowserForbiddenError } from './browser/launchBrowser.ts'
export { dropHeadStart } from './browser/headStart.ts'
export { WindowClosedError } from './windows/windows.ts'
export type * from './types.ts'

const FIRST_WINDOW = { number: 1, width: 1440, height: 951 }

/** Starts the browser and doesn't wait for it: the caller has enough to do meanwhile. */
export async function startShell(options: ShellOptions): Promise<Shell> {
  const { log } = options
  const program = requireBrowser(options.browser)
  const headless = !hasDisplay()
  if (headless) log('info', 'No display found: the window is drawn without being shown')

  const open = whyNoSandbox(program)
  if (open)
    log('warn', `The browser runs without its sandbox, since ${open}: a page that breaks out of it has your rights`)

  const { profileFolder, isDark } = options
  const browser: BrowserOptions = { program, headless, profileFolder, isDark: isDark && !headless }
  const command = prepareBrowser(browser, {
    address: emptyPageUrl(FIRST_WINDOW.number),
    size: FIRST_WINDOW,
    switches: optionSwitches(options),
  })
  const running = runBrowser(command, options.kiosk ? undefined : await takeHeadStart(profileFolder, command))
  const { devTools, exited } = running
  const answers = answerRequests(devTools.browser, options)
  const onX11 = process.platform === 'linux' && !headless && process.env.DISPLAY !== undefined
  const frame = onX11 ? dropFrame(emptyPageUrl(FIRST_WINDOW.number)) : undefined
  frame?.catch((error) => log('warn', `The window keeps the system's frame: ${error}`))

  const documentUrl = options.developmentServer ?? `${DOCUMENT_ORIGIN}/`
  const ipc = createIpc((message) => log('error', message))
  const workArea = createWorkArea()
  const windows = createWindows({
    devTools,
    ipc,
    log,
    workArea,
    first: FIRST_WINDOW,
    kiosk: options.kiosk === true,
    canDropFrame: headless || onX11,
    bridgeScript: options.bridgeScript,
    envVars: { ...options.envVars, dragsFiles: canDragFiles() },
    documentOrigin: new URL(documentUrl).origin,
    holdAnswers: answers.hold,
    keepHome: answers.keepHome,
    open(address, { width, height }) {
      if (!headless) openAppWindow(browser, { address, size: { width, height } })
      else devTools.browser.tell('Target.createTarget', { url: address, newWindow: true, width, height })
    },
  })

  let closing = false
  const ended = exited.then(({ code, output }) => {
    const expected = closing || code === 0
    if (!expected) log('error', `The browser ended with code ${code}. ${output.trim()}`)
    windows.end(code, expected, isForbidden(output))
    frame?.then(
      (release) => release(),
      () => {},
    )
  })

  return {
    ipc,
    documentUrl,
    createWindow: windows.create,
    windows: windows.list,
    prepareDocument: answers.prepareDocument,
    workArea: workArea.current,
    onWorkAreaChanged: workArea.onChanged,
    async close() {
      closing = true
      await closeBrowser(running)
      await ended
    },
  }
}

function optionSwitches({ debuggingPort, passwordStore, proxy, kiosk }: ShellOptions): string[] {
  return [
    ...(debuggingPort ? [`--remote-debugging-port=${debuggingPort}`] : []),
    ...(passwordStore ? [`--password-store=${passwordStore}`] : []),
    ...proxySwitches(proxy),
    ...(kiosk ? ['--kiosk'] : []),
  ]
}
