/**
 * How the chat window feels while a fast model writes into a long answer, and with a long conversation: the window itself in a
 * real browser, on a main process that only pretends. Each figure stands beside an empty page's, measured in the same run.
 */
import type { Browser, CDPSession, Page } from 'playwright-core'
import type { BenchRow } from '../../bench.ts'
import { amount } from '../measure.ts'
import { withDevWindow } from './devWindow.ts'

/** Makes an answer of 60 KB with some forty blocks of code. */
const TOKENS = amount(13_500, 900)
const MESSAGES = amount(1000, 50)
/** How long one part of an answer is looked at. */
const PART_MS = amount(4000, 200)
const FRAME_MS = 1000 / 60

interface Stores {
  prompt: { submitPrompt(text: string): void }
  conversations: { activeKey: string; addNewConversation(): void }
  openAiCompatibleChat: { processing: boolean; messages: { parts: { text: string }[] }[]; stop(): void }
}

/** What the measuring code finds in the page; `store` is put there by `openWindow`. */
declare function requestAnimationFrame(callback: (time: number) => void): number
declare function store<Name extends keyof Stores>(name: Name): Stores[Name]
declare const document: {
  querySelector(selector: string): {
    __vue_app__: { config: { globalProperties: { $pinia: { _s: Map<string, unknown> } } } }
  }
}

interface Frames {
  perSecond: number
  missed: number
  blocked: number
}

export async function bench(): Promise<BenchRow[]> {
  return withDevWindow(async (browser, address) => [
    ...(await benchAnswer(browser, address)),
    ...(await benchConversation(browser, address)),
  ])
}

async function benchAnswer(browser: Browser, address: string): Promise<BenchRow[]> {
  const empty = await browser.newPage()
  const idle = await countFrames(empty, PART_MS)
  await empty.close()

  const { page, session } = await openWindow(browser, `${address}?tokens=${TOKENS}`)
  const seconds = TOKENS / 300
  await say(page, 'How does it start so fast?')
  const early = await workOver(page, session, PART_MS)
  const typed = await typeMeanwhile(page)
  const middle = await countFrames(page, Math.max(PART_MS, (seconds - 16) * 1000))
  const late = await workOver(page, session, PART_MS)
  const end = await countFrames(page, PART_MS)
  await page.waitForFunction(() => !store('openAiCompatibleChat').processing)
  const length = await page.evaluate(() => store('openAiCompatibleChat').messages.at(-1)!.parts.at(-1)!.text.length)
  await page.close()
  const blocked = [early, typed, middle, late, end].reduce((sum, part) => sum + part.blocked, 0)
  return [
    {
      name: `frames while 300 tokens/s arrive (${(length / 1000).toFixed(0)} KB)`,
      value: `${Math.min(middle.perSecond, end.perSecond).toFixed(1)} /s`,
      reference: `${idle.perSecond.toFixed(1)} /s on an empty page`,
    },
    {
      name: 'blocked time in the whole answer',
      value: `${blocked.toFixed(0)} ms`,
      reference: `${idle.blocked.toFixed(0)} ms on an empty page`,
    },
    {
      name: 'frames missed of 120 while typing',
      value: String(typed.missed),
      reference: `${idle.missed} on an empty page`,
    },
    {
      name: 'work for a second of a long answer',
      value: `${late.work.toFixed(0)} ms`,
      reference: `${early.work.toFixed(0)} ms at its beginning`,
    },
  ]
}

async function benchConversation(browser: Browser, address: string): Promise<BenchRow[]> {
  const { page, session } = await openWindow(browser, `${address}?messages=${MESSAGES}&tokens=2400`)
  const heap = async () => {
    // The page's own `gc()` may keep a whole transcript that was on screen a moment ago.
    await session.send('HeapProfiler.collectGarbage')
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'JSHeapUsedSize')!.value / 1_000_000
  }
  const show = (key: string | null) =>
    page.evaluate(async (wanted) => {
      const conversations = store('conversations')
      const start = performance.now()
      if (wanted) conversations.activeKey = wanted
      else conversations.addNewConversation()
      // The frame after the next one can only come when the next one is drawn.
      await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      return performance.now() - start
    }, key)

  const first = await show('1')
  await scroll(page)
  await show(null)
  await page.waitForTimeout(500)
  // What the first conversation loads for all of them, such as the colours of code, stays.
  const closed = await heap()
  const again = await show('1')
  const scrolled = await scroll(page)
  const opened = await heap()
  await show(null)
  await page.waitForTimeout(500)
  const after = await heap()
  await show('1')
  await say(page, 'And now?')
  const answer = await workOver(page, session, PART_MS)
  await page.close()
  return [
    {
      name: `open a conversation of ${MESSAGES} messages`,
      value: `${first.toFixed(0)} ms`,
      reference: `${again.toFixed(0)} ms the second time`,
    },
    {
      name: 'frames while it is scrolled',
      value: `${scrolled.perSecond.toFixed(1)} /s`,
      reference: `${scrolled.missed} missed`,
    },
    {
      name: 'work for a second of an answer in it',
      value: `${answer.work.toFixed(0)} ms`,
      reference: 'see above for a short one',
    },
    {
      name: 'memory after it is closed',
      value: `${after.toFixed(1)} MB`,
      reference: `${closed.toFixed(1)} MB before, ${opened.toFixed(1)} MB while open`,
    },
  ]
}

async function openWindow(browser: Browser, address: string): Promise<{ page: Page; session: CDPSession }> {
  const page = await browser.newPage({ viewport: { width: 1440, height: 951 } })
  await page.goto(address)
  await page.locator('main.view').waitFor()
  await page.evaluate(() => {
    const { _s: stores } = document.querySelector('#app').__vue_app__.config.globalProperties.$pinia
    Object.assign(globalThis, { store: (name: string) => stores.get(name) })
  })
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  return { page, session }
}

async function say(page: Page, text: string): Promise<void> {
  await page.evaluate((prompt) => store('prompt').submitPrompt(prompt), text)
}

/** Counts what was drawn, the frames that came late, and the time beyond 50 ms in which nothing could answer. */
function countFrames(page: Page, milliseconds: number): Promise<Frames> {
  return page.evaluate(
    async ({ length, frame }) => {
      let blocked = 0
      const observer = new PerformanceObserver((list) => {
        for (const { duration } of list.getEntries()) blocked += duration - 50
      })
      observer.observe({ type: 'longtask' as never })
      const times: number[] = []
      await new Promise<void>((resolve) => {
        const next = (time: number) => {
          times.push(time)
          if (time - times[0]! < length) requestAnimationFrame(next)
          else resolve()
        }
        requestAnimationFrame(next)
      })
      observer.disconnect()
      const taken = times.at(-1)! - times[0]!
      const missed = times.reduce(
        (sum, time, index) => sum + (index ? Math.round((time - times[index - 1]!) / frame) - 1 : 0),
        0,
      )
      return { perSecond: ((times.length - 1) / taken) * 1000, missed, blocked }
    },
    { length: milliseconds, frame: FRAME_MS },
  )
}

/** Also tells how long the page's thread works in a second. */
async function workOver(page: Page, session: CDPSession, milliseconds: number): Promise<Frames & { work: number }> {
  const work = async () =>
    (await session.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'TaskDuration')!.value
  const before = await work()
  const frames = await countFrames(page, milliseconds)
  return { ...frames, work: (((await work()) - before) / milliseconds) * 1_000_000 }
}

/** The prompt bar is closed to its own conversation meanwhile; here it has to take the keys all the same. */
async function typeMeanwhile(page: Page): Promise<Frames> {
  const field = page.locator('#prompt-input')
  await field.evaluate((element) => element.removeAttribute('readonly'))
  await field.focus()
  const counting = countFrames(page, 2000)
  await page.keyboard.type('what I want to ask next', { delay: 60 })
  const frames = await counting
  if ((await field.inputValue()) !== 'what I want to ask next') throw new Error('The prompt bar lost keys')
  return frames
}

async function scroll(page: Page): Promise<Frames> {
  await page.mouse.move(700, 400)
  const counting = countFrames(page, 4000)
  for (let step = 0; step < 120; step++) {
    await page.mouse.wheel(0, -240)
    await page.waitForTimeout(25)
  }
  return counting
}
