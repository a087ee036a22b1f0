/** A phone on the home network: a browser of its own, with the page of the Home Agent. */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { chromium, type BrowserContextOptions, type Page } from 'playwright-core'
import { findFreePort } from '../../src/main/adapters/install/freePort.ts'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'
import type { App } from './app.ts'
import { ask, choosePreset, promptField } from './prompt.ts'

export const PASSWORD = 'kettle-moss'

export interface Phone {
  page: Page
  say(text: string): Promise<void>
  /** Until the computer has said something with these words. */
  hears(text: string | RegExp): Promise<void>
  /** Another page in the phone's browser. */
  newPage(options?: BrowserContextOptions): Promise<Page>
  close(): Promise<void>
}

/** Puts the Home Agent's service in place, as its installation does. */
export async function installHomeAgent(resources: string): Promise<void> {
  await promisify(execFile)('python3', ['-m', 'venv', '--without-pip', join(resources, 'home-agent', '.venv')])
}

export async function openChannelSetup({ page }: App, channel: string): Promise<void> {
  await page.getByRole('button', { name: 'Revisit Home Agent setup' }).click()
  await page.getByRole('button', { name: channel }).first().click()
}

/** Goes through the steps on the computer; answers where the page is. */
export async function setUpLanChat(app: App): Promise<string> {
  await openChannelSetup(app, 'LAN chat')
  const address = await startLanChat(app)
  await app.page.getByRole('button', { name: 'Done' }).click()
  return address
}

/** The same, where its steps are shown already. */
export async function startLanChat({ page }: App): Promise<string> {
  const port = await findFreePort(42000, 43000)
  await page.getByLabel('Port', { exact: true }).fill(String(port))
  await page.getByLabel('Chat password').fill(PASSWORD)
  await page.getByRole('button', { name: 'Save & start' }).click()
  // This machine may have no key ring.
  const warning = page.getByRole('button', { name: 'Confirm' })
  await warning
    .or(page.getByRole('heading', { name: 'Connected & verified' }))
    .first()
    .waitFor()
  if (await warning.isVisible()) await warning.click()
  await page.getByRole('heading', { name: 'Connected & verified' }).waitFor()
  return `http://127.0.0.1:${port}/`
}

export async function openPhone(address: string): Promise<Phone> {
  const browser = await chromium.launch({ executablePath: findBrowser()! })
  const page = await browser.newPage({ viewport: { width: 390, height: 844 }, deviceScaleFactor: 2, hasTouch: true })
  await page.goto(address)
  return {
    page,
    async say(text) {
      const field = page.getByLabel('Message')
      await field.fill(text)
      // The page may miss the computer between a look at the button and the click, which then does nothing.
      do await page.getByRole('button', { name: 'Send', exact: true }).click()
      while ((await field.inputValue()) === text)
    },
    hears: (text) => page.locator('article:not(.mine)', { hasText: text }).last().waitFor(),
    newPage: (options) => browser.newPage(options),
    close: () => browser.close(),
  }
}

export async function signIn({ page }: Phone, password = PASSWORD): Promise<void> {
  await page.getByLabel('Chat password').fill(password)
  await page.getByRole('button', { name: 'Sign in' }).click()
}

/** Has an agent that works in the folder say this to its user, wherever that is. */
export async function letAgentAsk({ page, hostApi }: App, workspace: string, question: string): Promise<void> {
  // The system's own dialog for folders is out of a test's reach.
  await hostApi.agentMode.writeWorkspaceState({ workspaceDir: workspace, lastWorkspaceByKind: { pick: workspace } })
  await page.reload()
  await promptField(page).waitFor()
  await choosePreset(page, 'Chat', 'Agent Maker')
  await page.getByRole('button', { name: 'Agent Maker Settings' }).waitFor()
  await ask(page, `!call notify_user ${JSON.stringify({ message: question })}`, '!then', '!say Asked.')
}
