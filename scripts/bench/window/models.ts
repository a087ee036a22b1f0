/** How quickly the model library and the model picker answer with 2,000 models. */
import type { Page } from 'playwright-core'
import type { BenchRow } from '../../bench.ts'
import { amount } from '../measure.ts'
import { withDevWindow } from './devWindow.ts'

/**
 * Opens the library in the dev window with a set number of models and times single actions there.
 * Each action is JavaScript source that `answerTime` turns into a function inside the page; an
 * empty one, timed the same way, shows what the measuring itself costs.
 */
const MODELS = amount(2000, 50)
const TRIES = amount(9, 1)

export async function bench(): Promise<BenchRow[]> {
  return withDevWindow(async (browser, address) => {
    const page = await browser.newPage({ viewport: { width: 1440, height: 951 } })
    await page.goto(`${address}?models=${MODELS}`)
    await page.getByRole('button', { name: 'Models', exact: true }).click()
    await page.getByText('Wader-').first().waitFor()
    // Until the disk has been read.
    await page.waitForTimeout(1000)
    const idle = await answerTime(page, '() => {}')
    const row = async (name: string, act: string): Promise<BenchRow> => ({
      name: `${name}, ${MODELS} models`,
      value: `${(await answerTime(page, act)).toFixed(1)} ms`,
      reference: `${idle.toFixed(1)} ms for nothing`,
    })
    // Each `await` finishes before the next row begins, so no action is timed while another is
    // running.
    return [
      await row(
        'search the library',
        `(turn) => {
        const field = document.querySelector('input[type=search]')
        field.value = turn % 2 ? '' : 'wader-' + turn
        field.dispatchEvent(new Event('input'))
      }`,
      ),
      await row('sort it', "(turn) => document.querySelectorAll('th button')[turn % 3].click()"),
      await row('change the category', "(turn) => document.querySelectorAll('nav button')[turn % 2 ? 0 : 2].click()"),
    ]
  })
}

/** The middle one of several tries, from the event until the page is laid out anew. */
function answerTime(page: Page, act: string): Promise<number> {
  return page.evaluate(
    async ({ code, tries }) => {
      // `evaluate` takes data and no functions as arguments, so the action travels as text.
      const run = new Function(`return ${code}`)() as (turn: number) => void
      const times: number[] = []
      for (let turn = 0; turn < tries; turn += 1) {
        const start = performance.now()
        run(turn)
        // Gives updates that were put off by the action their turn before the clock stops.
        await new Promise((resolve) => setTimeout(resolve, 0))
        // Reading the height forces the layout at once, so that its cost falls within the measured
        // time.
        new Function('document.body.offsetHeight')()
        times.push(performance.now() - start)
        // Lets the page settle outside the measured time.
        await new Promise((resolve) => setTimeout(resolve, 50))
      }
      // With 9 tries this is index 4, with a single one index 0.
      return times.toSorted((a, b) => a - b)[Math.floor(tries / 2)]
    },
    { code: act, tries: TRIES },
  )
}
