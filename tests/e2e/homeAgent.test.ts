/** Somebody with a phone asks this computer: the real application, the real service, and its page in a browser of its own. */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findFreePort } from '../../src/main/adapters/install/freePort.ts'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App, type AppFolders } from './app.ts'

const PASSWORD = 'kettle-moss'

let app: App
let browser: Browser
let phone: Page
let port: number

beforeAll(async () => {
  port = await findFreePort(42000, 43000)
  app = await startApp({
    async prepare({ resources }: AppFolders) {
      await installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 20 })
      await promisify(execFile)('python3', ['-m', 'venv', '--without-pip', join(resources, 'home-agent', '.venv')])
    },
  })
  browser = await chromium.launch({ executablePath: findBrowser()! })
  phone = await browser.newPage({ viewport: { width: 390, height: 844 }, deviceScaleFactor: 2, hasTouch: true })
})
afterAll(async () => {
  await browser?.close()
  await app?.stop()
})

test('a question from the page on the home network is answered by the model, while it is written', async () => {
  const { channel } = app.hostApi.homeAgent
  await expect
    .poll(
      async () =>
        (await app.hostApi.getServices()).find(({ serviceName }) => serviceName === 'home-agent-backend')?.status,
    )
    .toBe('running')
  // This machine may have no key ring.
  await app.hostApi.safeStorage.enablePlainTextEncryption()
  const config = { password: PASSWORD, port: String(port), allowLan: 'false', sessionId: 'local' }
  expect(await channel.saveConfig('local-web', config)).toEqual({ success: true })
  expect(await channel.test('local-web')).toEqual({ success: true })
  await channel.savePrefs('local-web', { verified: true, enabled: true })
  await app.page.reload()

  await phone.goto(`http://127.0.0.1:${port}/`)
  await phone.getByLabel('Chat password').fill(PASSWORD)
  await phone.getByRole('button', { name: 'Sign in' }).click()
  await phone.getByLabel('Message').fill('What can I cook with leeks?')
  await phone.getByRole('button', { name: 'Send', exact: true }).click()
  const answer = phone.locator('article:not(.mine)', { hasText: 'You said: What can I cook with leeks?' })
  await answer.waitFor({ timeout: 30_000 })
})
