import type { Page } from 'playwright-core'

/** In the open mask editor, the whole stroke by keyboard: from the middle 20 steps of a pixel to the right. */
export async function paintOver(page: Page): Promise<void> {
  await page.getByRole('application').focus()
  await page.keyboard.down(' ')
  for (let step = 0; step < 20; step += 1) await page.keyboard.press('Shift+ArrowRight')
  await page.keyboard.up(' ')
  await page.getByRole('button', { name: 'Done', exact: true }).click()
}
