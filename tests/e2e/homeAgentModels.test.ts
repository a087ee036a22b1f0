/** What needs a model that isn't there, and what only some models can do, asked from a phone. */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startHub, type FakeHub } from '../fakes/hub/hub.ts'
import { installFakeLlamaServer } from '../fakes/llama-server/start.ts'
import { startApp, type App, type AppFolders } from './app.ts'
import { installHomeAgent, openPhone, setUpLanChat, signIn, type Phone } from './phone.ts'
import { lastRequest } from './prompt.ts'

/**
 * In bytes: the model below is 24,000,000 long, and the pause of its download comes at 12,000,000,
 * half of it.
 */
const MB = 1_000_000
const MODEL = 'Qwen3.5-9B-Q4_K_M.gguf'

let app: App
let phone: Phone
let hub: FakeHub

beforeAll(async () => {
  // Of the shipped catalogue: the first that a new computer is offered.
  hub = await startHub({ 'unsloth/Qwen3.5-9B-GGUF': { files: { [MODEL]: 24 * MB, 'mmproj-F16.gguf': '{}' } } })
  app = await startApp({
    // Only the server is put in place, and no model, so that the first question has to ask for
    // one.
    async prepare({ resources }: AppFolders) {
      const server = join(resources, 'LlamaCPP', 'llama-cpp', 'llama-server')
      await mkdir(dirname(server), { recursive: true })
      await installFakeLlamaServer(server)
      await installHomeAgent(resources)
      const settings = join(resources, 'settings.json')
      // A missing file counts as empty settings; those already there are kept, and only the
      // endpoint is added.
      const own = JSON.parse(await readFile(settings, 'utf8').catch(() => '{}')) as object
      await writeFile(settings, JSON.stringify({ ...own, huggingfaceEndpoint: hub.url }))
    },
  })
  phone = await openPhone(await setUpLanChat(app))
  await signIn(phone)
})
afterAll(async () => {
  await phone?.close()
  await app?.stop()
  hub?.stop()
})

test('a model that an answer needs is downloaded with a yes from the phone', async () => {
  // Holds the download at the half until the phone has shown a percentage. Without the pause it
  // could be over before any progress was seen.
  const isTold = Promise.withResolvers<void>()
  hub.behave(`unsloth/Qwen3.5-9B-GGUF/${MODEL}`, { pause: { at: 12 * MB, until: isTold.promise } })
  await phone.say('Does the last train wait?')
  await phone.hears('I need to download')
  await phone.page.getByRole('button', { name: 'Confirm' }).click()
  await phone.hears(/Downloading .* — \d+%/)
  isTold.resolve()
  await phone.hears('Download complete.')
  await phone.hears('You said: Does the last train wait?')
})

// Goes on with the model that the test before has downloaded; the confirmation below is for the
// part that is needed to see.
test('a picture that was sent reaches a model that sees', async () => {
  const picture = join(import.meta.dirname, '../../modes/base/demo/house.jpg')
  await phone.page.locator('#files').setInputFiles(picture)
  await phone.say('What house is this?')
  // What the model sees with comes only when it is needed.
  await phone.page.getByRole('button', { name: 'Confirm' }).click()
  await phone.hears(/You said:\s*What house is this/)
  // The picture is shown in the owner's own message.
  expect(await phone.page.locator('article.mine img').count()).toBe(1)
  // Looks at what the model was really sent: the picture has to be in the request as a data URL,
  // and not just on the phone.
  const body = JSON.stringify(await lastRequest(app))
  expect(body).toMatch(/data:image\/\w+;base64,/)
})
