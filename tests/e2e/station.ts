/** The ways into and out of a station for visitors. */
import type { Page } from 'playwright-core'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Settles when the window has loaded anew. */
export async function newDocument(page: Page, change: () => Promise<unknown>): Promise<void> {
  const loaded = page.waitForEvent('load')
  await change()
  await loaded
  await page.getByRole('textbox', { name: 'Prompt' }).waitFor()
}

/** App Settings are open. */
export async function enterStation(page: Page): Promise<void> {
  await button(page, 'Enter').click()
  await newDocument(page, () => button(page, 'Enter Shared Use Mode').click())
  await leaveTour(page)
}

/** Each document of a station begins with the tour. */
export async function leaveTour(page: Page): Promise<void> {
  await page
    .getByRole('dialog', { name: 'Welcome to Dravix Zembrix!' })
    .getByRole('button', { name: 'Close the tour' })
    .click()
}

/** Answers where the Admin Passcode is typed. */
export async function askToLeaveStation(page: Page) {
  await button(page, 'App Settings').click()
  // On a station the first click only explains the button.
  await page.getByRole('dialog', { name: 'App Settings' }).getByRole('button', { name: 'Got it!' }).click()
  await button(page, 'App Settings').click()
  await button(page, 'Leave').click()
  return page.getByRole('textbox', { name: 'Admin Passcode' })
}
