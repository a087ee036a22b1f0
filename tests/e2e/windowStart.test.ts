/// <reference path="../../src/window/globals.d.ts" />
import { spawnSync } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { startApp, type App } from './app.ts'

/**
 * Every test puts its own application here, and the hook stops it after a failed test as well as a
 * passed one.
 */
let app: App
afterEach(() => app.stop())

test('the window opens although its preferences are damaged, and keeps the language that the user chooses', async () => {
  app = await startApp({
    async prepare({ userData }) {
      // writeFile makes no parent folders, so the folder has to be there first. The text that
      // follows is cut off after one word and can't be parsed as JSON.
      await mkdir(userData, { recursive: true })
      await writeFile(join(userData, 'preferences.json'), '{ damaged')
    },
  })
  const { page } = app
  await page.getByRole('button', { name: 'App Settings' }).click()
  await page.getByRole('button', { name: 'Language' }).click()
  await page.getByRole('menuitemradio', { name: '日本語' }).click()
  await page.locator('html[lang="ja"]').waitFor()
  // A reload throws away the state of the page, so the second wait shows that the language was
  // stored and not merely applied to the open document.
  await page.reload()
  await page.locator('html[lang="ja"]').waitFor()
  // Found by its id, since the English name used above need not match once the language has
  // changed.
  await page.locator('#app-settings-button').waitFor()
})

test('the first frame has the colours of the theme that was chosen', async () => {
  app = await startApp()
  const { page, hostApi } = app
  await hostApi.preferences.write('theme', { selected: 'light' })
  // Reads the HTML as it is served and not the live document, where a script could have set the
  // attribute later.
  const html = await page.evaluate(async () => (await fetch('/')).text())
  expect(html).toContain('data-theme="light"')
})

test('the browser puts no warning above the window', async () => {
  // Root's browser gets other switches. To this user, root's files are the user's own.
  const ordinaryUser = ['unshare', '--user', '--map-user=1000', '--map-group=1000']
  // A trial run with `true`. Its status is null where `unshare` doesn't exist and not 0 where it
  // is refused; the application then starts without a runner.
  const isThere = spawnSync(ordinaryUser[0], [...ordinaryUser.slice(1), 'true']).status === 0
  app = await startApp({ runner: isThere ? ordinaryUser : [] })
  // A bar above the page takes its height from innerHeight: 800 outside and 760 inside would give
  // 40.
  expect(await app.page.evaluate(() => outerHeight - innerHeight)).toBe(0)
})

test('an ephemeral Shared Use run starts locked, and what it stores is not in the place of the user', async () => {
  app = await startApp({
    async prepare({ resources }) {
      await writeFile(
        join(resources, 'settings.json'),
        JSON.stringify({ isDemoModeEnabled: true, demoModeKiosk: true }),
      )
    },
  })
  const { page } = app
  await page.getByRole('button', { name: 'Close' }).waitFor()
  expect(
    await page.evaluate(() => ({
      ephemeral: globalThis.__ZMBX_DEMO_MODE__,
      kiosk: globalThis.__ZMBX_SHARED_USE__?.demoModeKiosk,
      stored: [localStorage.getItem('locale'), sessionStorage.getItem('locale')],
    })),
  ).toEqual({ ephemeral: true, kiosk: true, stored: [null, 'en-US'] })
  // count() doesn't wait. Zero means something here because the wait for Close has shown that the
  // buttons are drawn.
  expect(await page.getByRole('button', { name: 'Minimize' }).count()).toBe(0)
})
