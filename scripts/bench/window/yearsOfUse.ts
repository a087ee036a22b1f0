/** Whether the application is after years of heavy use as it was in the first months. */
import type { Page } from 'playwright-core'
import { startApp } from '../../../tests/e2e/app.ts'
import { ask } from '../../../tests/e2e/prompt.ts'
import type { BenchRow } from '../../bench.ts'
import { amount, ms } from '../measure.ts'
import { fillHeavyHome } from './heavyHome.ts'
import { memoryAtRest } from './memoryAtRest.ts'

/**
 * Cut from the front, so a shorter run keeps the shortest times of use.
 */
const YEARS = [0.5, 1, 2, 4].slice(0, amount(4, 1))

export async function bench(): Promise<BenchRow[]> {
  const rows: BenchRow[] = []
  // One after the other, so that two applications don't compete for the machine.
  for (const years of YEARS) rows.push(...(await benchYears(years)))
  return rows
}

async function benchYears(years: number): Promise<BenchRow[]> {
  const first = await startApp({ prepare: (folders) => fillHeavyHome(folders, years) })
  // The first start sets up what the later ones find.
  await untilHistoryIsComplete(first.page)
  const app = await first.restart()
  try {
    // Asked straight after the restart, before anything waits for the history: the other order
    // would hide what loading does to the first answer.
    const answered = await askAtOnce(app.page)
    // Counted from the start of the page, so the time that the question took is part of it.
    const complete = await untilHistoryIsComplete(app.page)
    const memory = await memoryAtRest(app)
    const after = `after ${years} years`
    return [
      { name: `first answer, asked at once, ${after}`, value: ms(answered), reference: 'the same after any time' },
      { name: `the history is complete, ${after}`, value: ms(complete), reference: 'at most 3,000 ms' },
      { name: `memory of the page at rest, ${after}`, value: memory.page, reference: 'at most 250 MB' },
      { name: `memory of the main process, ${after}`, value: memory.main, reference: 'at most 150 MB' },
    ]
  } finally {
    await app.stop()
  }
}

async function askAtOnce(page: Page): Promise<number> {
  // This clock starts with the asking, unlike the one in untilHistoryIsComplete.
  const start = performance.now()
  await ask(page, '!say Good morning')
  // The exact match passes over the question, which has "!say" in front, and finds the answer.
  await page.getByText('Good morning', { exact: true }).last().waitFor()
  return performance.now() - start
}

/** From the start of the page. */
async function untilHistoryIsComplete(page: Page): Promise<number> {
  await page.locator('#show-history-button').click()
  // The text is meant to match no conversation, so that the search ends with the message awaited
  // below.
  await page.getByLabel('Search history').fill('nothing is called so')
  await page.getByText('Nothing matches that search.').waitFor()
  // The page's own clock starts at its navigation, so no start time has to be passed in.
  return page.evaluate(() => performance.now())
}
