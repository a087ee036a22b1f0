/*
 * Opens the main window on a fake shell window and checks three things: where addresses may lead,
 * when the developer tools open, and what a crash shows. `open` captures the handlers that
 * `createMainWindow` installs. The tests then call these themselves, as the shell would, and read
 * the effects from the shared variables.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ShellWindow } from '../../shell/types.ts'
import { createMainWindow } from './mainWindow.ts'

type Listener = (event: never) => void

let listeners: Map<string, Listener>
let mayNavigate: Parameters<ShellWindow['setNavigationHandler']>[0]
let opened: string[]
let toolsOpened: number
let stored: unknown
let errorBox: string[]

async function open(isDevelopment = false) {
  const window = {
    destroyed: false,
    push: () => {},
    on: (name: string, listener: Listener) => void listeners.set(name, listener),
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
    showErrorBox: async (...texts) => {
      errorBox = texts
    },
  })
}
/**
 * Plays an event of the window by calling the listener registered under that name; without one,
 * nothing happens.
 */
const tell = (name: string, event?: unknown) => listeners.get(name)?.(event as never)

beforeEach(() => {
  vi.useFakeTimers()
  listeners = new Map()
  opened = []
  toolsOpened = 0
  stored = undefined
})

const link = { newWindow: true }
const navigation = { newWindow: false }
// The page's own address may load in the window, with query and fragment. The others are refused,
// and some of them open outside instead. `localhost.example.org` merely begins like a local host
// and goes nowhere, just like the file and the address in the private network.
test.each([
  ['https://zembrix.localhost/?page=2#top', navigation, 'allow', false],
  ['http://127.0.0.1:4000/preview', navigation, 'refuse', true],
  ['file:///home/user/dropped.txt', navigation, 'refuse', false],
  ['https://example.org/', link, 'refuse', true],
  ['http://localhost:8188/', link, 'refuse', true],
  ['http://192.168.0.7/', link, 'refuse', false],
  ['http://localhost.example.org/', link, 'refuse', false],
])('%s, asked for as %o: %s, opened outside: %s', async (url, how, answer, outside) => {
  await open()

  // The handler runs before the array is compared, and `opened` is the same array that it pushes
  // to, so its effect is included.
  expect([mayNavigate({ url, ...how }), opened]).toEqual([answer, outside ? [url] : []])
})

// A stored choice wins in both directions; with nothing stored, development decides.
test.each([
  [undefined, false, 0],
  [undefined, true, 1],
  [{ openDevConsoleOnStartup: false }, true, 0],
  [{ openDevConsoleOnStartup: true }, false, 1],
])('with %j stored and development: %s, developer tools open %s times', async (settings, isDevelopment, times) => {
  stored = settings
  await open(isDevelopment)
  tell('loaded')
  // Gives an opening that comes with a delay 500 ms of fake time, and lets pending promises
  // settle.
  await vi.advanceTimersByTimeAsync(500)

  expect(toolsOpened).toBe(times)
})

test('a crash is shown with its reason', async () => {
  await open()
  tell('crashed', { reason: 'oom', exitCode: 5 })

  // The title must match exactly, while the message may hold more text around the reason and the
  // code.
  expect(errorBox).toEqual(['Zembrix — Renderer Crashed', expect.stringContaining('Reason: oom\nExit code: 5')])
})
