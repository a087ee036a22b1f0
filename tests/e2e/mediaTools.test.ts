/** Chats that make media: the model asks, ComfyUI works, and the answer goes on with what was made. */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { installFakeComfyUi, placeComfyModels } from '../fakes/comfyui/install.ts'
import { CATALOGUE_MODEL, installLocalModel, placeLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App } from './app.ts'
import { ask, lastRequest, promptField } from './prompt.ts'

let app: App
let page: Page

// One application serves both tests, and the second goes on in the chat of the first, so they
// can't be swapped or run singly.
beforeAll(async () => {
  app = await startApp({
    async prepare({ resources }) {
      await installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 5 })
      await placeLocalModel(resources, 'unsloth/Qwen3.5-9B-GGUF/mmproj-F16.gguf')
      installFakeComfyUi(resources)
      placeComfyModels(resources, [
        'checkpoints/stabilityai---sdxl-turbo/sd_xl_turbo_1.0_fp16.safetensors',
        'unet/black-forest-labs---FLUX.2-klein-4b-fp8/flux-2-klein-4b-fp8.safetensors',
        'clip/Comfy-Org---z_image_turbo/split_files/text_encoders/qwen_3_4b.safetensors',
        'vae/Comfy-Org---flux2-dev/split_files/vae/flux2-vae.safetensors',
        'nsfw_detector/Falconsai---nsfw_image_detection/model.safetensors',
      ])
    },
  })
  page = app.page
  await field().waitFor()
})
// `app` is undefined if the start itself failed.
afterAll(() => app?.stop())

const field = () => promptField(page)
/**
 * Looked up again at each use, so after a new question it means the new answer.
 */
const newest = () => page.getByRole('article', { name: 'Assistant response' }).last()
const picture = () => newest().getByRole('img', { name: 'Generated result' })

test('a chat has pictures made, step by step, and they are still there after a reload', async () => {
  // The entry in the history is found by this first message after the reload.
  await ask(page, 'Hello')
  await newest().getByText('You said: Hello').waitFor()
  // A script within a script: the chat calls `media`, whose request in turn calls `comfyUI` and
  // then says a sentence. `JSON.stringify` below escapes the line breaks, so the outer command
  // stays on one line.
  const request = '!call comfyUI {"workflow":"Draft Image","prompt":"a lion"}\n!then\n!say One lion.'
  await ask(page, `!call media ${JSON.stringify({ request })}`)
  // The model for tests answers the last it was told, which comes with the picture.
  await newest().getByText('You said: Here is the generated image to inspect:').waitFor()
  await newest().getByText('Generated media · Draft Image · 1 image').waitFor()
  // `count` doesn't wait, so it comes after the waits above.
  expect(await picture().count()).toBe(1)

  await page.reload()
  await page.getByRole('button', { name: 'History', exact: true }).click()
  const history = page.getByRole('complementary', { name: 'History' })
  await history
    .getByRole('button', { name: /^Hello/ })
    .first()
    .click()
  await newest().getByText('Generated media · Draft Image · 1 image').waitFor()
  await picture().waitFor()
  // An image element is there even when its file can't be loaded; only a decoded picture has a
  // width above 0.
  await expect.poll(() => picture().evaluate((shown) => (shown as HTMLImageElement).naturalWidth)).toBeGreaterThan(0)
})

test('a picture of the user’s is changed, and the chat goes on about it', async () => {
  await page.locator('#file-attachment').setInputFiles(join(import.meta.dirname, '../../modes/base/demo/house.jpg'))
  // Without this wait, the question could be sent before the picture is attached.
  await page.getByRole('img', { name: 'Image Preview' }).waitFor()
  const request = '!call comfyUiImageEdit {"workflow":"Edit By Prompt","prompt":"as a castle"}'
  await ask(page, `!call media ${JSON.stringify({ request })}`)
  await newest().getByText('Transformed image · Edit By Prompt · 1 image').waitFor()
  await newest().getByText('You said: Here is the generated image to inspect:').waitFor()

  // An ordinary question, so that the request examined below shows what the model still gets of
  // the earlier pictures.
  await ask(page, 'What is on it?')
  await newest().getByText('You said: What is on it?').waitFor()
  const last = JSON.stringify(await lastRequest(app))
  // The lion, the user's picture, and what was made of it.
  expect(last.match(/data:image\/(png|jpeg)/g)).toEqual(['data:image/png', 'data:image/jpeg', 'data:image/png'])
})
