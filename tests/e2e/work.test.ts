/** What becomes of work that runs: it queues for the one local model, and the application asks before it ends it. */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App } from './app.ts'
import { ask } from './prompt.ts'

let app: App
// A new application for each test, so no running or queued answer of one test can hold up the
// next.
beforeEach(async () => {
  app = await startApp({ prepare: ({ resources }) => installLocalModel(resources, CATALOGUE_MODEL) })
})
afterEach(() => app.stop())

/**
 * Without `exact`, a name also matches as part of a longer one and in any case.
 */
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const question = () => app.page.getByRole('alertdialog')
/** Until then keys go elsewhere. */
const questionHasFocus = () => app.page.locator('[role=alertdialog] :focus').waitFor()

/**
 * Returns as soon as the answer can be stopped, not when it is complete. A chat that is only
 * queued has the same button, which the last test relies on.
 */
async function begin(prompt: string) {
  await ask(app.page, prompt)
  await button('Stop generating').waitFor()
}

test('closing asks about a running answer, also a page that reloads, and takes the choice from the keyboard', async () => {
  const { page } = app
  await begin('!say Once upon a time\n!hang')
  await page.getByText('Once upon a time', { exact: true }).waitFor()
  await app.closeWindow()
  await question().getByText('Chat “!say Once upon a time !hang”: running').waitFor()
  await questionHasFocus()
  // The answer has to survive both keys: afterwards the question is gone, but the button that
  // stops the answer is still there.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  await question().waitFor({ state: 'detached' })
  await button('Stop generating').waitFor()

  // A page that reloads has lost the dialog, not the question.
  await app.closeWindow()
  // The question must be open before the reload, or its presence afterwards would not show that it
  // came back.
  await question().waitFor()
  await page.reload()
  await question().getByText('Chat “!say Once upon a time !hang”: running').waitFor()
  await questionHasFocus()
  // Two steps back from the control that has the focus lead to the choice that ends the
  // application. Another order of the controls in the dialog would need other keys here.
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Enter')
  expect(await app.exited).toEqual({ code: 0, signal: null })
})

test('the system ends the application although its question is open', async () => {
  await begin('!say Once\n!hang')
  await app.page.getByText('Once', { exact: true }).waitFor()
  await app.closeWindow()
  await question().waitFor()
  // A process that dies of the signal itself would report code null and signal SIGTERM. Code 0
  // without a signal means that it caught the signal and left by its own exit, without waiting for
  // the user's choice.
  app.process.kill('SIGTERM')
  expect(await app.exited).toEqual({ code: 0, signal: null })
})

test('two chats take turns on the local model, and one that waits can be stopped', async () => {
  const { page } = app
  // Exact text inside an article, so that neither the prompt “!say First” nor its entry in the
  // history passes for the answer “First”.
  const answer = (text: string) => page.getByRole('article').getByText(text, { exact: true })
  const inHistory = (name: string) =>
    page.getByRole('complementary', { name: 'History' }).getByRole('button', { name, exact: true })
  const startNew = async () => {
    await inHistory('Add').click()
    await button('Send').waitFor()
  }
  // The first answer never finishes by itself, so it keeps the model and the next two chats have
  // to queue.
  await begin('!say First\n!hang')
  await answer('First').waitFor()
  await button('History').click()
  await startNew()
  await begin('!say Second')
  await page.getByText(/^Queued \(1st\), waiting for the answer in “!say First/).waitFor()
  await startNew()
  await begin('!say Third')
  await page.getByText('Queued (2nd)').waitFor()
  // The third chat is the open one, so this takes a waiting chat out of the queue. The first still
  // runs, as its own stop button shows below.
  await button('Stop generating').click()
  await button('Send').waitFor()
  await inHistory('!say First !hang').click()
  await answer('First').waitFor()
  // This frees the model. The second chat then gets its turn without being sent again, which its
  // answer proves.
  await button('Stop generating').click()
  await inHistory('!say Second').click()
  await answer('Second').waitFor()
})
