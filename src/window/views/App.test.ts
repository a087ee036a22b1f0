/*
 * Mounts the whole window and checks its title bar, its panels and what becomes of messages from
 * the main process. Before each test a new fake host and new stores are put in place, since `App`
 * finds both as globals when it is mounted. Tests then set store state, press buttons or push
 * through `host`, let Vue render, and read the page, the stores or `host.calls`. Setting
 * `loadingState` by hand replaces the start of the backends.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SharedUseOptionsSchema } from '../../common/types/settings.ts'
import { useGlobalSetup } from '../store/globalSetup.ts'
import { useDemoMode } from '../store/sharedUse/demoMode.ts'
import { toast } from '../store/toast.ts'
import { useUIStore } from '../store/ui.ts'
import { fakeHostApi, kernelSnapshot, type FakeHostApi } from '../testing/hostApi.ts'
import { pretend } from '../testing/standIns.ts'
import App from './App.vue'

let host: FakeHostApi

beforeEach(() => {
  // The callback is dropped, so work put off until the window is idle doesn't run during a test.
  vi.stubGlobal('requestIdleCallback', () => {})
  vi.stubGlobal('envVars', {
    productVersion: '1.4.0',
    gitTag: 'v1.4.0',
    gitCommit: '',
    debugToolsEnabled: false,
    platformTitle: 'for Linux',
  })
  // Keeps the output quiet, and makes `console.error` a spy whose calls the last test reads.
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // Channels that aren't listed reject with their name, so a new request made at mounting may need
  // an answer here.
  host = fakeHostApi({
    'kernel:getSnapshot': () => kernelSnapshot(),
    reloadPresets: () => [],
    loadUserPresets: () => [],
  })
  setActivePinia(createPinia())
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/**
 * Labels in the order of the page, so the comparisons also check the order of the buttons.
 */
const names = (app: ReturnType<typeof mount>) =>
  app.findAll('header button').map((button) => button.attributes('aria-label'))

test('the title bar is there in every state, so that the window can always be closed', async () => {
  const app = mount(App)
  const setup = useGlobalSetup()
  // Read before anything has been flushed, so this is the first state. `App Settings` is missing
  // here and comes once `loadingState` is `running`.
  expect([app.text(), names(app)]).toEqual([
    expect.stringContaining('Checking the backends'),
    ['Developer tools', 'Minimize', 'Full screen', 'Close'],
  ])

  setup.errorMessage = 'The disk is full.'
  setup.loadingState = 'failed'
  await flushPromises()
  expect(app.get('main').text()).toContain('The disk is full.')
  await app.get('[aria-label="Close"]').trigger('click')
  expect(host.calls).toContainEqual(['lifecycle:requestClose'])

  setup.loadingState = 'running'
  await flushPromises()
  expect(names(app)).toContain('App Settings')
  app.unmount()
})

test('panels take each other’s place, and none opens unseen behind the library', async () => {
  const app = mount(App)
  useGlobalSetup().loadingState = 'running'
  await flushPromises()
  const press = (name: string) => app.get(`header [aria-label="${name}"]`).trigger('click')
  const pressed = () => app.findAll('header [aria-pressed="true"]').map((button) => button.attributes('aria-label'))
  const seen = []
  for (const name of ['App Settings', 'History', 'Models', 'History', 'Models', 'App Settings']) {
    await press(name)
    seen.push(pressed())
  }
  // Each press leaves exactly one button pressed, also when changing between the library and a
  // side panel in both directions.
  expect(seen).toEqual([['App Settings'], ['History'], ['Models'], ['History'], ['Models'], ['App Settings']])

  // `App Settings` is still open from the loop. When the first-time help answers `true`, another
  // press leaves the panel open.
  pretend(useDemoMode(), { triggerFirstTimeHelp: () => true })
  await press('App Settings')
  expect(pressed()).toEqual(['App Settings'])
  app.unmount()
})

test('in a narrow window one panel is open at a time', async () => {
  // Stands for the narrow window, as the test page has no layout. It sits on the document, which
  // all tests here share and `afterEach` doesn't clean, so it must be removed again.
  document.documentElement.style.setProperty('--panels-open', 'one')
  const app = mount(App)
  const ui = useUIStore()
  const panels = ['showHistory', 'showAppSettings', 'showSettings'] as const
  // `showSettings` comes back between the others, so each of them is seen both closing it and
  // being closed by it.
  for (const opened of ['showSettings', 'showHistory', 'showSettings', 'showAppSettings', 'showSettings'] as const) {
    ui[opened] = true
    await flushPromises()
    expect(panels.filter((panel) => ui[panel])).toEqual([opened])
  }
  // Both were opened while there was room.
  document.documentElement.style.removeProperty('--panels-open')
  // `showSettings` is still open from the loop, so two panels are open now.
  ui.showHistory = true
  await flushPromises()
  document.documentElement.style.setProperty('--panels-open', 'one')
  // Nothing is flushed before the check, so the surplus panel must close while the event is
  // handled. History stays, being the one opened last.
  dispatchEvent(new Event('resize'))
  expect(panels.filter((panel) => ui[panel])).toEqual(['showHistory'])
  document.documentElement.style.removeProperty('--panels-open')
  app.unmount()
})

test('a kiosk window can neither be put away nor leave full screen', () => {
  vi.stubGlobal(
    '__ZMBX_SHARED_USE__',
    SharedUseOptionsSchema.parse({ demoModeKiosk: true, demoModeLockSettings: false }),
  )
  const app = mount(App)
  // Compared with the first test, `Minimize` and `Full screen` are gone, while `Close` stays.
  expect(names(app)).toEqual(['Developer tools', 'Close'])
  app.unmount()
})

test('what the main process says is shown, and its log lines stand in the console', () => {
  const app = mount(App)
  // Both return a handle with `hide`, for callers that keep it to take the toast away.
  const shown = [vi.spyOn(toast, 'warning'), vi.spyOn(toast, 'show')].map((spy) =>
    spy.mockImplementation(() => ({ hide: () => {} })),
  )
  host.push('show-toast', { type: 'warning', message: 'Low memory' })
  host.push('show-toast', { type: 'other', message: 'Done' })
  host.push('debugLog', { level: 'error', source: 'ai-backend', message: 'broken' })
  // Expected to be left out: of the two log lines just `broken` reaches the console.
  host.push('debugLog', { level: 'error', source: 'ai-backend', message: 'onednn_verbose,exec' })
  expect(shown.map((spy) => spy.mock.calls)).toEqual([[['Low memory', { duration: 10_000 }]], [['Done']]])
  // Other errors may land in the same spy, so just the lines that name the service are compared.
  expect(vi.mocked(console.error).mock.calls.filter(([line]) => String(line).includes('ai-backend'))).toEqual([
    ['[ai-backend] broken'],
  ])
  app.unmount()
})
