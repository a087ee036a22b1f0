/**
 * Starts the real application for a test: the built main process, a headless browser, and folders of its own, so that
 * nothing of the person who runs the tests is read or touched. The test looks at the window and clicks in it through
 * `page`, and calls the main process as the window does through `hostApi`.
 */
import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { chromium, type Browser, type Page } from 'playwright-core'
import { applicationCommand } from '../../scripts/applicationCommand.ts'
import { copyShippedResources } from '../../scripts/shippedResources.ts'
import type { HostApi } from '../../src/common/types/hostApi.ts'

const repository = join(import.meta.dirname, '..', '..')
/** Another build can be tested by naming its folder. */
export const dist = process.env.ZMBX_TEST_DIST || join(repository, 'dist')
const DOCUMENT = 'https://zembrix.localhost/'
/** Less than a test may take, so that an application that hangs is ended and its output shown. */
const START_TIMEOUT_MS = 40_000
const STOP_TIMEOUT_MS = 20_000

export interface AppFolders {
  home: string
  /** Everything that the user makes. */
  userData: string
  media: string
  games: string
  /** The installation's shipped files, a copy for this run. */
  resources: string
  /** What the application and its browser take for the system's folder of temporary files. */
  temporary: string
}

interface AppOptions {
  env?: Record<string, string>
  /** As on a new computer: nothing is installed and nothing chosen, so the window opens on set-up, not on the workbench. */
  fresh?: boolean
  /** Called before the start, to put files in place. */
  prepare?(folders: AppFolders): Promise<void> | void
  /** A command that runs the one behind it. */
  runner?: string[]
}

interface ExitState {
  code: number | null
  signal: NodeJS.Signals | null
}

export interface App {
  folders: AppFolders
  page: Page
  /** The page's own `hostApi`. Subscriptions take a function, which can't cross: use `page.evaluate` for those. */
  hostApi: HostApi
  process: ChildProcess
  exited: Promise<ExitState>
  /** What the main process has printed so far. */
  output(): string
  /** Waits until the main process has printed the text. */
  printed(text: string): Promise<void>
  /** Closes the window as the window system does: the application may refuse. */
  closeWindow(): Promise<void>
  /** Starts the application a second time, as a second click on its icon does. */
  startAgain(): MainProcess
  /** Ends the application, lets a test look at its folders, and starts it in them again. */
  restart(between?: () => Promise<void> | void): Promise<App>
  /** Ends the application, as the system does, unless it has ended by itself, and removes its folders. */
  stop(): Promise<void>
}

/** Those that run now. */
export const openApps = new Set<Pick<App, 'page' | 'output'>>()

export async function startApp({ env = {}, fresh = false, prepare, runner }: AppOptions = {}): Promise<App> {
  const folders = await createFolders()
  try {
    await prepare?.(folders)
    if (!fresh) await finishSetup(folders)
    return await openApp(folders, () => startMain(folders, env, dist, runner))
  } catch (error) {
    await removeFolders(folders)
    throw error
  }
}

async function openApp(folders: AppFolders, start: () => MainProcess): Promise<App> {
  await rm(portFile(browserProfile(folders)), { force: true })
  const main = start()
  const startedAgain: MainProcess[] = []
  const deadline = setTimeout(() => main.process.kill('SIGKILL'), START_TIMEOUT_MS)
  try {
    // Under Shared Use a first browser gives way to one without a way out; only from here on it is the window's own.
    await main.printed('startup step: initializing event handlers')
    const browser = await connect(folders, main.process)
    const page = await findWindow(browser)
    const shown = { page, output: main.output }
    openApps.add(shown)

    async function end() {
      openApps.delete(shown)
      const endedBefore = hasEnded(main.process)
      const [{ code, signal }] = await Promise.all([main, ...startedAgain].map(endMain))
      await browser.close()
      if (code !== 0 && !endedBefore) throw new Error(`The application ended with ${signal ?? code}:\n${main.output()}`)
    }

    return {
      ...main,
      folders,
      page,
      hostApi: remoteHostApi(page),
      async closeWindow() {
        const session = await page.context().newCDPSession(page)
        await session.send('Page.close')
      },
      startAgain() {
        const next = start()
        startedAgain.push(next)
        return next
      },
      async restart(between) {
        await end()
        await between?.()
        return openApp(folders, start)
      },
      stop: () => end().finally(() => removeFolders(folders)),
    }
  } catch (error) {
    main.process.kill('SIGKILL')
    await main.exited
    throw new Error(`The application did not start:\n${main.output()}`, { cause: error })
  } finally {
    clearTimeout(deadline)
  }
}

async function endMain({ process: main, exited }: MainProcess): Promise<ExitState> {
  main.kill('SIGTERM')
  const deadline = setTimeout(() => main.kill('SIGKILL'), STOP_TIMEOUT_MS)
  const state = await exited
  clearTimeout(deadline)
  return state
}

export async function createFolders(): Promise<AppFolders> {
  const home = await mkdtemp(join(tmpdir(), 'zembrix-e2e-'))
  const userData = join(home, 'Zembrix')
  const resources = join(home, 'install', 'resources')
  // Not a copy of release/resources: whoever has started the application here has settings and models in it.
  await copyShippedResources(repository, resources)
  const temporary = join(home, 'tmp')
  await mkdir(temporary)
  return { home, userData, media: join(userData, 'media'), games: join(userData, 'games'), resources, temporary }
}

/** Also while the last processes of a killed application still write there. */
async function removeFolders({ home }: AppFolders): Promise<void> {
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
}

/** What set-up leaves behind: a product mode, and the required service in an environment of its own. */
export async function finishSetup({ resources }: AppFolders): Promise<void> {
  const file = join(resources, 'settings.json')
  const settings = JSON.parse(await readFile(file, 'utf8').catch(() => '{}'))
  await writeFile(file, JSON.stringify({ productMode: 'studio', ...settings }))
  await promisify(execFile)('python3', ['-m', 'venv', '--without-pip', join(resources, 'service', '.venv')])
}

export type MainProcess = ReturnType<typeof startMain>

export function startMain(folders: AppFolders, env: Record<string, string> = {}, build = dist, runner: string[] = []) {
  const [program, ...args] = [...runner, ...applicationCommand(build)]
  const child = spawn(program, args, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      PATH: process.env.PATH,
      LANG: 'en_US.UTF-8',
      NODE_NO_WARNINGS: '1',
      HOME: folders.home,
      XDG_CONFIG_HOME: join(folders.home, '.config'),
      XDG_DATA_HOME: join(folders.home, '.local', 'share'),
      XDG_CACHE_HOME: join(folders.home, '.cache'),
      XDG_RUNTIME_DIR: folders.home,
      TMPDIR: folders.temporary,
      ZMBX_PACKAGED: '1',
      ZMBX_DEBUGGING_PORT: '0',
      ZMBX_RESOURCES_PATH: folders.resources,
      ...env,
    },
  })
  let text = ''
  const keep = (part: string) => {
    text += part
  }
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', keep)
  const exited = new Promise<ExitState>((resolve) => child.on('close', (code, signal) => resolve({ code, signal })))
  // A test that ends early doesn't leave the application behind, which takes its servers along.
  const endWithTest = () => void child.kill('SIGTERM')
  process.once('exit', endWithTest)
  void exited.then(() => process.off('exit', endWithTest))
  return {
    process: child,
    exited,
    output: () => text,
    async printed(expected: string) {
      while (!text.includes(expected)) {
        if (hasEnded(child)) throw new Error(`The application ended without printing "${expected}":\n${text}`)
        await delay(20)
      }
    },
  }
}

function hasEnded({ exitCode, signalCode }: ChildProcess): boolean {
  return exitCode !== null || signalCode !== null
}

async function connect(folders: AppFolders, main: ChildProcess): Promise<Browser> {
  for (;;) {
    try {
      return await connectToBrowser(browserProfile(folders))
    } catch (error) {
      if (hasEnded(main)) throw error
      await delay(50)
    }
  }
}

/** The browser has taken a free port and written it down: one that a test chose could be gone before the browser starts. */
export async function connectToBrowser(profile: string): Promise<Browser> {
  const [port] = (await readFile(portFile(profile), 'utf8')).split('\n')
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { isLocal: true })
}

/** The window's page once it is there. Who connects while a page has just crashed never sees the one that follows. */
export async function findPageAnew(folders: AppFolders): Promise<Page> {
  for (;;) {
    const browser = await connectToBrowser(browserProfile(folders)).catch(() => undefined)
    const page = browser?.contexts()[0]?.pages()[0]
    if (page) return page
    await browser?.close()
    await delay(50)
  }
}

export function browserProfile({ home }: AppFolders): string {
  return join(home, '.config', 'zembrix', 'browser')
}

function portFile(profile: string): string {
  return join(profile, 'DevToolsActivePort')
}

async function findWindow(browser: Browser): Promise<Page> {
  const [context] = browser.contexts()
  let page: Page | undefined
  while (!(page = context.pages().find((open) => open.url() === DOCUMENT))) {
    if (!browser.isConnected()) throw new Error('The browser ended before the window had loaded its document')
    await delay(20)
  }
  await page.waitForLoadState()
  // The application answers the browser's question before a page unloads; without a listener, it is answered here.
  page.on('dialog', () => {})
  return page
}

interface Members {
  (...args: unknown[]): unknown
  [name: string]: Members
}

/** Collects the names down to a member, then calls that member in the page. */
export function remoteHostApi(page: Page, path: string[] = []): HostApi {
  function call(...args: unknown[]) {
    const answer = page.evaluate(
      ([names, values]) => {
        const { hostApi } = globalThis as unknown as { hostApi: Members }
        return names.reduce((group, name) => group[name], hostApi)(...values)
      },
      [path, args] as const,
    )
    // Nobody awaits what is only sent, and the page may end with it.
    answer.catch(() => {})
    return answer
  }
  return new Proxy(call, {
    get: (target, name) =>
      typeof name === 'string' && name !== 'then' ? remoteHostApi(page, [...path, name]) : Reflect.get(target, name),
  }) as unknown as HostApi
}
