/**
 * A whole day in one run of the application, from set-up to the question at closing: for what falls between the
 * subsystems. What can be done again is done twice, and the second time costs no memory.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { ComfyUiPreset } from '../../src/common/types/preset.ts'
import { comfyRepositories, fakePython } from '../fakes/comfyui/install.ts'
import { startHub, type FakeHub, type FakeRepository } from '../fakes/hub/hub.ts'
import { startReleaseServer, type ReleaseServer } from '../fakes/releaseServer.ts'
import { speechEnvironment } from '../fakes/speechEngines/install.ts'
import { startSpeechServer, type SpeechServer } from '../fakes/speechServer.ts'
import { placeSystemPrograms, type SystemPrograms } from '../fakes/systemPrograms.ts'
import { installFakeUv } from '../fakes/uv/install.ts'
import { startApp, type App } from './app.ts'
import { heldMemory, inspectable, waitUntilGone } from './leftovers.ts'
import { paintOver } from './maskEditor.ts'
import { openPhone, signIn, startLanChat, type Phone } from './phone.ts'
import { ask, choosePreset, lastRequest, promptField } from './prompt.ts'
import { askToLeaveStation, enterStation, newDocument } from './station.ts'

const presets = join(import.meta.dirname, '../../modes/base/presets')
const PASSCODE = 'open sesame'

let app: App
let page: Page
let phone: Phone
let hub: FakeHub
let releases: ReleaseServer
let speech: SpeechServer
/**
 * Set in prepare. Calling it gives the paths that were handed to the system's programs so far.
 */
let opened: SystemPrograms['opened']
/** What the main process held after each round, in bytes. */
const held: number[] = []

beforeAll(async () => {
  // The three servers start before the application, because their addresses go into its
  // environment, settings and preferences.
  hub = await startHub({
    'unsloth/Qwen3.5-9B-GGUF': { files: { 'Qwen3.5-9B-Q4_K_M.gguf': 2_000_000, 'mmproj-F16.gguf': 1_000_000 } },
    ...(await repositoriesOf('draft-image', 'inpaint')),
  })
  releases = await startReleaseServer()
  speech = await startSpeechServer()
  const env: Record<string, string> = { ...inspectable, ...speechEnvironment, ZMBX_CODE_HOST: releases.url }
  app = await startApp({
    fresh: true,
    env,
    async prepare({ home, resources, userData }) {
      const programs = placeSystemPrograms(home)
      env.PATH = programs.PATH
      opened = programs.opened
      const settings = { huggingfaceEndpoint: hub.url, oemVendorOverride: 'Oskir', demoModePasscode: PASSCODE }
      await writeFile(join(resources, 'settings.json'), JSON.stringify({ ...settings, demoModeKiosk: false }))
      // The application hasn't run yet, and writeFile creates no folders.
      await mkdir(userData, { recursive: true })
      const textToSpeech = { fallback: { enabled: true, baseUrl: speech.url, model: 'tts-1', voice: '' } }
      const preferences = { schemaVersion: 1, sections: { textToSpeech } }
      await writeFile(join(userData, 'preferences.json'), JSON.stringify(preferences))
      installFakeUv(resources).behave({ python: { ComfyUI: fakePython } })
      // Archives come from the code host by itself, repositories out of this folder.
      const host = comfyRepositories(join(home, 'host'))
      // Git replaces the beginning of a matching address: a clone of the code host's /owner/name
      // reads owner/name in the folder instead. Plain downloads don't look at this file and still
      // reach the server.
      await writeFile(join(home, '.gitconfig'), `[url "${host}/"]\n\tinsteadOf = ${releases.url}/\n`)
    },
  })
  page = app.page
})
afterAll(async () => {
  // Any of these can be undefined if an earlier step failed. The servers stop last, so that the
  // application doesn't lose them while it is still running.
  await phone?.close()
  await app?.stop()
  hub?.stop()
  releases?.stop()
  speech?.stop()
})

/** Each part of the day goes on where the one before has ended, so only the first that fails says something. */
let failed: string | undefined
// Holds the id of the failed part. If the picture test fails, the tests after it have other ids
// and are skipped, while a new try of the picture test has the same id and runs. A skip ends the
// hook at once, so the id stays for the parts that follow.
beforeEach(({ task, skip, onTestFailed }) => {
  // The same part comes again when failed tests are tried once more.
  skip(failed !== undefined && failed !== task.id, 'An earlier part of the day has failed.')
  // Cleared for the new try: if it passes, the rest of the day goes on.
  failed = undefined
  onTestFailed(() => {
    failed = task.id
  })
})

/** Where the models of these shipped presets come from. */
async function repositoriesOf(...names: string[]): Promise<Record<string, FakeRepository>> {
  const repositories: Record<string, FakeRepository> = {}
  for (const name of names) {
    // A preset may name no models, and then adds nothing.
    const { requiredModels = [] } = JSON.parse(await readFile(join(presets, `${name}.json`), 'utf8')) as ComfyUiPreset
    for (const { model } of requiredModels) {
      // For "owner/name/folder/file.gguf" the path is folder and file, which are joined again
      // below, so files in subfolders keep their place.
      const [owner, repository, ...path] = model.split('/')
      // Creates the entry once. Models that share a repository, even from different presets, add
      // their files to the same one.
      const { files } = (repositories[`${owner}/${repository}`] ??= { files: {} })
      files[path.join('/')] = 1_000_000
    }
  }
  return repositories
}

/**
 * These are functions because page gets its value only in beforeAll. The exact name keeps
 * "Continue" apart from "Install & Continue".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = () => promptField(page)
const consent = () => page.getByRole('dialog', { name: 'Model download' })
/**
 * Means whichever answer is last when it is used, and that may still be the one before. The texts
 * waited for therefore carry the number of the round.
 */
const newest = () => page.getByRole('article', { name: 'Assistant response' }).last()
/**
 * Counts over the whole day, not for one round.
 */
const picturesMade = async () => (await readdir(app.folders.media)).filter((name) => name.endsWith('.png')).length
/**
 * One line of script for the fake model. JSON escapes line breaks, so even an input of several
 * lines stays on one.
 */
const call = (tool: string, input: object) => `!call ${tool} ${JSON.stringify(input)}`

async function agreeToDownload() {
  await consent().getByRole('checkbox').check()
  await consent().getByRole('button', { name: 'Confirm' }).click()
}

/** The tools that the model server has been told of last. */
async function offeredTools(): Promise<string[]> {
  // A request without tools counts as one that offers none.
  const { tools = [] } = await lastRequest(app)
  return tools.map((tool) => tool.function.name)
}

test('everything is installed in one go', async () => {
  await page.getByRole('switch', { name: 'Enable Home Agent' }).click()
  await button('Install & Continue').click()
  phone = await openPhone(await startLanChat(app))
  await signIn(phone)
  await button('Continue').click()
  await field().waitFor()
})

// The first round downloads the models and sets up the workspace. The second repeats the same
// steps with all of that in place, which makes the memory after both comparable.
describe.each([1, 2])('round %i', (round) => {
  const isFirst = round === 1

  test('a chat', async () => {
    await choosePreset(page, 'Chat', 'Assistant')
    await ask(page, `Good morning ${round}`)
    // Asked only while the model is missing. Waiting for the dialog in the second round would
    // never end.
    if (isFirst) await agreeToDownload()
    await newest().getByText(`You said: Good morning ${round}`).waitFor()
    expect(await offeredTools()).toContain('media')
  })

  test('a picture, made in the chat and painted over in the workbench', async () => {
    // A script within a script: the outer call hands these lines over as its request, and they
    // hold a tool call of their own and a closing sentence.
    const request = `${call('comfyUI', { workflow: 'Draft Image', prompt: 'a lion' })}\n!then\n!say One lion.`
    await ask(page, call('media', { request }))
    if (isFirst) await agreeToDownload()
    // Its model has no eyes yet.
    await newest().getByText('You said: Here is the generated image to inspect:').waitFor()

    await newest().getByRole('button', { name: 'Post To Image Edit Mode' }).click()
    await choosePreset(page, 'Image Edit', 'Inpaint')
    await button('Image Edit Settings').click()
    await button('Open Mask Editor').click()
    await paintOver(page)
    await ask(page, 'A dragon')
    // Inpaint needs models of its own, so the first round asks for consent once more.
    if (isFirst) await agreeToDownload()
    // Each round adds the draft and the painted version: 2 files after the first, 4 after the
    // second. Anything else stored there as PNG would upset the count.
    await expect.poll(picturesMade).toBe(2 * round)
  })

  test('an agent changes a file', async () => {
    const workspace = join(app.folders.home, 'Letters')
    if (isFirst) {
      await mkdir(workspace)
      await writeFile(join(workspace, 'letter.txt'), 'Dear 0')
      // The system's own dialog for folders is out of a test's reach.
      const chosen = { workspaceDir: workspace, lastWorkspaceByKind: { pick: workspace } }
      await app.hostApi.agentMode.writeWorkspaceState(chosen)
      // The state was written past the page, so the page is loaded again to take it up.
      await newDocument(page, () => page.reload())
    }
    await choosePreset(page, 'Chat', 'Agent Maker')
    // Round 1 turns "Dear 0" into "Dear 1", and round 2 turns that into "Dear 2". The second edit
    // finds its old text only if the first has reached the disk.
    const edits = [{ oldText: `Dear ${round - 1}`, newText: `Dear ${round}` }]
    await ask(page, call('edit', { path: 'letter.txt', edits }), '!then', `!say Letter ${round} is written.`)
    await page.getByText(`Letter ${round} is written.`, { exact: true }).waitFor()
    expect(await readFile(join(workspace, 'letter.txt'), 'utf8')).toBe(`Dear ${round}`)
    expect(await offeredTools()).toContain('media')
  })
  test('a question from the phone', async () => {
    await phone.say(`What can I cook ${round}?`)
    await phone.hears(`You said: What can I cook ${round}?`)
  })

  test('a game is made and played', async () => {
    await choosePreset(page, 'Chat', 'Oskir Rudiv Uzovo')
    // The button changes its own label, so "Won" can appear only if the page's script runs.
    const content = `<title>Maze ${round}</title><button onclick="this.textContent = 'Won'">Go</button>`
    const facts = { action: 'set_metadata', name: `Maze ${round}`, description: 'Find the way out.' }
    // Three steps of the model: it writes the page, gives the game its name, and ends with a
    // sentence.
    await ask(
      page,
      `A maze`,
      call('write', { path: 'index.html', content }),
      '!then',
      call('game', facts),
      '!then',
      '!say Go.',
    )
    await page.getByRole('group', { name: 'Current game' }).getByText(`Maze ${round}`, { exact: true }).waitFor()
    await button('Play').click()
    // Each click on Play must open exactly one file, so the count equals the round and the last
    // entry is this round's game.
    await expect.poll(() => opened().length).toBe(round)
    const game = await phone.newPage()
    await game.goto(pathToFileURL(opened().at(-1)!).href)
    await game.getByRole('button', { name: 'Go' }).click()
    await game.getByText('Won').waitFor()
    await game.close()
  })

  test('an answer is read aloud', async () => {
    await choosePreset(page, 'Chat', 'Assistant')
    await ask(page, `Good evening ${round}`)
    await newest().getByText(`You said: Good evening ${round}`).waitFor()
    await newest().getByRole('button', { name: 'Speak' }).click()
    // Stop shows while the answer is being read, and Speak comes back when it has ended. Without
    // the first wait, the second could be met before the reading has begun.
    await newest().getByRole('button', { name: 'Stop' }).waitFor()
    await newest().getByRole('button', { name: 'Speak' }).waitFor()
  })

  test('a colleague at the station', async () => {
    await button('App Settings').click()
    await enterStation(page)
    await ask(page, 'May I?')
    await newest().getByText('You said: May I?').waitFor()
    const passcode = await askToLeaveStation(page)
    await passcode.fill(PASSCODE)
    // The right passcode loads a new document, and the test must not go on with the old one.
    await newDocument(page, () => passcode.press('Enter'))
    // Measured at the same point of each round, and as the last step, so that a failed try leaves
    // no entry behind.
    held.push(await heldMemory(app))
  })
})

test('the second round has cost no memory, and nothing outlives the application', async () => {
  // There are exactly two entries here, because this test is skipped if a part of either round has
  // failed.
  const [first, second] = held as [number, number]
  // What the runtime holds goes up and down by 2 MB.
  expect(second - first).toBeLessThan(5e6)

  // The answer begins and never ends, which keeps the model busy. Its text must be visible before
  // the others ask, or they might be served first.
  await ask(page, '!say Once upon a time\n!hang')
  await newest().getByText('Once upon a time', { exact: true }).waitFor()
  // Others wait for the model: a picture, and somebody with a phone.
  await choosePreset(page, 'Image Gen', 'Draft Image')
  await ask(page, 'A boat')
  // Only sent, without waiting for an answer, since none can come while the model is held.
  await phone.say('Are you there?')
  await app.closeWindow()
  const question = page.getByRole('alertdialog')
  // Closing has to name all three kinds of work: the chat that runs, the picture that waits and
  // the phone that waits.
  await question.getByText(/^Chat “[^”]+”: running$/).waitFor()
  await question.getByText('Image generation: 1 queued').waitFor()
  await question.getByText('Home Agent: queued').waitFor()
  await question.getByRole('button', { name: 'Quit' }).click()
  // Code 0 without a signal means that it ended by itself and wasn't killed.
  expect(await app.exited).toEqual({ code: 0, signal: null })
  expect(await waitUntilGone(app.folders)).toEqual([])
  // Fetch rejects only when no answer comes at all. An error page from a server that still listens
  // would not pass.
  await expect(fetch(phone.page.url())).rejects.toThrow('fetch failed')
  expect(await readdir(app.folders.temporary)).toEqual([])
})
