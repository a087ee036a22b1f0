/** What only a drawn window shows: whether people who use the keyboard, long texts or colours of their own can see it all. */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { readAccessTree } from './accessTree.ts'
import { startApp, type App } from './app.ts'
import { findFaults } from './axe.ts'
import { ask, askAndWait, promptField } from './prompt.ts'

/**
 * One application serves all tests in their order. Window size, open panels and the conversation
 * carry over, so a test that opens a panel has to close it again.
 */
let app: App
let page: Page

beforeAll(async () => {
  app = await startApp({ prepare: ({ resources }) => installLocalModel(resources, CATALOGUE_MODEL) })
  page = app.page
})
// If the start fails, app is still undefined, and the question mark keeps that first error from
// being followed by a second one.
afterAll(() => app?.stop())

/**
 * Without exact, a name would also match any button whose longer name contains it.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const focused = () => page.evaluate(() => document.activeElement?.id)

test('an earlier conversation is there from its first word on, also for who doesn’t see or scroll', async () => {
  // Forty paragraphs in each of twelve answers are far more than the window can show, so most of
  // the conversation lies out of view.
  const text = 'A long line of an answer.\n\n'.repeat(40)
  const messages = Array.from({ length: 12 }, (_, index) => [
    { id: `q${index}`, role: 'user', parts: [{ type: 'text', text: `Question ${index}` }] },
    { id: `a${index}`, role: 'assistant', parts: [{ type: 'text', text }] },
  ]).flat()
  // Saved past the window, straight through the main process; the reload makes the window read it.
  await app.hostApi.conversations.save({ id: '100', meta: null, ragHashes: [], messages })
  await page.reload()
  await button('History').click()
  await page.getByRole('complementary', { name: 'History' }).getByText('Question 0').click()
  const found = async () => (await readAccessTree(page)).filter(({ role }) => role === 'article').length
  // Of the 24 messages only the twelve answers are articles, so 12 means that none is left out of
  // the tree.
  await expect.poll(found).toBe(12)
  await button('History').click()
})

test('while an answer is written the keyboard stays in the prompt, turns pages and stops it', async () => {
  // A locator is looked up anew at each use, so this becomes the new answer once the question
  // below has been asked.
  const answer = page.getByRole('article').last()
  // The same word again and again would be taken for a model that has lost its way.
  const words = Array.from({ length: 3000 }, (_, index) => ((index * 7919) % 100_003).toString(36))
  // The wait keeps the turn open after the last word, so that Escape has something to stop. No two
  // words are the same, since 7919 and 100003 share no factor and the index stays below 100003.
  await ask(page, `!say ${words.join(' ')}`, '!wait 60000')
  // Whole, so that it no longer grows.
  await expect.poll(() => answer.innerText()).toContain(words.at(-1))
  const prompt = (await readAccessTree(page)).find(({ isFocused }) => isFocused)
  expect(prompt).toMatchObject({ role: 'textbox', name: 'Prompt' })
  // The distance from the top of the prompt field down to the end of the answer. An answer that
  // ends at 700 above a field at 720 gives -20, so it is seen to its end; turning a page back
  // pushes the end down and makes the number positive.
  const heightBelow = async () => {
    const [text, field] = await Promise.all([answer.boundingBox(), promptField(page).boundingBox()])
    return text!.y + text!.height - field!.y
  }
  await expect.poll(heightBelow).toBeLessThan(0)
  await page.keyboard.press('PageUp')
  await expect.poll(heightBelow).toBeGreaterThan(200)
  await page.keyboard.press('Escape')
  // It is enough that the notice is in the document; it needn't be visible.
  await page.getByText('The answer was stopped.').waitFor({ state: 'attached' })
  expect(await focused()).toBe('prompt-input')
})

test('a checker finds no fault with the chat and what opens beside and over it', async () => {
  await askAndWait(page, '!say # Title\n!call browseWeb {"url":"https://example.org/"}\n!then\n!say Done.')
  // The first check is of the chat alone, before anything is opened over it.
  const faults = [await findFaults(page)]
  for (const [name, role] of [
    ['Chat Settings', 'complementary'],
    ['History', 'complementary'],
    ['App Settings', 'complementary'],
    ['Models', 'dialog'],
  ] as const) {
    await button(name).click()
    const opened = page.getByRole(role, { name, exact: true })
    await opened.waitFor()
    faults.push(await findFaults(page))
    await opened.press('Escape')
    // Waiting until it is gone keeps each check to one opened panel or dialog.
    await opened.waitFor({ state: 'detached' })
  }
  expect(faults.flat()).toEqual([])
})

test('nothing in a chat is cut off at its side', async () => {
  // 396 letters without a space, so a line can't break between words.
  const long = 'wide'.repeat(99)
  await askAndWait(page, `| ${long} |\n|---|\n| 1 |`)
  await askAndWait(
    page,
    `!call browseWeb {"url":"https://example.org/${long}"}\n!then\n!call other {"path":"${long}"}\n!then\n!say Done.`,
  )
  const answer = page.getByRole('article').last()
  const folded = answer.locator('[aria-expanded=false]')
  // An opened part no longer matches, so the first match is a new one each time. Parts that appear
  // only inside an opened one are caught as well, as the count is taken again.
  while ((await folded.count()) > 0) await folded.first().click()
  await answer.getByRole('button', { name: /^Open/ }).first().waitFor()
  const cut = await page.evaluate(() => {
    const edge = document.querySelector('.list')!.getBoundingClientRect().right
    // Walks up through the ancestors inside the list and stops before the list itself, so
    // scrolling of the list as a whole doesn't excuse an element that sticks out.
    const scrolls = (element: Element | null): boolean =>
      element !== null &&
      (getComputedStyle(element).overflowX === 'auto' || scrolls(element.parentElement?.closest('.list *') ?? null))
    return [...document.querySelectorAll('.list *')]
      .filter((element) => element.getBoundingClientRect().right > edge && !scrolls(element))
      .map(({ outerHTML }) => outerHTML.slice(0, 99))
  })
  expect(cut).toEqual([])
})

test('the library shows the names of models whole, also on a screen that enlarges everything by a quarter', async () => {
  // A screen 1440 wide that enlarges by a quarter leaves 1440 / 1.25 = 1152 for the page.
  await page.setViewportSize({ width: 1152, height: 761 })
  await button('Models').click()
  const name = page.getByRole('row').getByText('Qwen3.5-9B-Q4_K_M.gguf', { exact: true })
  // Text that is cut off makes the scroll width larger than the client width; 0 means the whole
  // name fits.
  expect(await name.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
  await page.keyboard.press('Escape')
})

test('the keyboard sees where it is: a panel gives way to what it covers, and a button that goes hands on the focus', async () => {
  // Here the column has no room beside the panel.
  await page.setViewportSize({ width: 900, height: 800 })
  await button('Chat Settings').press('Enter')
  const panel = page.getByRole('complementary', { name: 'Chat Settings' })
  await panel.getByRole('button', { name: 'Close' }).focus()
  // Going back from the panel's first button leads out of it to a button that it covers. The panel
  // must go while the focus stays there.
  await page.keyboard.press('Shift+Tab')
  await panel.waitFor({ state: 'detached' })
  expect(await focused()).toBe('send-button')
  await page.setViewportSize({ width: 1440, height: 900 })
  await button('Chat Settings').press('Enter')
  await panel.getByRole('button', { name: 'Close' }).waitFor()
  await button('Show the footer').focus()
  await panel.waitFor({ state: 'detached' })

  await button('Show the footer').press('Enter')
  // The pressed button disappears and would leave the focus on nothing, so the prompt has to take
  // it.
  await expect.poll(focused).toBe('prompt-input')
})

test('a panel stays while the pointer is on an entry that the edge of its menu cuts off', async () => {
  await button('App Settings').click()
  await page.getByRole('button', { name: 'English' }).click()
  const entries = page.getByRole('menu').locator('.entries')
  await entries.evaluate((element) => (element.scrollTop = 10))
  const { x, y, height } = (await entries.boundingBox())!
  // Two pixels above the lower edge, where the scroll by 10 leaves an entry partly hidden.
  await page.mouse.move(x + 9, y + height - 2)
  await expect.poll(() => page.evaluate(() => document.activeElement?.role)).toBe('menuitemradio')
  // Pressed means that the panel is still open, although focusing the entry may have scrolled the
  // menu under the pointer.
  expect(await button('App Settings').getAttribute('aria-pressed')).toBe('true')
  await page.keyboard.press('Escape')
  await button('App Settings').click()
})

test('with forced colours a switch still shows whether it is on', async () => {
  await page.emulateMedia({ forcedColors: 'active', reducedMotion: 'reduce' })
  await button('Chat Settings').click()
  const tools = page.getByRole('switch', { name: 'Built-in tools' })
  const before = await tools.screenshot()
  await tools.click()
  // Hover and focus can change the look of a switch, too. With both taken away, a difference
  // between the pictures comes from its being on or off.
  await page.mouse.move(0, 0)
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  expect(before.equals(await tools.screenshot())).toBe(false)
})
