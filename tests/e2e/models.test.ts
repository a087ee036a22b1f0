/*
 * Tests how models are downloaded, stopped, resumed, deleted and refused, against a fake hub whose
 * speed and stalls the tests control with `hub.behave`. The tests share one application and its
 * models folder, and run in order: the chat test expects the model that the first one downloaded.
 * `app` and `page` are replaced when the application is restarted, so the helpers read them at
 * each call.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startHub, type FakeHub } from '../fakes/hub/hub.ts'
import { installFakeLlamaServer } from '../fakes/llama-server/start.ts'
import { startApp, type App, type AppFolders } from './app.ts'
import { ask } from './prompt.ts'

/**
 * Decimal, while the window counts in units of 1,048,576 bytes: 24 MB here is shown as 23 MB, and
 * 12 MB as 11 MB.
 */
const MB = 1_000_000
/**
 * Each name becomes a path such as `maker/first-GGUF/first.gguf`: owner, repository and file.
 */
const [FIRST, SECOND, THIRD, GATED] = ['first', 'second', 'third', 'gated'].map(
  (name) => `maker/${name}-GGUF/${name}.gguf`,
)

let hub: FakeHub
let app: App
let page: Page

/**
 * Needs `hub.url`, so the hub has to be started before the application.
 */
async function prepare({ resources }: AppFolders) {
  const server = join(resources, 'LlamaCPP', 'llama-cpp', 'llama-server')
  await mkdir(dirname(server), { recursive: true })
  await installFakeLlamaServer(server)
  const catalogue = [FIRST, SECOND, THIRD, GATED].map((name) => ({ name, type: 'llamaCPP', supportsToolCalling: true }))
  await writeFile(join(resources, 'models.json'), JSON.stringify(catalogue))
  const settings = join(resources, 'settings.json')
  // Keeps the settings that are already in the file and replaces only the address of the hub.
  await writeFile(
    settings,
    JSON.stringify({ ...JSON.parse(await readFile(settings, 'utf8')), huggingfaceEndpoint: hub.url }),
  )
}

beforeAll(async () => {
  hub = await startHub({
    'maker/first-GGUF': { files: { 'first.gguf': 24 * MB } },
    'maker/second-GGUF': { files: { 'second.gguf': 24 * MB } },
    'maker/third-GGUF': { files: { 'third.gguf': 24 * MB } },
    'maker/gated-GGUF': { files: { 'gated.gguf': MB }, gated: true },
  })
  app = await startApp({ prepare })
  page = app.page
  await app.printed('startup step: ready')
  // Tries again until the expectation holds, for at most 20 seconds; a service that isn't listed
  // yet counts as not running.
  await vi.waitFor(async () => {
    const services = await app.hostApi.getServices()
    expect(services.find(({ serviceName }) => serviceName === 'ai-backend')?.status).toBe('running')
  }, 20_000)
})
afterAll(async () => {
  await app?.stop()
  hub?.stop()
})

/**
 * Plain names have to match in full, so that `Models` doesn't also find buttons that merely
 * contain the word.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: typeof name === 'string' })
const dialog = () => page.getByRole('dialog', { name: 'Model download' })
const row = (label: string) => page.getByRole('row').filter({ hasText: label })

/** Chooses a model for chats; the settings show which one is in force. */
async function choose(before: string, label: string) {
  await button('Chat Settings').click()
  const settings = page.getByRole('complementary', { name: 'Chat Settings' })
  // `before` has to be the model now in force, as the button is found by its label.
  await settings.getByRole('button', { name: `Model: ${before}` }).click()
  await page.getByRole('menuitemradio', { name: label }).click()
  await settings.getByRole('button', { name: `Model: ${label}` }).waitFor()
  await settings.getByRole('button', { name: 'Close' }).click()
}

/** The list is long, and draws only what is in sight. */
async function openLibrary(model: string) {
  await button('Models').click()
  await page.getByRole('searchbox', { name: 'Search models' }).fill(model)
}

async function agree() {
  await dialog().getByRole('checkbox').check()
  await dialog().getByRole('button', { name: 'Confirm' }).click()
}

test('a model is downloaded with consent, stopped, and taken up again where it stopped', async () => {
  const download = async () => {
    await button('second.gguf actions').click()
    await page.getByRole('menuitem', { name: 'Download' }).click()
    await dialog().getByText('Models: 1 · 23 MB').waitFor()
    await agree()
  }
  await openLibrary('second.gguf')
  // The hub stops sending after 12 of 24 MB, so the dialog stays at 50% and can be cancelled at a
  // known point.
  hub.behave('maker/second-GGUF/second.gguf', { stallAt: 12 * MB })
  await download()
  await dialog().getByText('50%').waitFor()
  await dialog().getByRole('button', { name: 'Cancel' }).click()
  await dialog().waitFor({ state: 'detached' })
  // Waits until the hub has stopped sending as well, so that the second download doesn't overlap
  // the first.
  await expect.poll(() => hub.sending).toEqual([])
  await row('second.gguf').getByText('Unfinished').waitFor()

  // Without options the stall is lifted, and the file is sent to its end.
  hub.behave('maker/second-GGUF/second.gguf')
  await download()
  await row('second.gguf').getByText('On disk').waitFor()
  // The first byte each storage request asked for: `bytes=12000000-` gives 12000000, and a request
  // without a range gives 0.
  const starts = hub.requests
    .filter(({ server }) => server === 'storage')
    .map(({ range }) => Number(/bytes=(\d+)/.exec(range ?? 'bytes=0')?.[1]))
  // A download begun afresh would start at 0. The bound lies well below 12 MB, so not everything
  // that was sent has to have been kept.
  expect(starts.at(-1)).toBeGreaterThan(5 * MB)
  const file = join(app.folders.resources, 'models/LLM/ggufLLM/maker---second-GGUF/second.gguf')
  // Compares every byte, since a wrong joint between the two parts could still give the right
  // length.
  expect((await readFile(file)).equals(hub.content('maker/second-GGUF/second.gguf'))).toBe(true)

  await page.keyboard.press('Escape')
})

test('a chat asks for the model that it lacks, shows its download, and answers when it is there', async () => {
  // Nobody has chosen one yet: the only one on the disk is in force.
  await choose('second.gguf', 'first.gguf')
  // At this speed the 24 MB take about 24 seconds, so the restart below falls into the middle of
  // the download.
  hub.behave('maker/first-GGUF/first.gguf', { bytesPerSecond: MB })
  const card = () => page.getByRole('region', { name: 'Model download' })
  await ask(page, 'Hello')
  await agree()
  await card().getByText('first.gguf · 23 MB').waitFor()
  await card()
    .getByText(/^\d+% · /)
    .waitFor()

  // Who ends the application meanwhile can ask again, and the download goes on.
  app = await app.restart()
  page = app.page
  hub.behave('maker/first-GGUF/first.gguf')
  await ask(page, 'Hello')
  // Consent is asked for again after the restart, even though the download only goes on.
  await agree()
  await page.getByRole('main').getByText('You said: Hello').waitFor()
  await card().waitFor({ state: 'detached' })
})

test('what a stopped download leaves on the disk can be deleted', async () => {
  hub.behave('maker/third-GGUF/third.gguf', { stallAt: 12 * MB })
  await openLibrary('third.gguf')
  // Hides the outer `choose` within this test; this one picks an action from the model's menu.
  const choose = async (action: string) => {
    await button('third.gguf actions').click()
    await page.getByRole('menuitem', { name: action }).click()
  }
  await choose('Download')
  await agree()
  await dialog().getByText('50%').waitFor()
  await dialog().getByRole('button', { name: 'Cancel' }).click()
  await row('third.gguf').getByText('11 MB').waitFor()
  await choose('Delete from disk')
  await button('Delete permanently').click()
  await row('third.gguf').getByText('Not downloaded').waitFor()
  const folders = await readdir(join(app.folders.resources, 'models/LLM/ggufLLM'))
  // The part that was downloaded lay in a folder ending in `_tmp`, which has to be gone as well.
  expect(folders.filter((name) => name.endsWith('_tmp'))).toEqual([])
  await page.keyboard.press('Escape')
})

test('a gated model says why it cannot be had', async () => {
  await openLibrary('gated.gguf')
  await button('gated.gguf actions').click()
  await page.getByRole('menuitem', { name: 'Download' }).click()
  await dialog().getByText("You don't have access to this model.").waitFor()
  await dialog().getByRole('checkbox').check()
  // Agreeing isn't enough: the button stays disabled even with the box ticked.
  expect(await dialog().getByRole('button', { name: 'Confirm' }).isDisabled()).toBe(true)
  await dialog().getByRole('button', { name: 'Cancel' }).click()
  await row('gated.gguf').getByText('Not downloaded').waitFor()
})

test('the address of a hub can be tried before models come from there', async () => {
  // The test before leaves the library open, so it is closed first.
  await page.keyboard.press('Escape')
  await button('App Settings').click()
  await button('Verify Mirror').click()
  await page.getByText('Mirror is accessible').waitFor()
})
