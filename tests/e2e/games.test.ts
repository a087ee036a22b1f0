/** The game studio from a sentence to the arcade, with the small model and the small ComfyUI of the tests. */
import { readdirSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium, type Browser, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../src/shell/browser/findBrowser.ts'
import { installFakeComfyUi, placeComfyModels } from '../fakes/comfyui/install.ts'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { placeSystemPrograms, type SystemPrograms } from '../fakes/systemPrograms.ts'
import { startApp, type App } from './app.ts'
import { ask, askAndWait, choosePreset, promptField } from './prompt.ts'

let app: App
let page: Page
let browser: Browser
/**
 * Set in prepare, before the application is up. Each call gives the paths handed to the system so
 * far, in order: the played game first, the arcade second.
 */
let opened: SystemPrograms['opened']

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] })
  // The PATH with the placed programs is known only once prepare has the home folder, so this
  // object is handed over empty and filled there.
  const env: Record<string, string> = {}
  app = await startApp({
    env,
    async prepare({ home, resources }) {
      const programs = placeSystemPrograms(home)
      env.PATH = programs.PATH
      opened = programs.opened
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ oemVendorOverride: 'Oskir' }))
      await installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 2 })
      installFakeComfyUi(resources)
      placeComfyModels(resources, [
        'checkpoints/stabilityai---sdxl-turbo/sd_xl_turbo_1.0_fp16.safetensors',
        'nsfw_detector/Falconsai---nsfw_image_detection/model.safetensors',
      ])
    },
  })
  page = app.page
  await field().waitFor()
})
afterAll(async () => {
  // Either may still be undefined when beforeAll failed early.
  await browser?.close()
  await app?.stop()
})

/**
 * The locators are made anew on each call because page is replaced after the restart in the second
 * test; one kept from before would still point at the closed window.
 */
const field = () => promptField(page)
const button = (name: string) => page.getByRole('button', { name, exact: true })
const bar = () => page.getByRole('group', { name: 'Current game' })
/**
 * Writes one line of script for the test model: call('browser', { action: 'probe' }) gives !call
 * browser {"action":"probe"}. JSON escapes the line breaks inside the input, so a script nested in
 * it is not split into steps of the outer one.
 */
const call = (tool: string, input: object) => `!call ${tool} ${JSON.stringify(input)}`
/**
 * No step writes game.js first, so oldText has to match, character for character, the file that a
 * new game starts with.
 */
const edit = (oldText: string, newText: string) => call('edit', { path: 'game.js', edits: [{ oldText, newText }] })

async function work(request: string, ...steps: string[]) {
  await askAndWait(page, request, steps.join('\n!then\n'))
}

async function look(file: string): Promise<Page> {
  const shown = await browser.newPage()
  await shown.goto(pathToFileURL(file).href)
  return shown
}

test('a sentence becomes a game that the agent has tried and mended, with a cover, in the arcade', async () => {
  await choosePreset(page, 'Chat', 'Oskir Dodo Rurid')
  await bar().getByText('Describe the game you want and the agent starts building').waitFor()
  // The second edit makes draw call drawRocks, which no step defines, so the first probe meets a
  // page that throws. The third edit takes the call out again, and the same page is opened and
  // probed anew.
  await work(
    'A boat that dodges rocks',
    call('write', { path: 'design.md', content: '# Boat' }),
    edit("accent: '#4f8cff'", "accent: '#ffd23f'"),
    edit('function draw() {\n', 'function draw() {\n  drawRocks()\n'),
    call('browser', { action: 'open', url: 'index.html' }),
    call('browser', { action: 'probe' }),
    edit('  drawRocks()\n', ''),
    call('browser', { action: 'open', url: 'index.html' }),
    call('browser', { action: 'probe' }),
    call('browser', { action: 'screenshot' }),
    call('media', {
      request: '!call comfyUI {"workflow":"Draft Image","prompt":"a boat"}\n!then\n!say A boat.',
    }),
    call('game', { action: 'set_metadata', name: 'Harbour Light', description: 'Every boat finds home.' }),
    '!say Press Play.',
  )
  await bar().getByText('Every boat finds home.').waitFor()
  const [game] = await app.hostApi.games.list()
  // Turned into one text, so that the verdicts are found wherever the sessions keep the results of
  // the tools.
  const told = JSON.stringify(await app.hostApi.agentMode.bootstrapSessions())
  // A verdict ends at the first full stop, quote or backslash; the last two are what can follow a
  // text inside JSON.
  const verdicts = [...told.matchAll(/Verdict: ([^."\\]+)/g)].map(([, verdict]) => verdict)
  expect(verdicts).toEqual(['the page is throwing', 'running, drawing and listening for input'])

  // The browser step left its screenshot in the same folder; the other file is the picture of the
  // media step.
  const picture = readdirSync(join(game!.dir, 'generated')).find((name) => !name.startsWith('screenshot'))
  await work('Its cover, please', call('game', { action: 'set_icon', path: `generated/${picture}` }), '!say Done.')
  // naturalWidth is 0 until the picture has loaded, hence the poll.
  await expect
    .poll(() =>
      bar()
        .locator('img')
        .evaluate((cover: HTMLImageElement) => cover.naturalWidth),
    )
    .toBe(512)

  await button('Play').click()
  await expect.poll(opened).toEqual([game!.entryPath])
  const played = await look(game!.entryPath)
  await played.keyboard.down('ArrowLeft')
  // The key is still held down while the poll waits for x to read 16. The expression is a string
  // because game exists only inside the page.
  await expect.poll(() => played.evaluate('game.player.x')).toBe(16)

  await button('Add to Arcade').click()
  await button('Save').click()
  await page.getByText('Harbour Light is in your Arcade.').waitFor()
  await button('Open My Oskir Arcade').click()
  await expect.poll(() => opened().length).toBe(2)
})

test('the arcade works with the application closed, and leads to every game', async () => {
  await button('Choose which games show in My Oskir Arcade').click()
  await page.getByRole('checkbox', { name: 'Show Pong in My Oskir Arcade' }).uncheck()
  await button('Done').click()
  // The callback runs while the application is down, so whatever works in here works from the
  // files alone. It needs the game and the opened path that the test before left behind.
  app = await app.restart(async () => {
    const arcade = await look(opened()[1]!)
    const names = await arcade.getByRole('heading', { level: 2 }).allInnerTexts()
    // Pong is missing because it was unchecked above, and the new game stands before the others.
    expect(names).toEqual(['Harbour Light', 'Tic Tac Toe Beyond', 'Vector Circuit', 'Neon Drift'])
    const info = arcade.getByRole('button', { name: 'Generation info' }).first()
    await info.click()
    await arcade.getByText('A boat that dodges rocks').waitFor()
    await arcade.keyboard.press('Escape')
    expect(await info.getAttribute('aria-expanded')).toBe('false')
    await arcade.getByRole('link', { name: /Neon Drift/ }).click()
    await arcade.waitForFunction('__neon.snap().state === "title"')
  })
  page = app.page
  await field().waitFor()
})

test('a game written in one go is handed over when more is asked of it', async () => {
  await choosePreset(page, 'Chat', 'Oskir Rudiv Uzovo')
  await work(
    'A maze',
    call('write', { path: 'index.html', content: '<title>Maze</title>' }),
    call('write', { path: 'more.js', content: '' }),
    call('game', { action: 'set_metadata', name: 'Maze', description: 'Find the way out.' }),
    '!say Arrow keys.',
  )
  await bar().getByText('Find the way out.').waitFor()
  // The newest game comes first: Harbour Light from the first test still exists.
  const [maze] = await app.hostApi.games.list()
  // The exact list shows that the second write left no more.js, and that game.json came without a
  // write of its own.
  expect(readdirSync(maze!.dir).sort()).toEqual(['game.json', 'index.html'])

  // The line break in the summary stays escaped within this call. Once the summary reaches the
  // next agent, its second line is a step for the model there, so hearing it said proves that the
  // summary was handed on.
  const offer = { reason: 'The walls need art.', summary: 'A maze of 9 by 9 cells.\n!say I draw the walls.' }
  // Not askAndWait, since the offer stays open until Confirm is clicked.
  await ask(page, call('offer_game_agent', offer))
  await button('Confirm').waitFor()
  // The page that comes next is asked as well.
  await page.reload()
  await page.getByText('The walls need art.').last().waitFor()
  await button('Confirm').click()
  await page.getByText('I draw the walls.').last().waitFor()
  // The settings button now names the other preset, while the bar still shows the same game.
  await button('Oskir Dodo Rurid Settings').waitFor()
  await bar().getByText('Maze').waitFor()
})
