/**
 * Starts the browser as a part of this application: with a profile of its own and a pipe instead of a port, so that no
 * other program can reach it. The pipe also ties its life to ours: when this process dies, however it dies, the pipe
 * closes and the browser ends.
 */
import { spawn } from 'node:child_process'
import { lstatSync, mkdirSync, readlinkSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { homedir, hostname, tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { PassThrough, type Readable, type Writable } from 'node:stream'
import { settlesWithin } from '../../common/lib/settlesWithin.ts'
import { tryTo } from '../../common/lib/tryTo.ts'
import { pathLanguage } from '../system/pathLanguage.ts'
import { withoutLauncher, type BrowserProgram } from './debianLauncher.ts'
import { connectDevTools, type DevTools } from './devTools.ts'
import { sandboxSwitches } from './sandbox.ts'

export interface BrowserOptions {
  /** The browser's program. */
  program: string
  profileFolder: string
  headless: boolean
  /** Its own colours, which show while a window has no page yet. */
  isDark?: boolean
}

interface FirstWindow {
  address: string
  size: { width: number; height: number }
  switches?: string[]
}

/** All that it takes to start it. */
export interface BrowserCommand extends BrowserProgram {
  /** What differs from the environment of this process. */
  variables: Record<string, string>
}

export interface RunningBrowser {
  devTools: DevTools
  exited: Promise<BrowserExit>
  /** For one that hangs: any other ends when it is asked to, and stores what it still has to. */
  kill(): void
}

export interface BrowserExit {
  /** The exit code, or 128 as a shell reports a signal. */
  code: number
  /** The last lines of the browser's error output. */
  output: string
}

/** Such names stand for this computer, and nobody answers here. */
const NOBODY = 'https://nobody.localhost/'

/** For the scripts of its pages. */
const ENGINE_SWITCHES = [
  // Room for what a page makes while it starts: otherwise it stops several times to clean up.
  '--min-semi-space-size=16',
  // What crosses to a page is compiled there, and would be kept in case it comes again: hundreds of megabytes after a year.
  '--no-compilation-cache',
]

/** The browser is the application's window, not a browser: it neither greets, nor offers, nor updates anything. */
const SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  '--disable-features=Translate,OptimizationHints,NetworkTimeServiceQuerying',
  // At every start it still asks its maker for the user's account and for updates, whatever the switches above say.
  `--gaia-url=${NOBODY}`,
  `--component-updater=url-source=${NOBODY}`,
  // Otherwise it warns the user of such switches, across the top of every window.
  '--test-type',
  // Every request comes by this process anyway; one process less on its way, and at every start.
  '--enable-features=NetworkServiceInProcess2',
  '--autoplay-policy=no-user-gesture-required',
  // A minimized window answers its user's phone, and looks after agents. A browser would wake it once a minute.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  `--js-flags=${ENGINE_SWITCHES.join(' ')}`,
]

const PREFERENCES = {
  // Otherwise some desktops get a title bar that the browser draws inside the window, where nobody can take it off.
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
}

/** The browser ends at once when the path of its socket in there passes the 107 characters that Linux allows. */
const LONGEST_TEMPORARY_FOLDER = 107 - '/org.chromium.Chromium.XXXXXX/SingletonSocket'.length

const UPDATED_MS = 2000
/** A browser says at once that it will close, however long that takes. */
const CLOSE_ANSWERED_MS = 3000

/** Characters; a browser complains about much that nobody needs to know. */
const KEPT_OUTPUT = 600
const FORBIDDEN = 'remote debugging is disallowed'

/** A company's policy keeps it from hearing us. */
export class BrowserForbiddenError extends Error {}

export function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}

export function launchBrowser(options: BrowserOptions, window: FirstWindow): RunningBrowser {
  return runBrowser(prepareBrowser(options, window))
}

/** The command of a browser that this application will steer. */
export function prepareBrowser(options: BrowserOptions, window: FirstWindow): BrowserCommand {
  unlockProfile(placeProfile(options))
  const { program, switches, variables } = windowCommand(options, window)
  return { program, switches: ['--remote-debugging-pipe', ...switches], variables }
}

/** The first process may be running already. */
export function runBrowser(command: BrowserCommand, first = startProcess(command)): RunningBrowser {
  const toBrowser = new PassThrough()
  const fromBrowser = new PassThrough()
  /** What it was told before it has said anything. */
  const unheard: Buffer[] = []
  let hasSpoken = false
  let isKilled = false
  let child = listenTo(first)

  function listenTo(started: BrowserProcess): BrowserProcess {
    // They break when the browser ends, which is told by its process.
    for (const pipe of [started.to, started.from]) pipe.on('error', () => {})
    for (const data of unheard) started.to.write(data)
    started.from.on('data', (data: Buffer) => {
      hasSpoken = true
      unheard.length = 0
      fromBrowser.write(data)
    })
    started.from.on('close', () => hasSpoken && fromBrowser.end())
    return started
  }

  toBrowser.on('data', (data: Buffer) => {
    if (!hasSpoken) unheard.push(data)
    child.to.write(data)
  })

  async function follow(): Promise<BrowserExit> {
    const exit = await first.exited
    if (exit.code !== 0 || hasSpoken || isKilled) return exit
    // It has put an update in place, and starts itself anew without our pipe: that one ends soon.
    await new Promise((resolve) => setTimeout(resolve, UPDATED_MS))
    if (isKilled) return exit
    child = listenTo(startProcess(command))
    return child.exited
  }

  const exited = follow().finally(() => fromBrowser.end())
  const kill = () => {
    isKilled = true
    child.kill()
  }
  return { devTools: connectDevTools(toBrowser, fromBrowser), exited, kill }
}

/** Settles when it has ended, also one that hangs. */
export async function closeBrowser({ devTools, exited, kill }: RunningBrowser): Promise<void> {
  const answered = devTools.browser.send('Browser.close').catch(() => {})
  if (!(await settlesWithin(answered, CLOSE_ANSWERED_MS))) kill()
  await exited
}

export interface BrowserProcess {
  to: Writable
  from: Readable
  exited: Promise<BrowserExit>
  kill(): void
}

function startProcess({ program, switches, variables }: BrowserCommand): BrowserProcess {
  const child = spawn(program, switches, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: { ...process.env, ...variables },
  })
  const kill = () => void child.kill('SIGKILL')
  const output = keepOutput(child.stdio[2] as Readable, kill)
  const exited = new Promise<BrowserExit>((resolve) => {
    child.on('error', (error) => resolve({ code: 127, output: String(error) }))
    child.on('exit', (code) => resolve({ code: code ?? 128, output: output() }))
  })
  const [to, from] = [child.stdio[3] as Writable, child.stdio[4] as Readable]
  return { to, from, exited, kill }
}

/** What the browser complained about last. One that may not hear us would stay for ever, with an empty window. */
export function keepOutput(errors: Readable, kill: () => void): () => string {
  let output = ''
  errors.setEncoding('utf8').on('data', (text: string) => {
    output += text
    if (isForbidden(output)) kill()
    else output = output.slice(-KEPT_OUTPUT)
  })
  return () => output
}

export function isForbidden(output: string): boolean {
  return output.includes(FORBIDDEN)
}

/** Asks the browser that runs in this profile to open one more window without tabs and address bar. */
export function openAppWindow(options: BrowserOptions, window: FirstWindow): void {
  const { program, switches, variables } = windowCommand(options, window)
  spawn(program, switches, { stdio: 'ignore', env: { ...process.env, ...variables } }).on('error', () => {})
}

function windowCommand(options: BrowserOptions, { address, size, switches }: FirstWindow): BrowserCommand {
  const browser = withoutLauncher(options.program)
  const all = [
    ...browser.switches,
    `--user-data-dir=${placeProfile(options)}`,
    ...SWITCHES,
    ...platformSwitches(options.headless),
    ...sandboxSwitches(browser.program),
    ...(options.headless ? ['--headless=new'] : []),
    ...(options.isDark ? ['--force-dark-mode'] : []),
    ...(switches ?? []),
    `--window-size=${size.width},${size.height}`,
    `--app=${address}`,
  ]
  return { program: browser.program, switches: all, variables: variables(options) }
}

function variables(options: BrowserOptions): Record<string, string> {
  const hasLongPath = process.platform === 'linux' && tmpdir().length > LONGEST_TEMPORARY_FOLDER
  return {
    // On Linux the desktop's theme would colour the window before the page does. Who has named one gets that.
    ...(options.isDark && process.env.GTK_THEME === undefined && { GTK_THEME: 'Adwaita:dark' }),
    // Without a place of its own for crash reports it leaves them with the browser that the user browses with.
    BREAKPAD_DUMP_LOCATION: join(placeProfile(options), 'Crash Reports'),
    ...(hasLongPath && { TMPDIR: '/tmp' }),
    ...pathLanguage(),
  }
}

function platformSwitches(headless: boolean): string[] {
  if (process.platform !== 'linux') return []
  return [
    // The graphics card's memory belongs to the models; what needs WebGL is drawn by the processor.
    '--disable-gpu',
    '--enable-unsafe-swiftshader',
    '--class=Zembrix',
    // Frames, shortcuts and captures are X11's here, also on a Wayland desktop.
    ...(process.env.DISPLAY && !headless ? ['--ozone-platform=x11'] : []),
  ]
}

function placeProfile({ program, profileFolder }: BrowserOptions): string {
  const folder = isSnap(program)
    ? join(homedir(), 'snap', 'chromium', 'common', basename(profileFolder))
    : profileFolder
  const preferences = join(folder, 'Default', 'Preferences')
  // A first start on a full disk leaves it empty.
  if (!statSync(preferences, { throwIfNoEntry: false })?.size) {
    mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
    writeFileSync(preferences, JSON.stringify(PREFERENCES))
  }
  return folder
}

/**
 * A browser that was killed leaves its profile locked, under the computer's name. Has that changed since, the next one
 * takes it for another computer's and doesn't start.
 */
function unlockProfile(folder: string) {
  const lock = join(folder, 'SingletonLock')
  const holder = lstatSync(lock, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(lock) : undefined
  if (holder !== undefined && holder.slice(0, holder.lastIndexOf('-')) !== hostname()) rmSync(lock)
}

/** A browser in a snap can't read the hidden folders of the user's home. */
export function isSnap(program: string): boolean {
  return tryTo(() => basename(realpathSync(program))) === 'snap'
}
