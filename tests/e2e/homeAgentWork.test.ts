/** What the computer does while its user is away: it makes pictures, and its agents ask. */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { installFakeComfyUi, placeComfyModels } from '../fakes/comfyui/install.ts'
import { CATALOGUE_MODEL, installLocalModel, placeLocalModel } from '../fakes/llama-server/start.ts'
import { startTelegram, type FakeTelegram } from '../fakes/messengers/telegram.ts'
import { hum } from '../fakes/sound.ts'
import { startSpeechServer, type SpeechServer } from '../fakes/speechServer.ts'
import { startApp, type App } from './app.ts'
import { installHomeAgent, letAgentAsk, openPhone, setUpLanChat, signIn, type Phone } from './phone.ts'

/** Of the shipped preset "Draft Image". */
const MODELS = [
  'checkpoints/stabilityai---sdxl-turbo/sd_xl_turbo_1.0_fp16.safetensors',
  'nsfw_detector/Falconsai---nsfw_image_detection/model.safetensors',
]

let app: App
let phone: Phone
let workspace: string
let speech: SpeechServer
let telegram: FakeTelegram

beforeAll(async () => {
  ;[speech, telegram] = await Promise.all([startSpeechServer(), startTelegram()])
  // One server does both directions: it is the fallback for speaking here and for listening
  // further down.
  const endpoint = { enabled: true, baseUrl: speech.url }
  app = await startApp({
    env: { ZMBX_TELEGRAM_API: telegram.url },
    async prepare({ resources, userData }) {
      await installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 5 })
      await placeLocalModel(resources, 'unsloth/Qwen3.5-9B-GGUF/mmproj-F16.gguf')
      installFakeComfyUi(resources)
      placeComfyModels(resources, MODELS)
      await installHomeAgent(resources)
      // The application hasn't run yet, so the folder for its preferences may not exist.
      await mkdir(userData, { recursive: true })
      const textToSpeech = {
        enabled: true,
        selectedEngine: 'external',
        fallback: { ...endpoint, model: 'tts-1', voice: '' },
      }
      const preferences = { schemaVersion: 1, sections: { textToSpeech } }
      await writeFile(join(userData, 'preferences.json'), JSON.stringify(preferences))
    },
  })
  workspace = join(app.folders.home, 'Scans')
  await mkdir(workspace)
  // localStorage belongs to the loaded page, so the window has to be up before it is written to.
  // The reload afterwards makes the application read the new value.
  await app.page.getByRole('textbox', { name: 'Prompt' }).waitFor()
  const speechToText = { enabled: true, fallback: { ...endpoint, model: 'whisper-1' }, selectedSttEngine: 'external' }
  await app.page.evaluate((kept) => localStorage.setItem('speechToText', kept), JSON.stringify(speechToText))
  await app.page.reload()
  phone = await openPhone(await setUpLanChat(app))
  await signIn(phone)
})
afterAll(async () => {
  await phone?.close()
  await app?.stop()
  speech.stop()
  await telegram.stop()
})

test('a picture is made on the computer and shown on the phone', async () => {
  await phone.say('/imggen a red fox')
  await phone.page.getByRole('button', { name: 'Draft Image' }).click()
  await phone.hears('Generated using preset Draft Image')
  // The picture is found by its text alternative, which is the prompt.
  const picture = phone.page.getByRole('img', { name: 'a red fox' })
  // The width is 0 until the picture has loaded, so anything above 1 means that real image data
  // reached the phone.
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(1)
})

test('a picture that the model has made stands between its words', async () => {
  // A script within a script: JSON escapes its line breaks, so the outer model sees a single call
  // to media and the inner one gets the steps.
  const request = '!call comfyUI {"workflow":"Draft Image","prompt":"a lion"}\n!then\n!say One lion.'
  await phone.say(`!say Drawing.\n!call media ${JSON.stringify({ request })}`)
  // The model for tests answers the last it was told, which comes with the picture.
  await phone.hears('You said: Here is the generated image')
  const said = phone.page.locator('article:not(#typing)')
  // For the last three articles, tells which hold a picture: the words 'Drawing.', then the
  // picture, then the answer that follows it, which gives false, true, false.
  const order = await said.evaluateAll((all) => all.slice(-3).map((one) => one.querySelector('img') !== null))
  expect(order).toEqual([false, true, false])
})

test('a voice note is understood, and answered aloud', async () => {
  // A second of humming at 16,000 samples per second holds no words. The question heard below
  // comes from the speech server of the tests, so it proves that the recording went there.
  const buffer = Buffer.from(hum({ seconds: 1, rate: 16_000 }))
  await phone.page.locator('#files').setInputFiles({ name: 'note.wav', mimeType: 'audio/wav', buffer })
  await phone.page.getByRole('button', { name: 'Send', exact: true }).click()
  await phone.hears('You said: What can you see from the lighthouse?')
  await phone.page.locator('article:not(.mine)').getByRole('button', { name: 'Play' }).waitFor()
})

test('the Home Agent changes its settings once its user agrees', async () => {
  // The step after !then has to wait for the call, so 'Cooler now.' follows only once Confirm was
  // clicked.
  await phone.say('!call configureHomeAgent {"temperature":0.3}\n!then\n!say Cooler now.')
  await phone.hears('Temperature')
  await phone.page.getByRole('button', { name: 'Confirm' }).click()
  await phone.hears('Cooler now.')
  await phone.hears('Confirmed.')
})

test('an agent asks, and is answered from the phone', async () => {
  await letAgentAsk(app, workspace, 'Is the stamp from 2019 or 2016?')
  await phone.hears('Is the stamp from 2019 or 2016?')
  // Answer ties the next message to the question of the agent; the text 'Answer to' shows that
  // this is in effect before anything is said.
  await phone.page.getByRole('button', { name: 'Answer' }).click()
  await phone.page.getByText('Answer to').waitFor()
  // The reply is a script for the agent that asked. Its file in the workspace shows that it
  // arrived there and was carried out.
  await phone.say('!call write {"path":"year.txt","content":"2019"}\n!then\n!say Thank you.')
  await phone.hears('Thank you.')
  expect(await readFile(join(workspace, 'year.txt'), 'utf8')).toBe('2019')
})

test('in Telegram a spoken answer is a voice message', async () => {
  const { channel } = app.hostApi.homeAgent
  // The channel is set up through the host API, without the dialog and its test message, which is
  // why verified is set by hand. The reload lets the window take up the new settings.
  await channel.saveConfig('telegram', { token: telegram.token, chatId: '42' })
  await channel.savePrefs('telegram', { verified: true, enabled: true })
  await app.page.reload()
  // The file has to be known before the message that refers to it by its id.
  telegram.addFile('note', Buffer.from(hum({ seconds: 1, rate: 16_000 })))
  telegram.say('', 42, { voice: { file_id: 'note', mime_type: 'audio/wav' } })
  // The latest message is polled until it is a voice file and no longer text.
  await expect.poll(() => telegram.shown.at(-1)?.file).toBe('voice')
})
