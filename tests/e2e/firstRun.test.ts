/// <reference path="../../src/window/globals.d.ts" />
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import { startHub, tokens, type FakeHub } from '../fakes/hub/hub.ts'
import { startModelEndpoint, streamed } from '../fakes/modelEndpoint.ts'
import { llamaCppArchive, startReleaseServer, type ReleaseServer } from '../fakes/releaseServer.ts'
import { installFakeUv } from '../fakes/uv/install.ts'
import { startApp, type App } from './app.ts'
import { findFaults } from './axe.ts'
import { ask, promptField } from './prompt.ts'

const MB = 1_000_000
/** What the shipped catalogue offers for the first chat, in sizes for a test. */
const REPOSITORY = 'unsloth/Qwen3.5-9B-GGUF'
const MODEL = 'Qwen3.5-9B-Q4_K_M.gguf'
/**
 * Large enough to interrupt on the way: the tests pause it at 12 MB and break it at 16.8 MB.
 */
const SIZE = 24 * MB
const FILE = `${REPOSITORY}/${MODEL}`
/** Set-up would install them too. They need more of the outside world, and have tests of their own. */
const OTHERS = ['comfyui-backend', 'qwen3-tts-backend', 'whisper-backend']
/**
 * In the project's root, two folders up from here.
 */
const pictures = join(import.meta.dirname, '..', '..', '.cache', 'first-run')

type UvBehaviour = Parameters<ReturnType<typeof installFakeUv>['behave']>[0]

let app: App
let page: Page
let hub: FakeHub
let releases: ReleaseServer

// Every test starts from an empty computer, so nothing is shared between them. The application
// stops before the servers that it uses.
afterEach(async () => {
  await app?.stop()
  hub?.stop()
  releases?.stop()
})

/** A new computer, with the outside world on loopback. */
async function unpack({ gated = false, uv }: { gated?: boolean; uv?: UvBehaviour } = {}) {
  // The hub and the release server come first, because the application is told their addresses at
  // its start.
  hub = await startHub({ [REPOSITORY]: { files: { [MODEL]: SIZE, 'mmproj-F16.gguf': MB }, gated } })
  releases = await startReleaseServer()
  app = await startApp({
    fresh: true,
    env: { ZMBX_CODE_HOST: releases.url },
    async prepare({ resources }) {
      const settings = { huggingfaceEndpoint: hub.url, disabledBackends: OTHERS }
      await writeFile(join(resources, 'settings.json'), JSON.stringify(settings))
      if (uv) installFakeUv(resources).behave(uv)
    },
  })
  page = app.page
  await mkdir(pictures, { recursive: true })
}

/**
 * A string has to match the whole name, a regular expression any part of it.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: typeof name === 'string' })
const field = () => promptField(page)
const consent = () => page.getByRole('dialog', { name: 'Model download' })
const picture = (name: string) => page.screenshot({ path: join(pictures, `${name}.png`) })

/**
 * Ends with the consent dialog open: the question has been asked, but its answer has to wait for
 * the model.
 */
async function askFirst(question: string) {
  await ask(page, question)
  await consent().getByText(MODEL).waitFor()
}

async function agree() {
  await consent().getByRole('checkbox').check()
  await consent().getByRole('button', { name: 'Confirm' }).click()
}

test('from an empty computer to the first answer, without leaving the window', async () => {
  await unpack()
  await page.getByRole('heading', { name: 'Zembrix Setup' }).waitFor()
  expect(await findFaults(page)).toEqual([])
  await picture('1-setup')
  await button('Install & Continue').click()
  // A passing state, waited for so that the picture shows it.
  await button('Installing...').waitFor()
  await picture('2-installing')
  await field().waitFor()
  await picture('3-workbench')

  const isSeen = Promise.withResolvers<void>()
  // The hub stops after 12 of 24 MB until the promise is resolved, so the progress can be seen
  // however fast the machine is. It has to be set before the download begins.
  hub.behave(FILE, { pause: { at: SIZE / 2, until: isSeen.promise } })
  await askFirst('Hello')
  await picture('4-consent')
  await agree()
  await page.getByText(/^\d+% · /).waitFor()
  // The exact text is the question itself, which must stay visible during the download. The answer
  // "You said: Hello" would not match.
  await page.getByText('Hello', { exact: true }).waitFor()
  await picture('5-downloading')
  isSeen.resolve()
  await page.getByText('You said: Hello').waitFor()
  await picture('6-answer')
})

const row = (name: string) => page.getByRole('group', { name, exact: true })

/** What its log says went wrong. */
async function errorOf(component: string): Promise<string> {
  await row(component).getByRole('button', { name: 'View error log' }).click()
  const log = page.getByRole('dialog')
  const text = await log.innerText()
  // The dialog has to be closed, or it would cover the next button.
  await log.getByRole('button', { name: 'Close' }).click()
  return text
}

test('with everything going wrong once on the way, it still gets there', async () => {
  // Only one sync fails, so the second installation gets past it without any change to the fake.
  await unpack({ gated: true, uv: { once: { 'sync ': 'error: Permission denied (os error 13)' } } })
  // Cuts the connection without a word, as a lost network does, rather than answering with an
  // error.
  const noNetwork: Parameters<ReleaseServer['answer']>[0] = (request) => request.socket.destroy()
  releases.answer(noNetwork)
  await button('Install & Continue').click()
  // Repair appears once the component has failed, and only then do the logs have something to
  // tell.
  await row('Llama.cpp - GGUF').getByRole('button', { name: 'Repair' }).waitFor()
  expect(await errorOf('Core Services')).toContain('Permission denied')
  expect(await errorOf('Llama.cpp - GGUF')).toContain('Failed to download')
  await picture('wrong-1-installation')

  // Ends the outage: from now on each request to the code host gets the archive.
  releases.answer((_, response) =>
    response.writeHead(200, { 'content-type': 'application/octet-stream' }).end(llamaCppArchive()),
  )
  await button('Install & Continue').click()
  await field().waitFor()
  await askFirst('Hello')
  await consent().getByText("You don't have access to this model.").waitFor()
  await picture('wrong-2-gated')
  // Cancelling must not lose the question: further down it is expected in the field again.
  await consent().getByRole('button', { name: 'Cancel' }).click()

  await button('App Settings').click()
  // The address that was written into settings.json must have reached the form.
  expect(await page.getByRole('textbox', { name: 'Mirror URL' }).inputValue()).toBe(hub.url)
  await page.getByRole('textbox', { name: 'API Token' }).fill(tokens.member)
  await picture('wrong-3-token')
  await page.getByRole('complementary', { name: 'App Settings' }).getByRole('button', { name: 'Close' }).click()

  // Announces a thousand terabytes, more than the disk can hold, so the download is refused for
  // its size.
  hub.behave(FILE, { announcedSize: 1e15 })
  expect(await field().inputValue()).toBe('Hello')
  await askFirst('Hello')
  await agree()
  await page.getByText('Not enough disk space').waitFor()
  await picture('wrong-4-disk')

  // 0.7 of 24 MB is byte 16,800,000, where the connection breaks.
  const breaksAt = 0.7 * SIZE
  hub.behave(FILE, { breakAt: [breaksAt] })
  await askFirst('Hello')
  await agree()
  await page.getByText('You said: Hello').waitFor()
  await picture('wrong-5-answer')
  // Where each download began: "bytes=16800000-" gives 16800000, and a request without a range
  // counts as 0. The highest start must be the break itself. Starting anew would give 0, and any
  // other place would mean bytes lost or fetched twice.
  const starts = hub.requests.map(({ range }) => Number(/bytes=(\d+)/.exec(range ?? '')?.[1] ?? 0))
  expect(Math.max(...starts)).toBe(breaksAt)
})

test('a provider answers the first question with nothing installed but the required service', async () => {
  // The same endpoint lists two models and answers any other path with a streamed text.
  const provider = await startModelEndpoint((response, { path }) => {
    response.end(
      path === '/v1/models' ? JSON.stringify({ data: [{ id: 'large' }, { id: 'small' }] }) : streamed('From afar.'),
    )
  })
  // The shared clean-up doesn't know this server, so the test has it stopped by itself.
  onTestFinished(provider.stop)
  await unpack()
  // Turns the local backend off and the cloud on, so that set-up can finish without the code host.
  await page.getByRole('switch', { name: 'Enable Llama.cpp - GGUF' }).click()
  await page.getByRole('switch', { name: 'Enable Hybrid Cloud' }).click()
  await button('Configure Hybrid Cloud providers').click()
  await page.getByRole('menuitem', { name: 'Go to Setup' }).click()
  await page.getByRole('textbox', { name: 'Base URL' }).fill(provider.url)
  await button('Fetch models').click()
  await page.getByText('Fetched 2 models').waitFor()
  await picture('cloud-1-provider')
  await button('Done').click()
  await button('Install & Continue').click()
  await button('Chat Settings').click()
  // The form starts with "large". Choosing the other one shows that the choice, and not the
  // default, reaches the provider.
  await button('Model: large').click()
  await page.getByRole('menuitemradio', { name: 'small' }).click()
  await picture('cloud-2-model')
  await page.keyboard.press('Escape')
  await ask(page, 'Hello')
  await page.getByText('From afar.').waitFor()
  await picture('cloud-3-answer')
  // The last request is the one for the answer, as the list of models was fetched before it.
  expect(JSON.parse(provider.requests.at(-1)!.body)).toMatchObject({ model: 'small' })
  // Nothing was asked of the code host, so no local backend was downloaded along the way.
  expect(releases.requests).toEqual([])
})
