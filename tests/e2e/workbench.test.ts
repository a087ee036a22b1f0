/** The image workbench with the small ComfyUI of the tests: what a user does there, and what is left of it afterwards. */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, expect, test } from 'vitest'
import type { ComfyUiPreset } from '../../src/common/types/preset.ts'
import { installFakeComfyUi, placeComfyModels } from '../fakes/comfyui/install.ts'
import { startApp, type App } from './app.ts'
import { findFaults } from './axe.ts'
import { behave } from './comfyUi.ts'
import { paintOver } from './maskEditor.ts'
import { ask, choosePreset, promptField } from './prompt.ts'

let app: App
afterEach(() => app.stop())

/**
 * These helpers are functions because `app` is assigned anew by each start and restart. A locator
 * that was kept would still point to the page of the application that has ended.
 */
const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const field = () => promptField(app.page)
const history = () => app.page.getByRole('complementary', { name: 'History' })
const result = () => app.page.getByRole('img', { name: 'Generated result' })
const picturesIn = (folder: string) => readdirSync(folder).filter((name) => name.endsWith('.png'))

/**
 * Model types whose folder has a different name. A type that isn't listed here is itself the name
 * of the folder.
 */
const FOLDERS: Record<string, string> = { nsfwdetector: 'nsfw_detector' }

/** With the models of one shipped preset. */
async function start(preset: string, behaviour = {}): Promise<void> {
  // The list of models comes from the shipped preset itself, so a model that is added there is
  // also placed here.
  const file = join(import.meta.dirname, '../../modes/base/presets', `${preset}.json`)
  const { requiredModels = [] } = JSON.parse(readFileSync(file, 'utf8')) as ComfyUiPreset
  app = await startApp({
    env: { FAKE_COMFYUI: JSON.stringify(behaviour) },
    prepare({ resources }) {
      installFakeComfyUi(resources)
      // The first slash in a model's name becomes three dashes, so that `a/b.safetensors` is one
      // file `a---b.safetensors` and not a file in a subfolder.
      placeComfyModels(
        resources,
        requiredModels.map(({ type, model }) => `${FOLDERS[type] ?? type}/${model.replace('/', '---')}`),
      )
    },
  })
  await field().waitFor()
}

test('a sentence becomes a picture; a killed application has kept it, and a deleted one stays away', async () => {
  // The sampler stops after its second step until `holdsAt` is null again. That keeps “Generating
  // 2/4” and the preview on the screen long enough to be looked at.
  await start('draft-image', { holdsAt: 2 })
  await button('Image Gen').click()
  await ask(app.page, 'A small boat')
  await app.page.getByText('Generating 2/4').waitFor()
  // The source tells the stages apart: a preview is a JPEG data URL, while the finished picture
  // has a `zmbx-media:` address.
  await expect.poll(() => result().getAttribute('src')).toMatch(/^data:image\/jpeg/)
  await behave(app, { holdsAt: null })
  await expect.poll(() => result().getAttribute('src')).toMatch(/^zmbx-media:/)
  // What it knows of the picture is on the disk a moment later.
  await expect.poll(() => existsSync(join(app.folders.media, 'records', 'index.json'))).toBe(true)
  // SIGKILL can't be caught, so nothing is saved on the way out. What the restarted application
  // shows must have been on the disk before.
  app.process.kill('SIGKILL')
  await app.exited

  app = await app.restart()
  await button('Image Gen').click()
  await button('History').click()
  await history().getByText('A small boat').click()
  // naturalWidth is 0 until a picture has loaded, so 512 shows that the file was really read and
  // not just that an image element exists.
  await expect.poll(() => result().evaluate((picture: HTMLImageElement) => picture.naturalWidth)).toBe(512)
  expect(picturesIn(app.folders.media)).toHaveLength(1)

  await button('Delete').click()
  await app.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await history().getByText('A small boat').waitFor({ state: 'hidden' })
  // The entry is already hidden, but only a new start shows that the deletion was stored too.
  app = await app.restart()
  await button('Image Gen').click()
  await button('History').click()
  // Waits for an entry that must be there, because count() below doesn't wait and would also find
  // 0 in a list that isn't filled yet.
  await history().getByText('New Image').waitFor()
  expect(await history().getByText('A small boat').count()).toBe(0)
})

test('a checker finds no fault with a picture, its history and the other modes', async () => {
  await start('draft-image')
  await button('Image Gen').click()
  await button('History').click()
  await ask(app.page, 'A small boat')
  await expect.poll(() => result().getAttribute('src')).toMatch(/^zmbx-media:/)
  const faults = [await findFaults(app.page)]
  for (const mode of ['Audio', 'Image Edit', 'Video', 'Image Gen']) {
    await button(mode).click()
    if (mode === 'Video') await button('Confirm').click()
    // The settings button carries the name of its mode. Waiting for it keeps the checker from
    // examining the mode that was open before.
    await button(`${mode} Settings`).waitFor()
    faults.push(await findFaults(app.page))
  }
  expect(faults.flat()).toEqual([])
})

test('a film is wound by its slider, also while the next one is made, and a wheel turns the page, not the number that was typed', async () => {
  await start('wan-video')
  await button('Video').click()
  await button('Confirm').click()
  await button('Video Settings').click()
  const width = app.page.getByRole('spinbutton').first()
  await width.fill('640')
  await width.hover()
  // fill() has left the focus in the field and the pointer is over it, which is when a browser may
  // let the wheel change a number. The value is compared after the film is made, so a late change
  // would show as well.
  await app.page.mouse.wheel(0, 100)

  await ask(app.page, 'A small boat')
  const film = app.page.locator('video')
  // The duration is NaN until the film's metadata has loaded, and NaN fails the comparison, so the
  // poll goes on until there is a film to wind.
  await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.duration)).toBeGreaterThan(0.9)
  const wind = async () => {
    const { x, y, width: length, height } = (await film.boundingBox())!
    await app.page.mouse.move(x + 20, y + height - 20)
    await app.page.mouse.down()
    await app.page.mouse.move(x + length - 20, y + height - 20, { steps: 9 })
    await app.page.mouse.up()
    await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0.8)
  }
  await wind()
  expect(await width.inputValue()).toBe('640')

  // Holds the second film at its first step, so that the older one is opened and wound while a run
  // is in progress.
  await behave(app, { holdsAt: 1 })
  await ask(app.page, 'A large boat')
  await app.page.getByText('Generating 1/').waitFor()
  await button('History').click()
  await history().getByText('A small boat').click()
  await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.duration)).toBeGreaterThan(0.9)
  await wind()
})

test('a picture that is dropped on the prompt arrives, also where the preset takes no text', async () => {
  await start('upscale')
  await choosePreset(app.page, 'Image Edit', 'Upscale')
  const { x, y } = (await field().boundingBox())!
  await app.page.evaluate(
    async (at) => {
      const canvas = new OffscreenCanvas(30, 20)
      // Chromium refuses convertToBlob on a canvas that has never had a context, so one is
      // requested although nothing is drawn.
      canvas.getContext('2d')
      const dataTransfer = new DataTransfer()
      dataTransfer.items.add(new File([await canvas.convertToBlob()], 'sea.png', { type: 'image/png' }))
      const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer })
      // The event goes to the topmost element at that point and bubbles from there, so a handler
      // on an element around it gets it too.
      document.elementFromPoint(at.x, at.y)!.dispatchEvent(drop)
    },
    { x: x + 20, y: y + 20 },
  )
  await result().waitFor()
})

/** A picture for the preset of this name, whose mask editor is open then. */
async function openEditor(preset: string): Promise<void> {
  await choosePreset(app.page, 'Image Edit', preset)
  await button('Image Edit Settings').click()
  // The expected numbers rest on this width: `of: 300` for the mask, and 622 - 322 = 300 for the
  // larger canvas.
  const buffer = await sharp({ create: { width: 300, height: 200, channels: 3, background: '#2196f3' } })
    .png()
    .toBuffer()
  await app.page.locator('input[type=file]').last().setInputFiles({ name: 'sea.png', mimeType: 'image/png', buffer })
  await button('Open Mask Editor').click()
}

test('what is painted over, and not cleared, is what ComfyUI paints anew, and is there again in the editor', async () => {
  await start('inpaint')
  await openEditor('Inpaint')
  // Makes a first mark for the clearing to remove. Any of it left in the middle row would widen
  // the range from 135 to 185 that is expected below.
  await app.page.getByRole('application').click({ position: { x: 20, y: 100 } })
  await button('Clear the mask').click()
  await paintOver(app.page)
  await ask(app.page, 'A lighthouse')
  await expect.poll(() => middleRow(0)).toEqual({ left: 135, right: 185, of: 300 })

  await button('Open Mask Editor').click()
  const painted = () =>
    app.page.getByRole('application').evaluate((canvas: HTMLCanvasElement) => {
      const { data } = canvas.getContext('2d')!.getImageData(0, canvas.height / 2, canvas.width, 1)
      // Samples both sides of both edges: 134 and 185 lie just outside the mask, 135 and 184 just
      // inside. The editor has paint where the uploaded picture has its hole, so alpha is 255 here
      // and 0 there.
      return [134, 135, 184, 185].map((x) => data[x * 4 + 3])
    })
  await expect.poll(painted).toEqual([0, 255, 255, 0])
})

test('a picture stays where it was put on its larger canvas, step by step', async () => {
  await start('outpaint')
  await openEditor('Outpaint')
  const picture = app.page.getByRole('application')
  for (let step = 0; step < 3; step += 1) await picture.press('ArrowRight')
  await button('Done').click()
  await ask(app.page, 'The open sea')
  // In the centre the picture would begin at (896 - 300) / 2 = 298. It begins at 322, which is 24
  // pixels further: three presses of 8 each.
  await expect.poll(() => middleRow(255)).toEqual({ left: 322, right: 622, of: 896 })
})

/** Where the only uploaded picture with a hole in it has this alpha, in its middle row. */
async function middleRow(alpha: number) {
  const folder = join(app.folders.resources, 'ComfyUI', 'input')
  for (const name of picturesIn(folder).filter((file) => file !== 'example.png')) {
    // ensureAlpha gives a picture without transparency a fourth channel, so the index below can
    // count four bytes for each pixel.
    const { data, info } = await sharp(join(folder, name)).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
    // Counted in pixels, not bytes. For 300 by 200 it is 100 * 300 = 30000, and the alpha of x =
    // 135 is at (30000 + 135) * 4 + 3.
    const start = (info.height / 2) * info.width
    const row = Array.from({ length: info.width }, (_, x) => data[(start + x) * 4 + 3])
    // Pictures with no transparent pixel in this row are passed over. `right` is one past the last
    // match, so right - left is the width: 185 - 135 = 50.
    if (row.includes(0)) return { left: row.indexOf(alpha), right: row.lastIndexOf(alpha) + 1, of: info.width }
  }
  // No such picture has arrived yet. The polls above then simply ask again.
  return undefined
}
