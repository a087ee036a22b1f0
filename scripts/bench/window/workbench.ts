/** The image workbench: a gallery of 5,000 pictures that opens and scrolls, and a stroke on a picture of 4096 x 4096. */
import { link, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import type { MediaItem } from '../../../src/common/types/media.ts'
import { startApp, type AppFolders } from '../../../tests/e2e/app.ts'
import { installFakeComfyUi } from '../../../tests/fakes/comfyui/install.ts'
import type { BenchRow } from '../../bench.ts'
import { amount } from '../measure.ts'

/**
 * Files and items are both made from this number: item 7 shows 7.png, which fillMediaFolder has to
 * have put there.
 */
const PICTURES = amount(5000, 50)
const MEASURE_MS = amount(4000, 400)

/**
 * Random pixels hardly compress, so the files have a weight that one plain colour would not give
 * them. The caller picks the format and starts the work with toBuffer().
 */
const noise = (size: number) =>
  sharp({
    create: {
      width: size,
      height: size,
      channels: 3,
      background: '#000',
      noise: { type: 'gaussian', mean: 128, sigma: 40 },
    },
  })

/** A small picture lies beside each, as after a run. */
async function fillMediaFolder({ media, resources }: AppFolders) {
  installFakeComfyUi(resources)
  const small = join(media, 'small')
  await mkdir(small, { recursive: true })
  await writeFile(join(media, '0.png'), await noise(1024).png().toBuffer())
  await writeFile(join(small, '0.png.webp'), await noise(240).webp().toBuffer())
  // The pictures are hard links to one file, so thousands of them take the disk space of one.
  // Counting starts at 1 because 0.png is the file that the links point to.
  for (let at = 1; at < PICTURES; at += 1) {
    await link(join(media, '0.png'), join(media, `${at}.png`))
    await link(join(small, '0.png.webp'), join(small, `${at}.png.webp`))
  }
}

/**
 * Each picture is an hour older than the one before: number 48 was made two days ago.
 */
const items = Array.from({ length: PICTURES }, (_, at): MediaItem => ({
  ...{ id: `picture-${at}`, type: 'image', state: 'done', mode: 'imageGen', imageUrl: `zmbx-media://media/${at}.png` },
  createdAt: Date.now() - at * 3_600_000,
  settings: { preset: 'Draft Image', prompt: `Boat ${at}` },
}))

export async function bench(): Promise<BenchRow[]> {
  let app = await startApp({ prepare: fillMediaFolder })
  try {
    await app.hostApi.mediaItems.save(items)
    // The restarted window finds the saved items from its start. `app` is replaced here so that
    // the rest of the code, and the stop at the end, reach the application that now runs.
    app = await app.restart()
    const { page } = app
    await page.setViewportSize({ width: 1440, height: 951 })
    await page.locator('#mode-button-imageGen').click()
    await page.waitForTimeout(2000)
    // Measured before the gallery opens, as the rate that the machine reaches without work.
    const idle = await frameRate(page, '() => {}')
    // The function is sent into the page as source text, so openGallery can use nothing from this
    // module.
    const opened = await page.evaluate(openGallery)
    const scrolled = await frameRate(page, "() => (document.querySelector('#history-panel .body').scrollTop += 40)")
    // The button that opened the gallery is clicked again before the stroke is measured.
    await page.locator('#show-history-button').click()
    const drawn = await strokeRate(page)
    const reference = `${idle} while nothing happens`
    return [
      { name: `Open a gallery of ${PICTURES} pictures`, value: `${opened} ms`, reference: 'at most 200 ms' },
      { name: 'Scroll it, 40 px a frame', value: `${scrolled} frames/s`, reference },
      { name: 'Paint a mask on 4096 x 4096 pixels', value: `${drawn} frames/s`, reference },
    ]
  } finally {
    await app.stop()
  }
}

/** Until the pictures of the first rows are there. */
async function openGallery(): Promise<number> {
  const page = globalThis.document
  const start = performance.now()
  page.querySelector<HTMLElement>('#show-history-button')!.click()
  const isShown = () => {
    // Nine pictures must be in the panel: with fewer, the wait below would not end.
    const pictures = [...page.querySelectorAll<HTMLImageElement>('#history-panel .thumbnail img')].slice(0, 9)
    // The length is checked first because every() is true of an empty list. naturalWidth stays 0
    // until the image has loaded far enough to have a size.
    return pictures.length === 9 && pictures.every(({ naturalWidth }) => naturalWidth > 0)
  }
  // Looks once a frame, so the time is exact to about one frame.
  while (!isShown()) await new Promise(requestAnimationFrame)
  return Math.round(performance.now() - start)
}

/**
 * Runs `act` once a frame for MEASURE_MS and returns frames per second: 200 frames in 4,000 ms
 * make 50. The action comes as text, since a function can't be handed to the page as an argument.
 */
function frameRate(page: Page, act: string): Promise<number> {
  return page.evaluate(
    async ([code, ms]) => {
      const run = new Function(`return ${code}`)() as () => void
      const start = performance.now()
      let frames = 0
      for (; performance.now() - start < ms; frames += 1) {
        run()
        await new Promise(requestAnimationFrame)
      }
      // Divides by the time that really passed, as the last frame may end after the limit.
      return Math.round((1000 * frames) / (performance.now() - start))
    },
    [act, MEASURE_MS] as const,
  )
}

async function strokeRate(page: Page): Promise<number> {
  await page.locator('#mode-button-imageEdit').hover()
  await page.locator('[data-zmbx-preset-name=Inpaint]').click()
  await page.locator('#advanced-settings-button').click()
  // The large picture exists in memory alone and reaches the page through its file input.
  const buffer = await noise(4096).jpeg().toBuffer()
  const picker = page.locator('input[type=file][aria-label="Original Image"]')
  await picker.setInputFiles({ name: 'large.jpg', mimeType: 'image/jpeg', buffer })
  await page.getByRole('button', { name: 'Open Mask Editor' }).click()
  const { x, y, width, height } = (await page.getByRole('application').boundingBox())!
  await page.mouse.move(x + width / 2, y + height / 2)
  await page.mouse.down()
  // Not awaited: the page counts frames while the loop below moves the mouse. Awaiting it here
  // would measure a brush that stands still.
  const rate = frameRate(page, '() => {}')
  let isDrawing = true
  void rate.finally(() => (isDrawing = false))
  for (let step = 0; isDrawing; step += 1) {
    // Both factors stay between 0.1 and 0.9, so the pointer keeps inside the canvas. The different
    // divisors make it wander over the picture instead of following one circle.
    await page.mouse.move(x + width * (0.5 + 0.4 * Math.sin(step / 10)), y + height * (0.5 + 0.4 * Math.cos(step / 13)))
  }
  await page.mouse.up()
  return rate
}
