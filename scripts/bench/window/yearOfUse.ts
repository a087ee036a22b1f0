/**
 * The application after a year of heavy use, which heavyHome.ts makes up. What counts is the longest time in which the
 * window can't answer, and that a long day's talk doesn't slow it down.
 */
import type { Page } from 'playwright-core'
import { startApp, type App } from '../../../tests/e2e/app.ts'
import type { BenchRow } from '../../bench.ts'
import { amount, median, ms } from '../measure.ts'
import { fillHeavyHome } from './heavyHome.ts'
import { memoryAtRest } from './memoryAtRest.ts'

const STARTS = amount(5, 1)
const TURNS = amount(300, 5)
const FELT = 'felt above 100 ms'

/**
 * Written by hand for the calls below. The compiler doesn't compare it with the real stores, so a
 * renamed member shows up when the benchmark runs.
 */
interface Stores {
  prompt: { submitPrompt(text: string): void }
  textInference: { ragList: { hash: string }[]; deleteFile(hash: string): void }
  openAiCompatibleChat: { processing: boolean; messages: { role: string; parts: { text: string }[] }[] }
}

/** What the measuring code finds in the page; both are put there by `prepare`. */
declare function store<Name extends keyof Stores>(name: Name): Stores[Name]
/**
 * The observer in `prepare` adds to this array and longestFreeze empties it. Both must keep to the
 * same array.
 */
declare const freezes: number[]

export async function bench(): Promise<BenchRow[]> {
  const used = await startApp({ prepare: fillHeavyHome })
  // Measuring restarts the application, so from here on the returned `app` counts, and not `used`.
  const { app, opening } = await benchOpening(used)
  try {
    const fresh = await startApp()
    const empty = await benchOpening(fresh)
    // The empty application is stopped before any freeze is measured, so it takes no time from the
    // other.
    await empty.app.stop()
    // Comes after the last restart, since a new page would have neither `store` nor `freezes`.
    await prepare(app.page)
    // The rows are measured in the order in which they stand, in one page: the talk happens after
    // the scrolling and the removal, and memory is read last.
    return [
      {
        name: 'window open, with 3,000 conversations',
        value: `${opening.toFixed(0)} ms`,
        reference: `${empty.opening.toFixed(0)} ms with none`,
      },
      { name: 'longest freeze on the way down the history', value: ms(await scrollHistory(app.page)), reference: FELT },
      {
        name: 'the same after one of 200 documents is removed',
        value: ms(await removeDocument(app.page)),
        reference: FELT,
      },
      { name: `the same in ${TURNS} turns of one conversation`, value: ms(await talk(app.page)), reference: FELT },
      ...(await benchMemory(app)),
    ]
  } finally {
    await app.stop()
  }
}

async function benchOpening(started: App): Promise<{ app: App; opening: number }> {
  let app = started
  const times: number[] = []
  for (let start = 0; start < STARTS; start += 1) {
    // Each timed start is a restart, so the start that first set up the folders is not among the
    // figures.
    app = await app.restart()
    await app.page.locator('main.view').waitFor()
    times.push(await app.page.evaluate(() => performance.getEntriesByName('window-open')[0]!.startTime))
  }
  return { app, opening: median(times) }
}

/** Once the user has paused. */
async function benchMemory(app: App): Promise<BenchRow[]> {
  const { page, main } = await memoryAtRest(app)
  return [
    { name: 'memory of the page after it', value: page, reference: 'at most 400 MB' },
    { name: 'memory of the main process', value: main, reference: 'at most 150 MB' },
  ]
}

async function prepare(page: Page): Promise<void> {
  await page.evaluate(() => {
    const root = document.querySelector('#app') as unknown as {
      __vue_app__: { config: { globalProperties: { $pinia: { _s: Map<string, unknown> } } } }
    }
    // Pinia keeps its stores in this internal map, by name. The page exports none of them, so the
    // way leads through the mounted Vue application.
    const { _s: stores } = root.__vue_app__.config.globalProperties.$pinia
    const found: number[] = []
    // Browsers report a task as long from 50 ms on. Shorter ones leave no entry, and a run without
    // any gives 0.
    new PerformanceObserver((list) => found.push(...list.getEntries().map(({ duration }) => duration))).observe({
      type: 'longtask',
    })
    Object.assign(globalThis, { store: (name: string) => stores.get(name), freezes: found })
  })
  // removeDocument needs the list of documents, which may still be empty when the window opens.
  await page.waitForFunction(() => store('textInference').ragList.length > 0)
}

/** The longest since the last call. */
async function longestFreeze(page: Page): Promise<number> {
  // The observer is told of a task some time after it ended; the pause lets late entries arrive.
  await page.waitForTimeout(1000)
  // splice(0) returns the entries and empties the array: after 120 and 80 the result is 120, and
  // the next call starts afresh. The leading 0 keeps an empty list from giving -Infinity.
  return page.evaluate(() => Math.max(0, ...freezes.splice(0)))
}

async function scrollHistory(page: Page): Promise<number> {
  await page.locator('#show-history-button').click()
  await page.locator('#history-panel .entry').first().hover()
  // The result is dropped on purpose: what opening the panel cost doesn't belong to the scrolling.
  await longestFreeze(page)
  // 150 turns of the wheel by 700 px ask for 105,000 px in all, one about every 16 ms.
  for (let step = 0; step < 150; step += 1) {
    await page.mouse.wheel(0, 700)
    await page.waitForTimeout(16)
  }
  const longest = await longestFreeze(page)
  await page.locator('#show-history-button').click()
  return longest
}

async function removeDocument(page: Page): Promise<number> {
  await longestFreeze(page)
  // Takes the sixth document, so the list must hold at least six.
  await page.evaluate(() => store('textInference').deleteFile(store('textInference').ragList[5]!.hash))
  await page.waitForTimeout(2000)
  return longestFreeze(page)
}

async function talk(page: Page): Promise<number> {
  // One turn goes ahead uncounted, and its freezes are cleared, so the first message's share stays
  // out.
  await takeTurn(page, 0)
  await longestFreeze(page)
  for (let turn = 1; turn <= TURNS; turn += 1) await takeTurn(page, turn)
  return longestFreeze(page)
}

/**
 * The turn number makes each question different, which isAnswered relies on to tell this turn from
 * the last.
 */
function takeTurn(page: Page, turn: number): Promise<void> {
  // The fake model takes what stands without spaces for one token: the talk must fit into its context.
  const question = `!say ${turn} ${'Words/that/**matter**/about/`it`./'.repeat(60)}`
  return page.evaluate(async (text) => {
    const chat = store('openAiCompatibleChat')
    // Right after sending, the previous answer may still be the last message. So the message
    // before the answer must be this question, and processing must be over.
    const isAnswered = () =>
      !chat.processing &&
      chat.messages?.at(-1)?.role === 'assistant' &&
      chat.messages.at(-2)?.parts.at(-1)?.text === text
    store('prompt').submitPrompt(text)
    while (!isAnswered()) await new Promise((resolve) => setTimeout(resolve, 5))
  }, question)
}
