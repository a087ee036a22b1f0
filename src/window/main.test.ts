/*
 * Opens the whole window against a host whose answers can be made to fail, and reads what the user
 * then sees. Importing `main.ts` is what starts it, so each test needs a fresh module registry, a
 * root element and its host in place before that import.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { freshWindow } from './testing/freshWindow.ts'
import type { Answers } from './testing/hostApi.ts'

const gone = () => Promise.reject(new Error('gone'))

beforeEach(() => {
  for (const level of ['debug', 'info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  vi.stubGlobal('envVars', {
    productVersion: '1.4.0',
    gitTag: '',
    gitCommit: '',
    platformTitle: '',
    debugToolsEnabled: false,
  })
  // Keeps the loading that waits for an idle moment from running during a test.
  vi.stubGlobal('requestIdleCallback', () => {})
  vi.resetModules()
})

async function openWindow(answers: Answers) {
  document.body.innerHTML = '<div id="app"></div>'
  freshWindow(answers)
  await import('./main.ts')
  // The import doesn't wait for the window to open, so the first button is the sign that a view is
  // mounted.
  await expect.poll(() => document.querySelector('#app button')).toBeTruthy()
  await flushPromises()
  const texts = (selector: string) => [...document.querySelectorAll(selector)].map((element) => element.textContent)
  return { buttons: texts('#app button'), toasts: texts('.zmbx-toast') }
}

test('a store that can’t be read keeps no window shut, and the user is told what is missing', async () => {
  const { buttons, toasts } = await openWindow({
    'conversations:bootstrap': gone,
    'ragDocuments:read': gone,
    'preferences:read': gone,
  })
  expect(buttons.length).toBeGreaterThan(2)
  // One toast names all three, in the order of the table in `main.ts` and not in that of the
  // failures.
  expect(toasts).toEqual([
    expect.stringMatching(/^Could not be loaded: History, Documents, Settings\. Restart Zembrix/),
  ])
})

test('a window that doesn’t know whether it is a locked station offers nothing but another try', async () => {
  const { buttons } = await openWindow({ getDemoModeSettings: gone })
  expect(buttons).toEqual(['Retry', 'Close'])
})
