/*
 * Chats through the visible controls of the window and reads back what it shows. The fake model
 * obeys lines that begin with `!`; `!until` with a path holds its answer back until the test
 * writes that file, so an unfinished answer can be looked at without a race. The tests share one
 * page and run in order: the first question begins with `Look:`, and by that name later tests find
 * the conversation again after a reload or a restart.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App } from './app.ts'
import { ask, askAndWait, promptField } from './prompt.ts'

let app: App
let page: Page

beforeAll(async () => {
  app = await startApp({ prepare: ({ resources }) => installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 10 }) })
  page = app.page
  await field().waitFor()
})
afterAll(() => app?.stop())

/**
 * Reads `page` at each call, because the restart puts another one in its place.
 */
const field = () => promptField(page)
const button = (name: string) => page.getByRole('button', { name, exact: true })
const answers = () => page.getByRole('article', { name: 'Assistant response' })
const newest = () => answers().last()

/** Gives where its answer will be. */
async function send(question: string) {
  // Counted before asking: with two answers there, index 2 is the third, which doesn't exist yet.
  // `newest()` could still find the previous answer at this point.
  const answer = answers().nth(await answers().count())
  await ask(page, question)
  return answer
}

/** It is named after its first question. */
async function reopenConversation() {
  await button('History').click()
  const history = page.getByRole('complementary', { name: 'History' })
  await history
    .getByRole('button', { name: /^Look:/ })
    .first()
    .click()
}

test('a first question is answered, and the code of the answer can be copied', async () => {
  await askAndWait(page, 'Look:\n\n```js\nconst greeting = "hé" // <b>\n```')
  expect(await newest().innerText()).toContain('Qwen3.5-9B-Q4_K_M')
  expect(await newest().getByRole('region', { name: 'Assistant reply' }).innerText()).toMatch(
    /^You said: Look:\s+JS\s+Copy\s+const greeting = "hé" \/\/ <b>/,
  )
  await newest().locator('.code').getByRole('button', { name: 'Copy' }).click()
  await page.getByText('Copy Success').waitFor()
  // The field has to be empty first, so that what it holds after pasting is the copied code alone,
  // without the `JS` and `Copy` that stand above it.
  expect(await field().inputValue()).toBe('')
  await field().press('ControlOrMeta+V')
  expect(await field().inputValue()).toBe('const greeting = "hé" // <b>')
})

test('the model is seen thinking, and its thoughts can be read afterwards', async () => {
  const thoughtsSeen = join(app.folders.temporary, 'thoughts seen')
  await send(`!think Hmm. Hmm.\n!until ${thoughtsSeen}\n!say Yes.`)
  // This label goes away when the thinking ends, so the file holds the model there until it has
  // been seen.
  await newest()
    .getByRole('button', { name: /^Reasoning for \d+\.\d seconds$/ })
    .waitFor()
  await writeFile(thoughtsSeen, '')
  await newest().getByText('Yes.').waitFor()
  await newest()
    .getByRole('button', { name: /^Done Reasoning after \d+\.\d seconds$/ })
    .click()
  await newest().getByText('Hmm. Hmm.').waitFor()
})

test('what a model writes is shown and never run', async () => {
  await askAndWait(page, await readFile(join(import.meta.dirname, 'fixtures', 'attacks.md'), 'utf8'))
  await newest().getByText('End of the attacks').waitFor()
  // Some handlers only wake when the pointer comes. A dispatched event reaches a link even if it
  // is covered or out of view.
  for (const link of await newest().getByRole('region').getByRole('link').all()) await link.dispatchEvent('mouseover')
  const found = await page.evaluate(() => {
    const written = [...document.querySelectorAll('.markdown *')]
    const attributes = written.flatMap((element) => [...element.attributes])
    // Addresses are resolved against the page's own, so a relative one counts with the page's
    // scheme instead of being passed over. A `javascript:` or `data:` address would show up in the
    // list under its own name.
    const schemes = (attribute: string) =>
      [
        ...new Set(
          attributes
            .filter(({ name }) => name === attribute)
            .map(({ value }) => new URL(value, location.href).protocol),
        ),
      ].sort()
    return {
      attacked: 'attacked' in globalThis,
      handlers: attributes.filter(({ name }) => name.startsWith('on')).length,
      links: schemes('href'),
      // One from the web waits for a click, and a drawing in an address can take the browser for ever.
      pictures: schemes('src'),
      elements: [...new Set(written.map(({ localName }) => localName))].filter((name) =>
        [
          'script',
          'style',
          'iframe',
          'svg',
          'math',
          'form',
          'input',
          'object',
          'video',
          'details',
          'template',
          'meta',
          'base',
          'x',
        ].includes(name),
      ),
      apps: document.querySelectorAll('#app').length,
    }
  })
  // A second element with the id `app`, brought in by the answer, would make `apps` 2.
  expect(found).toEqual({
    attacked: false,
    handlers: 0,
    links: ['https:'],
    pictures: [],
    elements: [],
    apps: 1,
  })
})

test('an answer is stopped where it is, and redone', async () => {
  const answer = await send('!clock 2000')
  await answer.getByText(/\d{13} \d{13}/).waitFor()
  await button('Stop generating').click()
  await button('Send').waitFor()
  const stopped = await newest().innerText()
  // At once, while the main process still ends the stopped turn.
  await askAndWait(page, '!clock 1')
  // The last but one is the stopped answer, now that another follows it. Its first two numbers
  // must have outlived the new question.
  expect(await answers().nth(-2).innerText()).toContain(stopped.match(/\d{13} \d{13}/)![0])
  const reply = () => newest().getByRole('region').innerText()
  const [count, first] = [await answers().count(), await reply()]
  await newest().getByRole('button', { name: 'Regenerate' }).click()
  // A repeated `!clock 1` writes another number, so a changed text shows that the answer was
  // written anew. It may still be growing, hence the wait for `Send`.
  await expect.poll(reply).not.toBe(first)
  await button('Send').waitFor()
  // The same count means that the new answer replaced the old one, and a lone number that nothing
  // of the old text stayed in front of it.
  expect([await answers().count(), await reply()]).toEqual([count, expect.stringMatching(/^\d{13}$/)])
})

test('a reload in the middle of an answer loses none of it', async () => {
  const pageIsBack = join(app.folders.temporary, 'page is back')
  const answer = await send(`!clock 300\n!until ${pageIsBack}\n!clock 20`)
  await answer.getByText(/\d{13}/).waitFor()
  await page.reload()
  await reopenConversation()
  // The reopened conversation must know that its answer is still being written before the file
  // lets the rest come.
  await button('Stop generating').waitFor()
  await writeFile(pageIsBack, '')
  await button('Send').waitFor()
  const written = (await newest().getByRole('region').innerText()).trim().split(/\s+/).map(Number)
  // 300 numbers before the pause and 20 after it. A lost piece lowers the count, a repeated one
  // raises it, and pieces put together in the wrong order break the sorting.
  expect([written.length, written]).toEqual([320, written.toSorted((one, other) => one - other)])
})

test('after a restart the conversation is there as it was', async () => {
  const before = await newest().innerText()
  app = await app.restart()
  page = app.page
  await field().waitFor()
  await reopenConversation()
  await expect.poll(() => newest().innerText()).toBe(before)
  await askAndWait(page, '!say Still here.')
  await newest().getByText('Still here.').waitFor()
})
