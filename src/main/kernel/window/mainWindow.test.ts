/*
 * Runs the window's wiring against a fake window that only records: `open` passes it to
 * `createMainWindow`, which hands over its navigation handler and event listeners, and `tell` then
 * plays the events of a real window. What the code does in response lands in counters and lists
 * that `beforeEach` resets, so no test sees the results of another. Time is faked, so delays pass
 * only when a test advances them, and `open` has to come before `tell`.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ShellWindow } from '../../../shell/types.ts'
import { followLanguage, userTexts } from '../userTexts.ts'
import { createMainWindow, fitToScreen } from './mainWindow.ts'

type Listener = (event: never) => void

let listeners: { name: string; listener: Listener }[]
let mayNavigate: Parameters<ShellWindow['setNavigationHandler']>[0]
let opened: string[]
let toolsOpened: number
let stored: unknown
let errorBoxes: string[][]
let reloads: number
let pressed: string
let quits: number

async function open(isDevelopment = false) {
  // Stays crashed even after a reload, because `revive` does nothing for a window whose
  // `isCrashed` is false, and the second crash needs reviving too.
  const window = {
    destroyed: false,
    isCrashed: true,
    push: () => {},
    reload: async () => {
      reloads += 1
    },
    on: (name: string, listener: Listener) => void listeners.push({ name, listener }),
    setCloseHandler: () => {},
    setNavigationHandler: (handler: typeof mayNavigate) => {
      mayNavigate = handler
    },
    openDeveloperTools: async () => {
      toolsOpened += 1
    },
  }
  await createMainWindow({
    createShellWindow: async () => window as unknown as ShellWindow,
    icon: '',
    documentUrl: 'https://zembrix.localhost/',
    onCreated: () => {},
    mayClose: () => true,
    isDevelopment,
    readDeveloperSettings: async () => stored,
    openExternal: (url) => void opened.push(url),
    showCrash(...texts) {
      errorBoxes.push(texts)
      // Nobody reads it.
      return new Promise(() => {})
    },
    // The answer is found by its label, so it holds whatever order the buttons have; a label in
    // the wrong language gives -1, which counts as not quitting.
    showMessageBox: async ({ buttons = [] }) => ({ response: buttons.indexOf(pressed), checkboxChecked: false }),
    quit: () => {
      quits += 1
    },
  })
}
// They are read at their first use.
beforeAll(async () => void (await userTexts()))

const tell = (name: string, event?: unknown) => {
  for (const heard of listeners) if (heard.name === name) heard.listener(event as never)
}

beforeEach(() => {
  followLanguage(async () => undefined)
  vi.useFakeTimers()
  listeners = []
  opened = []
  errorBoxes = []
  toolsOpened = 0
  quits = 0
  reloads = 0
  stored = undefined
})

const link = { newWindow: true }
const navigation = { newWindow: false }
test.each([
  ['https://zembrix.localhost/?page=2#top', navigation, 'allow', false],
  ['https://zembrix.localhost/README.md', navigation, 'refuse', false],
  ['https://zembrix.localhost/README.md', link, 'refuse', false],
  ['https://media.zembrix.localhost/media/a.png', link, 'refuse', false],
  ['http://127.0.0.1:4000/preview', navigation, 'refuse', true],
  ['file:///home/user/dropped.txt', navigation, 'refuse', false],
  ['https://example.org/', link, 'refuse', true],
  ['http://localhost:8188/', link, 'refuse', true],
  ['http://192.168.0.7/', link, 'refuse', false],
  ['http://localhost.example.org/', link, 'refuse', true],
])('%s, asked for as %o: %s, opened outside: %s', async (url, how, answer, outside) => {
  await open()

  expect([mayNavigate({ url, ...how }), opened]).toEqual([answer, outside ? [url] : []])
})

test.each([
  [undefined, false, 0],
  [undefined, true, 1],
  [{ openDevConsoleOnStartup: false }, true, 0],
  [{ openDevConsoleOnStartup: true }, false, 1],
])('with %j stored and development: %s, developer tools open %s times', async (settings, isDevelopment, times) => {
  stored = settings
  await open(isDevelopment)
  tell('loaded')
  // The developer settings are read only when this delay ends, 500 ms after `loaded`; a stored
  // boolean then wins over the development flag, in either direction.
  await vi.advanceTimersByTimeAsync(500)

  expect(toolsOpened).toBe(times)
})

test.each<[string, { isMinimized?: boolean; isFullScreen?: boolean }, unknown[]]>([
  ['an open window covers the new screen', {}, [{ x: 0, y: 0, width: 800, height: 600 }]],
  ['a minimised one stays out of the way', { isMinimized: true }, []],
  ['one that fills the screen, as a station does, is not let out of that', { isFullScreen: true }, []],
])('when the screens change, %s', async (_name, { isMinimized = false, isFullScreen = false }, expected) => {
  const heard: unknown[] = []
  const moved: unknown[] = []
  const window = {
    destroyed: false,
    isMinimized: async () => isMinimized,
    isFullScreen: async () => isFullScreen,
    push: (...message: unknown[]) => void heard.push(message),
    setBounds: async (bounds: unknown) => void moved.push(bounds),
  }
  const area = { width: 800, height: 600 }
  await fitToScreen(window as unknown as ShellWindow, area)

  // The page hears of the new area in each case; only the move is skipped.
  expect([heard, moved]).toEqual([[['display-metrics-changed', area]], expected])
})

test.each([
  [undefined, 'Wait', 'Quit'],
  ['de' as const, 'Warten', 'Beenden'],
])('whose window hangs can wait for it or quit, in the chosen language: %s', async (language, wait, quit) => {
  followLanguage(async () => language)
  await open()
  // Wait comes first: if the flag against double questions stayed set after it, the second hang
  // would ask nothing and `quits` would remain 0.
  for (pressed of [wait, quit]) {
    tell('unresponsive')
    await vi.advanceTimersByTimeAsync(0)
    expect(quits).toBe(pressed === quit ? 1 : 0)
  }
})

test('a page that crashes comes back before its reason is read, which is told once; the next time it waits a minute', async () => {
  await open()
  const reloadsAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    return reloads
  }
  const crash = () => tell('crashed', { reason: 'oom', exitCode: 5 })
  crash()
  const first = await reloadsAfter(0)
  await vi.advanceTimersByTimeAsync(5000)
  // The page was revived 5 s ago, so 60 - 5 = 55 s remain: nothing happens in the first 50 s, and
  // the second reload falls within the next 10 s.
  crash()
  expect([first, await reloadsAfter(50_000), await reloadsAfter(10_000)]).toEqual([1, 1, 2])
  // The first box is never dismissed, so the second crash shows none.
  expect(errorBoxes).toEqual([['Zembrix — Renderer Crashed', expect.stringContaining('Reason: oom\nExit code: 5')]])
})
