import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { startApp, type App, type AppFolders } from './app.ts'
import { ask, promptField } from './prompt.ts'
import { askToLeaveStation, enterStation, leaveTour, newDocument } from './station.ts'

const PASSCODE = 'open sesame'

let app: App
let page: Page

const prepareStation = (settings: Record<string, unknown>) => async (folders: AppFolders) => {
  await installLocalModel(folders.resources, CATALOGUE_MODEL, { pieceMs: 10 })
  await writeFile(join(folders.resources, 'settings.json'), JSON.stringify(settings))
}

beforeAll(async () => {
  // Set-up would install them.
  const disabledBackends = ['comfyui-backend', 'qwen3-tts-backend', 'whisper-backend']
  app = await startApp({
    async prepare(folders) {
      await prepareStation({ disabledBackends })(folders)
      const left = join(folders.userData, 'conversations-demo')
      await mkdir(left, { recursive: true })
      await writeFile(join(left, '1.json'), 'The last visitor asked.')
    },
  })
  page = app.page
  await field().waitFor()
})
afterAll(() => app?.stop())

const field = () => promptField(page)
const button = (name: string) => page.getByRole('button', { name, exact: true })
const answer = () => page.getByRole('article', { name: 'Assistant response' })
const history = () => page.getByRole('complementary', { name: 'History' })
const tour = (title: string) => page.getByRole('dialog', { name: title })

/** A question whose answer goes on for half a minute. */
async function startLongAnswer(question: string) {
  await ask(page, `${question}\n!clock 3000`)
  await answer()
    .getByText(/\d{13}/)
    .waitFor()
}

/** Everything that the application has stored below the user's folder, by file, without what it is just writing. */
async function storedFiles(): Promise<Record<string, string>> {
  const entries = await readdir(app.folders.userData, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.tmp'))
    .map((entry) => join(entry.parentPath, entry.name))
  return Object.fromEntries(
    await Promise.all(
      paths.map(async (path) => [path.slice(app.folders.userData.length + 1), await readFile(path, 'utf8')] as const),
    ),
  )
}
const filesWith = (files: Record<string, string>, text: string) =>
  Object.keys(files).filter((name) => files[name].includes(text))

test('what was left of a visitor when the owner came back is gone with the next start', async () => {
  await expect.poll(async () => filesWith(await storedFiles(), 'The last visitor asked.')).toEqual([])
})

test('a station is set up on one page, and can’t be entered before it has an Admin Passcode', async () => {
  await button('App Settings').click()
  await button('Setup Wizard').waitFor()
  expect(await button('Enter').count()).toBe(0)
  expect(await app.hostApi.demoMode.enter()).toMatchObject({ success: false })
  await button('Setup Wizard').click()
  await page.getByRole('switch', { name: /Shared Use/ }).click()

  await page.getByText('Set an Admin Passcode to turn Shared Use Mode on.').waitFor()
  expect(await button('Done').isDisabled()).toBe(true)
  await page.getByLabel('Admin Passcode', { exact: true }).fill(PASSCODE)
  await page.getByLabel('Confirm Admin Passcode').fill(PASSCODE)
  await page.getByLabel('Reset after (seconds)').fill('3')
  await page.getByText('It is deleted at each reset and each restart.').waitFor()
  // What visitors may change is forgotten, too.
  await page.getByRole('checkbox', { name: 'Lock app settings' }).click()
  await button('Done').click()
  await page.getByText('Zembrix restarts in Shared Use when you continue.').waitFor()
  // The owner has something to finish first.
  await page.getByRole('switch', { name: /Shared Use/ }).click()
  await button('Continue').click()
  await field().waitFor()
})

test('whoever turns Shared Use on keeps the answer that still runs, and visitors see nothing of it', async () => {
  await startLongAnswer('The owner asks.')
  // App Settings is still open.
  await enterStation(page)

  await button('History').click()
  await history().waitFor()
  expect([await answer().count(), await page.getByText('The owner asks.').count()]).toEqual([0, 0])
  const files = await storedFiles()
  const [conversation] = filesWith(files, 'The owner asks.')
  expect(conversation).toMatch(/^conversations\/[^/]+\.json$/)
  expect(files[conversation]).toMatch(/\d{13} \d{13}/)
})

/** Without what visitors leave. Every start notes the conversation that it opens, so the index changes. */
async function ownersFiles(): Promise<Record<string, string>> {
  const files = Object.entries(await storedFiles())
  return Object.fromEntries(files.filter(([name]) => !/-demo[/.]|^conversations\/index/.test(name)))
}

let before: Record<string, string>

function howItPoints(selector: string) {
  const target = document.querySelector(selector)!.getBoundingClientRect()
  const stop = document.querySelector('[role=dialog]')!.getBoundingClientRect()
  const gap = Math.round(Math.max(target.top - stop.bottom, stop.top - target.bottom))
  return {
    // Where room is short it comes closer.
    isNear: gap >= 0 && gap <= 20,
    isBeside: stop.left < target.right && target.left < stop.right,
    isWhole: stop.left >= 16 && stop.top >= 16 && stop.right <= innerWidth - 16 && stop.bottom <= innerHeight - 16,
  }
}

test('the tour points at what it speaks of, at every size, and ends at an example to try', async () => {
  const targets = ['#contextual-help-toggle', '#mode-buttons', '#prompt-input', '#send-button']
  const titles = ['Welcome to Dravix Zembrix!', 'Pick your Mode', 'Unified Prompt', 'Ready to start?']
  const sizes = [
    { width: 720, height: 480 },
    { width: 1440, height: 951 },
  ]
  await newDocument(page, () => page.reload())
  for (const [at, title] of titles.entries()) {
    await tour(title)
      .getByText(`${at + 1} of 4`)
      .waitFor()
    for (const size of sizes) {
      await page.setViewportSize(size)
      await expect
        .poll(() => page.evaluate(howItPoints, targets[at]))
        .toEqual({ isNear: true, isBeside: true, isWhole: true })
    }
    await page.keyboard.press('ArrowRight')
  }
  await page.getByRole('group', { name: 'Example prompt' }).getByRole('button', { name: 'Apply' }).click()
  expect(await field().inputValue()).toBe('Why does bread smell so good while it bakes?')
})

test('a visitor who walks away leaves nothing to the next one, not even an answer that still runs', async () => {
  before = await ownersFiles()
  await field().fill('The visitor copies.')
  await field().press('Control+a')
  await field().press('Control+c')
  await app.hostApi.cloudProvider.saveKey('custom', "the visitor's key")
  const address = 'https://visitor.example'
  await app.hostApi.updateLocalSettings({ webSearchAddress: address, huggingfaceEndpoint: address })
  const serviceStarts = () => app.output().split('started server ai-backend').length
  const startsBefore = serviceStarts()
  await app.hostApi.mcp.addServer('visitors', { command: 'visitors-program' })
  await startLongAnswer('The visitor asks.')
  expect(filesWith(await storedFiles(), 'The visitor asks.')).toEqual([expect.stringMatching(/^conversations-demo\//)])
  // A page counts as touched from its second second on; the answer tells the time.
  await answer()
    .getByText(/(\d{13} ){150}/)
    .waitFor()
  await page.mouse.click(300, 300)
  // Each look of the test at the page counts as use, so there is only this one.
  await newDocument(page, () =>
    page.evaluate(
      () =>
        new Promise<void>((resolve) => {
          const looking = setInterval(() => {
            const reset = [...document.querySelectorAll('button')].find((element) =>
              element.innerText.startsWith('Reset ('),
            )
            if (!reset) return
            clearInterval(looking)
            resolve()
            reset.click()
          }, 50)
        }),
    ),
  )

  expect([await answer().count(), await page.getByText('The visitor asks.').count()]).toEqual([0, 0])
  expect(filesWith(await storedFiles(), 'The visitor asks.')).toEqual([])
  expect(await app.hostApi.cloudProvider.getKey('custom')).toBeNull()
  expect((await app.hostApi.getLocalSettings()).webSearchAddress).toBe('')
  expect(JSON.stringify(await app.hostApi.mcp.listServers())).not.toContain('visitors')
  expect((await app.hostApi.getKernelSnapshot()).state.chatTurns).toEqual([])
  // Until it starts again, it goes on with the visitor's address.
  await expect.poll(serviceStarts).toBe(startsBefore + 1)
  await leaveTour(page)
  await field().press('Control+v')
  expect(await field().inputValue()).toBe('')
})

test('only the Admin Passcode leads out, and the owner finds everything as it was', async () => {
  expect(await app.hostApi.demoMode.leave()).toEqual({ success: false, error: 'The Admin Passcode is wrong' })
  const passcode = await askToLeaveStation(page)
  await passcode.fill('open')
  await passcode.press('Enter')
  await page.getByRole('alert').getByText('That passcode is wrong.').waitFor()
  await passcode.fill(PASSCODE)
  await newDocument(page, () => passcode.press('Enter'))

  expect(await ownersFiles()).toEqual(before)
  await button('History').click()
  await history()
    .getByRole('button', { name: /^The owner asks\./ })
    .first()
    .click()
  await answer()
    .getByText(/\d{13} \d{13}/)
    .waitFor()
})

test('a kiosk whose settings can’t be read any more stays shut, and the Admin Passcode still opens it', async () => {
  const first = await startApp({
    prepare: prepareStation({ isDemoModeEnabled: true, demoModePasscode: PASSCODE }),
  })
  const settingsFile = join(first.folders.resources, 'settings.json')
  const station = await first.restart(async () => {
    await rm(settingsFile)
    await mkdir(settingsFile)
  })
  onTestFinished(() => station.stop())
  page = station.page
  await leaveTour(page)

  const refusal = page.getByText('Clicking this feature is disabled during demo.')
  await ask(page, 'https://example.org')
  await answer().getByRole('link').click()
  await refusal.waitFor()
  await refusal.waitFor({ state: 'detached' })
  await button('Models').click()
  await refusal.waitFor()
  await refusal.waitFor({ state: 'detached' })
  await button('Close').click()
  await station.closeWindow()
  await refusal.waitFor()

  await expect(station.hostApi.mcp.addServer('visitors', { command: 'visitors-program' })).rejects.toThrow('disabled')
  await expect(station.hostApi.mcp.invokeServerTool('owners', 'read', {})).rejects.toThrow('disabled')

  const passcode = await askToLeaveStation(page)
  await passcode.fill(PASSCODE)
  await newDocument(page, () => passcode.press('Enter'))
  expect(JSON.parse(await readFile(settingsFile, 'utf8'))).toMatchObject({
    productMode: 'studio',
    isDemoModeEnabled: false,
  })
  await button('Close').click()
  expect((await station.exited).code).toBe(0)
})
