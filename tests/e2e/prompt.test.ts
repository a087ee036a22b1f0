/*
 * Drives the app's window through the prompt, from attachments and history to layout and presets,
 * and checks what reaches the model server. One app is started for all tests, with a local model,
 * two placeholder model files and a document in the home folder. The tests share its page and its
 * stored conversations, so their order matters: the history test opens the conversation that the
 * first test began. Where the window alone can't prove a result, the last request to the server is
 * read as text.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App, type AppFolders } from './app.ts'
import { askAndWait, lastRequest, promptField } from './prompt.ts'

/** Of the shipped catalogue: what the model sees with, and one that reads documents. */
const ITS_EYES = 'unsloth---Qwen3.5-9B-GGUF/mmproj-F16.gguf'
const READER = 'Qwen---Qwen3-Embedding-0.6B-GGUF/Qwen3-Embedding-0.6B-Q8_0.gguf'
const DOCUMENT = 'Big lamps burn three litres of oil each night.'

let app: App
let page: Page

async function prepare({ resources, home }: AppFolders) {
  await installLocalModel(resources, CATALOGUE_MODEL)
  const models = join(resources, 'models', 'LLM')
  for (const file of [join(models, 'ggufLLM', ITS_EYES), join(models, 'embedding', 'llamaCPP', READER)]) {
    await mkdir(dirname(file), { recursive: true })
    // The content is no model at all; what counts is that a file lies at the path where the
    // catalogue's model would be.
    await writeFile(file, '{}')
  }
  await writeFile(join(home, 'lamps.md'), DOCUMENT)
}

beforeAll(async () => {
  app = await startApp({ prepare })
  page = app.page
  await app.printed('startup step: ready')
})
// `app` is still undefined if the start failed; the question mark keeps that first error from
// being followed by a second.
afterAll(() => app?.stop())

const field = () => promptField(page)
const messages = () => page.getByRole('main')

/**
 * As one string, so that a test can look for a text wherever it sits in the request. Quotes within
 * texts are escaped in it.
 */
const received = async () => JSON.stringify(await lastRequest(app))

test('an attached picture and a document reach the model with their question', async () => {
  const picture = join(import.meta.dirname, '../../modes/base/demo/house.jpg')
  await page.locator('#file-attachment').setInputFiles([picture, join(app.folders.home, 'lamps.md')])
  // Both attachments must show before the question goes out, else it could leave without them.
  await page.getByRole('img', { name: 'Image Preview' }).waitFor()
  await page.getByRole('button', { name: 'Remove from context' }).waitFor()

  await askAndWait(page, 'How much oil do big lamps burn?')
  const request = await received()
  // Forty characters of base64 are the first 30 bytes of the file, enough to tell that this
  // picture was sent without searching for all of it.
  expect(request).toContain((await readFile(picture)).toString('base64').slice(0, 40))
  expect(request).toContain(DOCUMENT)
  await page.getByRole('button', { name: 'Source Docs' }).click()
  await page.getByText('Source: lamps.md (Lines 1-1)').waitFor()
  expect(await page.getByRole('img', { name: 'Image Preview' }).count()).toBe(0)
  expect(await field().inputValue()).toBe('')
})

test('pictures are taken for what their bytes are, and half a one is refused with the reason', async () => {
  const picture = () => sharp({ create: { width: 90, height: 60, channels: 3, background: 'teal' } })
  const png = await picture().png().toBuffer()
  // Names and contents differ on purpose: the first is a WebP called `.jpg`. The last lacks its
  // final 40 bytes, so it starts like a sound JPEG and only fails when it is decoded to the end.
  const files = {
    'from-the-web.jpg': await picture().webp().toBuffer(),
    'moving.gif': await picture().gif().toBuffer(),
    'small.avif': await picture().avif().toBuffer(),
    'drawing.svg':
      '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><rect width="90" height="60"/></svg>',
    'sign.ico': Buffer.concat([iconHead(png.length), png]),
    'cut.jpg': (await picture().jpeg().toBuffer()).subarray(0, -40),
  }
  const paths = Object.keys(files).map((name) => join(app.folders.home, name))
  for (const [index, content] of Object.values(files).entries()) await writeFile(paths[index], content)
  await page.locator('#file-attachment').setInputFiles(paths)
  await page.getByText('Could not attach cut.jpg. The image is damaged, incomplete').waitFor()
  await askAndWait(page, 'Which colour is this?')
  // Six files less the refused one make five. The conversation may hold older pictures, so only
  // the last five PNGs count. The pattern stops at a quote or backslash, where the data ends in
  // the JSON text.
  const sent = [...(await received()).matchAll(/data:image\/png;base64,([^"\\]+)/g)].slice(-5)
  const sizes = sent.map(async ([, data]) => {
    const { format, width, height } = await sharp(Buffer.from(data, 'base64')).metadata()
    return `${format} ${width} ${height}`
  })
  expect(await Promise.all(sizes)).toEqual(Array<string>(5).fill('png 90 60'))
})

/** Of an icon that holds one PNG of 90 by 60. */
function iconHead(size: number): Buffer {
  const head = Buffer.from([0, 0, 1, 0, 1, 0, 90, 60, 0, 0, 1, 0, 32, 0, 0, 0, 0, 0, 22, 0, 0, 0])
  // The four zeros from index 14 give way to the PNG's length, lowest byte first: 300 would be 44,
  // 1, 0, 0. The head is 22 bytes long, and the caller puts the PNG right behind it.
  head.writeUInt32LE(size, 14)
  return head
}

test('a conversation is renamed, found and deleted in the history', async () => {
  await page.getByRole('button', { name: 'History', exact: true }).click()
  const history = page.getByRole('complementary', { name: 'History' })
  // Begins a new conversation, so that renaming and deleting leave the one of the first test
  // alone.
  await history.getByRole('button', { name: 'Add' }).click()
  await askAndWait(page, 'Where do puffins sleep?')

  await history.getByRole('button', { name: 'Where do puffins sleep? options' }).click()
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await page.getByRole('textbox', { name: 'Title' }).fill('Birds')
  await page.keyboard.press('Enter')
  await history.getByRole('button', { name: 'Birds', exact: true }).waitFor()

  // The title is "Birds" by now, so a hit for "puffins" can come only from the messages.
  await history.getByRole('searchbox').fill('puffins')
  const titles = () => history.getByRole('listitem').allInnerTexts()
  expect(await titles()).toEqual([expect.stringContaining('Birds')])

  await history.getByRole('button', { name: 'Birds options' }).click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await history.getByText('Nothing matches that search.').waitFor()

  await field().fill('Half a thou')
  // An unsent draft has to survive a reload. It is cleared afterwards so that it doesn't get into
  // a later question.
  await page.reload()
  await expect.poll(() => field().inputValue()).toBe('Half a thou')
  await field().clear()
  await page.getByRole('button', { name: 'History', exact: true }).click()
  await history.getByRole('button', { name: 'How much oil do big lamps burn?', exact: true }).click()
  await messages().getByText('You said: ').first().waitFor()
  expect((await titles()).join()).not.toContain('Birds')
})

test('a panel lies over the prompt where room is short, else beside it', async () => {
  await page.reload()
  await page.getByRole('button', { name: 'History', exact: true }).click()
  const panel = page.getByRole('complementary', { name: 'History' })
  const overlap = async () => {
    const [left, right] = await Promise.all([panel.boundingBox(), messages().boundingBox()])
    // How far the panel's right edge reaches past the left edge of the messages: 400 when it
    // covers them by that much, 0 when they begin where it ends.
    return left!.x + left!.width - right!.x
  }
  await page.setViewportSize({ width: 1440, height: 900 })
  await expect.poll(overlap).toBe(400)
  await page.setViewportSize({ width: 1600, height: 900 })
  await expect.poll(overlap).toBe(0)
})

test('a preset is picked by keyboard above the mode buttons', async () => {
  const poet = {
    type: 'chat',
    name: 'Poet',
    category: 'chat',
    backends: ['llamaCPP'],
    displayPriority: 1,
    systemPrompt: 'Answer in verse.',
  }
  expect(await app.hostApi.saveUserPreset(JSON.stringify(poet))).toBe(true)
  // The page is loaded anew to have the saved preset among its buttons.
  await page.reload()
  await field().waitFor()

  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('ArrowUp')
  const focused = page.locator(':focus')
  // Walks on until the focused button names the preset, so its place in the row doesn't matter. If
  // it were missing, only the test's time limit would end the loop.
  while (!(await focused.textContent())?.includes('Poet')) await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  await page.getByRole('status', { name: 'Active preset: Poet' }).waitFor()

  // The field has the focus again.
  await page.keyboard.type('Hello')
  await page.keyboard.press('Enter')
  await messages().getByText('You said: Hello').waitFor()
  // The status shows the choice; the system prompt in the request shows that it took effect.
  expect(await received()).toContain('Answer in verse.')
})
