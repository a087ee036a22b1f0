/** Somebody with a phone asks this computer: the real application, the real service, and its page in a browser of its own. */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findFreePort } from '../../src/main/adapters/install/freePort.ts'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startTelegram, type FakeTelegram } from '../fakes/messengers/telegram.ts'
import { startApp, type App, type AppFolders } from './app.ts'

const PASSWORD = 'kettle-moss'

let app: App
let browser: Browser
let phone: Page
let port: number
let telegram: FakeTelegram

beforeAll(async () => {
  ;[port, telegram] = await Promise.all([findFreePort(42000, 43000), startTelegram()])
  app = await startApp({
    env: { ZMBX_TELEGRAM_API: telegram.url },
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
  await telegram?.stop()
})

async function openSetup(channel: string) {
  await app.page.getByRole('button', { name: 'Revisit Home Agent setup' }).click()
  await app.page.getByRole('button', { name: channel }).first().click()
}

async function say(text: string) {
  await phone.getByLabel('Message').fill(text)
  await phone.getByRole('button', { name: 'Send', exact: true }).click()
}

const answered = (text: string) => phone.locator('article:not(.mine)', { hasText: text }).waitFor()

test('the page on the home network is set up in three steps, and a question there is answered', async () => {
  const { page } = app
  await openSetup('LAN chat')
  await page.getByLabel('Port').fill(String(port))
  await page.getByLabel('Chat password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Save & start' }).click()
  // This machine may have no key ring.
  const warning = page.getByRole('button', { name: 'Confirm' })
  await warning.or(page.getByText('Connected & verified')).first().waitFor()
  if (await warning.isVisible()) await warning.click()
  await page.getByText('Connected & verified').waitFor()
  await page.getByRole('button', { name: 'Done' }).click()

  await phone.goto(`http://127.0.0.1:${port}/`)
  await phone.getByLabel('Chat password').fill('moss-kettle')
  await phone.getByRole('button', { name: 'Sign in' }).click()
  await phone.getByText('That password is wrong.').waitFor()
  await phone.getByLabel('Chat password').fill(PASSWORD)
  await phone.getByRole('button', { name: 'Sign in' }).click()
  await say('What can I cook with leeks?')
  await answered('You said: What can I cook with leeks?')
})

test('after a restart of the application the phone goes on where it was, and what it said meanwhile is answered', async () => {
  app = await app.restart(async () => {
    await phone.getByText('No connection to your computer').waitFor()
  })
  await say('Are you back?')
  await answered('You said: Are you back?')
  expect(await phone.locator('article.mine').count()).toBe(2)
})

test('a Telegram bot is set up: its token is typed, its owner found, the connection tried', async () => {
  const { page } = app
  await openSetup('Telegram')
  await page.getByLabel('Bot token').fill(telegram.token)
  telegram.say('/start')
  await page.getByRole('button', { name: 'Detect' }).click()
  await page.getByText('Chat ID: 42').waitFor()
  await page.getByRole('button', { name: 'Send Test Message' }).click()
  await page.getByText('Connected & verified').waitFor()
  expect(telegram.shown[0]!.text).toContain('Home Agent is connected!')
  await page.getByRole('button', { name: 'Done' }).click()

  telegram.say('Where do trains go?')
  await expect.poll(() => telegram.shown.at(-1)?.text).toBe('You said: Where do trains go?')
  expect(telegram.drafts().length).toBeGreaterThan(0)
})
