/**
 * A failure that comes once in a hundred runs can't be looked at later. So each tells what the windows showed and what their
 * applications said last, unless the test itself has ended them by then.
 */
import { afterEach } from 'vitest'
import { openApps } from './e2e/app.ts'

const LAST_WORDS = 3000

afterEach(async ({ task }) => {
  if (task.result?.state !== 'fail') return
  for (const { page, output } of openApps) {
    const shown = await page.locator('body').ariaSnapshot({ timeout: 5000 }).catch(String)
    console.log(`The window showed:\n${shown}\n\nThe application said last:\n${output().slice(-LAST_WORDS)}`)
  }
})
