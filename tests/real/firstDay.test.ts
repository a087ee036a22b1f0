/** From an empty computer to answers of a real model, with nothing but real programs. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApp, type App } from '../e2e/app.ts'
import { ask, askAndWait, promptField } from '../e2e/prompt.ts'
import { startReleaseServer, releaseArchive, type ReleaseServer } from '../fakes/releaseServer.ts'
import { chooseModel, environment, PATIENCE_MS, placeChatModel, placeEmbeddingModel, placeUv } from './computer.ts'
import { pathOf } from './programs.ts'

/**
 * Both the file's name in the models folder and the label by which the settings offer it.
 */
const MODEL = 'SmolLM2-135M-Instruct.Q4_1.gguf'
/** The place of the one that the catalogue offers. */
const READER = 'Qwen/Qwen3-Embedding-0.6B-GGUF/Qwen3-Embedding-0.6B-Q8_0.gguf'
/** They bring gigabytes, or need a graphics card. */
const OTHERS = ['comfyui-backend', 'qwen3-tts-backend', 'whisper-backend']

/**
 * Shared by all tests here. They run in order on one page, and each goes on from the state that
 * the one before has left.
 */
let app: App
let page: Page
let releases: ReleaseServer

// The release server has to be up first, as the application gets its address through the
// environment. Its archive holds the real llama-server, so the installation unpacks a program that
// works. `FERRY` is declared further down, but has its value by the time this hook runs.
beforeAll(async () => {
  releases = await startReleaseServer(
    releaseArchive({ 'llama-b10666/llama-server': { copyOf: pathOf('llamaServer') }, 'llama-b10666/LICENSE': 'free' }),
  )
  app = await startApp({
    fresh: true,
    env: { ...(await environment()), ZMBX_CODE_HOST: releases.url },
    async prepare({ home, resources }) {
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ disabledBackends: OTHERS }))
      await placeUv(resources)
      await placeChatModel(resources, `HuggingFaceTB/SmolLM2-135M-Instruct-GGUF/${MODEL}`, pathOf('languageModel'))
      await placeEmbeddingModel(resources, READER)
      await writeFile(join(home, 'ferry.md'), FERRY)
    },
  })
  page = app.page
  page.setDefaultTimeout(PATIENCE_MS)
})
// The application goes first, so that it doesn't lose its release server while it still runs.
// Either may be unset if the start failed.
afterAll(async () => {
  await app?.stop()
  releases?.stop()
})

/** Long enough to be cut into pieces, of which only one has the answer. */
const FERRY = [
  '# Opening hours\n\nThe museum is open from Tuesday to Sunday. On Mondays the guards clean the old engines.',
  '# Ferry\n\nThe boat to the island costs seven crowns for adults, and children travel free.',
  '# Lost property\n\nUmbrellas and gloves are kept for a month in the office behind the stairs.',
].join(`\n\n${'The town has many streets and houses, and a square with trees. '.repeat(40)}\n\n`)

/**
 * `exact` matters: "Continue" would otherwise also fit "Install & Continue".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const answers = () => page.getByRole('article', { name: 'Assistant response' })
/**
 * Looked up anew at each use, so it moves on to the next answer as soon as there is one.
 */
const newest = () => answers().last()
const reply = () => newest().getByRole('region', { name: 'Assistant reply' })

// The tests below rely on this one for the running services and for the chosen model.
test('Core Services, the Home Agent and llama.cpp are installed in one go', async () => {
  await page.getByRole('switch', { name: 'Enable Home Agent' }).click()
  await button('Install & Continue').click()
  await page.getByRole('button', { name: 'LAN chat' }).first().waitFor()
  // A service's state by its name. `toMatchObject` looks at the two named ones and lets the others
  // be in any state.
  const states = async () =>
    Object.fromEntries((await app.hostApi.getServices()).map(({ serviceName, status }) => [serviceName, status]))
  await expect.poll(states).toMatchObject({ 'ai-backend': 'running', 'home-agent-backend': 'running' })
  await button('Continue').click()
  await promptField(page).waitFor()
  await chooseModel(page, MODEL)
})

test('a real model answers, and is stopped in the middle', async () => {
  await askAndWait(page, 'What is the capital of France? Answer in one sentence.')
  // So small a model doesn't always know.
  expect(await reply().innerText()).toMatch(/\w{3}/)

  // `nth` counts from zero: with one answer so far, `nth(1)` is the second, which doesn't exist
  // yet. Counted before asking, it stays with the story, where `reply()` would move on to the
  // greeting.
  const story = answers().nth(await answers().count())
  await ask(page, 'Write a very long story about a lighthouse keeper and the sea.')
  const written = () => story.getByRole('region', { name: 'Assistant reply' }).innerText()
  // Some text has to be there first, or the stop would not fall into the middle of an answer.
  await expect.poll(async () => (await written()).length).toBeGreaterThan(40)
  await button('Stop generating').click()
  // The text is read only when "Send" is back, as pieces could still arrive before that.
  await button('Send').waitFor()
  const stopped = await written()
  await askAndWait(page, 'Say hello.')
  // The next answer must neither continue nor change the stopped one.
  expect(await written()).toBe(stopped)
})

test('a table of numbers that is too long says so, and the chat goes on', async () => {
  // 1500 lines such as "2;15838;209458": many digits make many tokens, more than the model takes.
  const table = Array.from({ length: 1500 }, (_, row) => [row, row * 7919, row * 104_729].join(';')).join('\n')
  await askAndWait(page, `What is the sum of this?\n${table}`)
  // The pattern leaves the count open and allows for commas between thousands.
  await page.getByText(/The conversation has [\d,]+ tokens and the model takes/).waitFor()
})

test('a question about a document is answered from the place that tells', async () => {
  // Leaves the conversation with the overlong table, whose length would get in the way of this
  // question.
  await button('History').click()
  await button('Add').click()
  await button('History').click()
  await page.locator('#file-attachment').setInputFiles(join(app.folders.home, 'ferry.md'))
  await ask(page, 'What does the boat to the island cost for adults?')
  // Looks at the source and not at the wording, which can't be foretold with so small a model. The
  // wait for this button also stands in for waiting on the answer.
  await newest().getByRole('button', { name: 'Source Docs' }).click()
  await newest()
    .getByText(/^Source: ferry\.md/)
    .waitFor()
})
