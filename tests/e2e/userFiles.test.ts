/**
 * The application's files on a real disk: what a start makes, and what becomes of those that were moved, damaged or
 * deleted.
 */
import { readdirSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { CATALOGUE_MODEL, installLocalModel } from '../fakes/llama-server/start.ts'
import { readTree, writeTree } from '../fakes/tree.ts'
import { startApp, type App, type AppFolders } from './app.ts'
import { ask } from './prompt.ts'

/**
 * Each test starts an app on folders of its own, lets it work on files placed there or left out,
 * and compares the folders with what the app says about them. A restart then shows what really
 * reached the disk and not just the app's memory. The helpers read `app` when they are called, so
 * a test has to assign the result of `restart` to it, which is also the one that gets stopped at
 * the end.
 */
let app: App
afterEach(() => app.stop())

const button = (name: string) => app.page.getByRole('button', { name, exact: true })
const history = () => app.page.getByRole('complementary', { name: 'History' })
/**
 * Sorted, because the lists are compared in order. A folder without files appears under its own
 * name with a slash at the end.
 */
const namesIn = (folder: string) => Object.keys(readTree(folder)).sort()

test('a first start makes the files that it needs, where they belong, and a moved model folder counts at once', async () => {
  let shipped: string[] = []
  app = await startApp({
    fresh: true,
    prepare: ({ resources }) => {
      // Noted before the app runs, so that what was there already can be taken out of the list
      // below.
      shipped = namesIn(resources)
    },
  })
  const { resources, userData, home } = app.folders
  await button('Install & Continue').waitFor()
  // Polled, as the files may follow after the window has appeared.
  await expect.poll(() => namesIn(userData)).toEqual(['audio/', 'conversations/index.json', 'media/input/'])
  expect(namesIn(resources).filter((name) => !shipped.includes(name))).toEqual([
    'model_config.defaults.json',
    'models/LLM/embedding/karvex/',
    'models/LLM/embedding/llamaCPP/',
    'models/LLM/ggufLLM/',
    'models/LLM/karvex/',
    expect.stringMatching(/^zmb-\d{4}-\d\d-\d\d\.log$/),
  ])
  expect(readdirSync(join(home, '.config'))).toEqual(['zembrix'])
  // `mode` also holds the kind of entry: a folder of the owner's alone has 0o40700, and the mask
  // leaves 0o700.
  const openTo = [userData, join(home, '.config', 'zembrix')].map((folder) => statSync(folder).mode & 0o777)
  expect(openTo, 'other users of this computer see neither').toEqual([0o700, 0o700])

  const config = join(resources, 'model_config.json')
  // Kept from before the change, to compare with after `restorePathsSettings`: the file byte by
  // byte, the setting by its content.
  const [before, setup] = [await readFile(config), await app.hostApi.getInitSetting()]
  // The three hyphens in the folder's name stand for a slash in the model's name, so this one has
  // to be listed as `maker/far/far.gguf`.
  const ggufLLM = writeTree(join(home, 'other disk'), { 'maker---far/far.gguf': '' })
  expect(await app.hostApi.getDownloadedGGUFLLMs()).toEqual([])
  await app.hostApi.updateModelPaths({ ...setup!.modelPaths, ggufLLM })
  // Without a restart in between. The same check after the restart shows that the path was saved
  // too.
  expect(await app.hostApi.getDownloadedGGUFLLMs()).toEqual(['maker/far/far.gguf'])
  app = await app.restart()
  expect(await app.hostApi.getDownloadedGGUFLLMs()).toEqual(['maker/far/far.gguf'])

  await app.hostApi.restorePathsSettings()
  expect(await app.hostApi.getInitSetting()).toEqual(setup)
  expect((await readFile(config)).equals(before)).toBe(true)
})

const said = (text: string) =>
  JSON.stringify({
    schemaVersion: 1,
    meta: { presetName: 'Assistant', kind: 'main' },
    ragHashes: [],
    updatedAt: 5,
    messages: [{ id: text, role: 'user', parts: [{ type: 'text', text }] }],
  })

test('damaged files cost nothing but what is in them, the user is told in their language, and they are kept', async () => {
  // Three kinds of damage: text that breaks off, a file without content, and proper JSON of the
  // wrong shape, such as `null` where an index belongs. The conversation ends after 150
  // characters, directly behind the role of its message, so its text is lost. The names serve
  // again below to find what was kept.
  const damaged = {
    'preferences.json': '{"schemaVersion":1,"sections":{"theme":{"sel',
    'conversations/1700000000002.json': said('What was the second?').slice(0, 150),
    'conversations/index.json': '{"schemaVersion":1,"thr',
    'rag/documents.json': '{"schemaVersion":1,"docu',
    'permission-grants.json': '{"grants":',
    'agent-workspace.json': '',
    'agent-sessions/index.json': 'null',
    'media/records/index.json': '[]',
  }
  // Not among `damaged`, because this file isn't set aside: it has to stay in its place,
  // unchanged.
  const tasks = '{"tasks":['
  // This one is proper JSON with one unusable value. The two others still count, and "de" is why
  // the messages below are German.
  const brokenSettings = '{ "productMode": "studio", "huggingfaceEndpoint": 5, "languageOverride": "de" }'
  app = await startApp({
    prepare({ userData, resources }) {
      writeTree(userData, {
        ...damaged,
        'agent-tasks.json': tasks,
        'conversations/1700000000001.json': said('What was the first?'),
      })
      writeTree(resources, { 'settings.json': brokenSettings, 'model_config.json': '{ "ggufLLM": ' })
    },
  })
  const { userData, resources } = app.folders
  // Both filters apply to the same element, so the messages have to stand together in one alert.
  const told = await app.page
    .getByRole('alert')
    .filter({ hasText: 'Die gespeicherten Agenten' })
    .filter({ hasText: 'Dokumente' })
    .innerText()
  for (const text of [
    'Einige Einstellungen in settings.json sind unbrauchbar und haben ihre Standardwerte: huggingfaceEndpoint. Die Datei',
    'Die Datei mit Ihren Modellordnern ist nicht lesbar, deshalb gelten die Standardordner',
    'Ihre persönlichen Einstellungen sind nicht lesbar',
    'Eine Unterhaltung ist nicht lesbar',
    'Dokumente',
  ])
    expect(told).toContain(text)

  await button('Verlauf').click()
  await app.page.getByText('What was the first?').first().waitFor()
  const { hostApi } = app
  const times = { createdAt: 1, updatedAt: 1 }
  // Every one of these writes goes to a store whose file was damaged. It has to succeed, but the
  // old content must be kept aside first, which `kept` looks for below.
  const answers = await Promise.all([
    hostApi.preferences.write('theme', { selected: 'dark' }),
    hostApi.ragDocuments.write({ ragList: [] }),
    hostApi.permissions.grant('test', 'pre-grant'),
    hostApi.agentMode.writeWorkspaceState({ workspaceDir: '', lastWorkspaceByKind: {} }),
    hostApi.agentMode.saveSession({ id: 'a', workspaceDir: '', title: '', messages: [], ...times }),
    hostApi.mediaItems.save([{ id: 'a', type: 'image', state: 'done', mode: 'imageGen', imageUrl: 'a.png' }]),
    hostApi.conversations.save({ id: '1700000000002', meta: null, ragHashes: [], messages: [] }),
    hostApi.updateLocalSettings({ languageOverride: 'en-US' }),
  ])
  expect(answers.filter(({ success }) => !success)).toEqual([])
  await hostApi.updateModelPaths({ ...(await hostApi.getInitSetting())!.modelPaths, TTS: '/voices' })
  // One save would erase every other Task, so there it is refused.
  expect(
    await hostApi.agentMode.saveTask({
      id: 'a',
      name: '',
      workspaceDir: '',
      settingsTemplate: {},
      steps: [],
      ...times,
    }),
  ).toMatchObject({ success: false, error: 'agent tasks file unreadable' })
  expect(await readFile(join(userData, 'agent-tasks.json'), 'utf8')).toBe(tasks)
  // Takes the files that were set aside and cuts the ending off their names:
  // `preferences.json.unreadable-17` becomes `preferences.json`. The result can then be compared
  // directly with what was written at the start.
  const kept = (folder: string) =>
    Object.fromEntries(
      Object.entries(readTree(folder)).flatMap(([name, text]) =>
        name.includes('.unreadable-') ? [[name.replace(/\.unreadable-\d+$/, ''), text]] : [],
      ),
    )
  expect(kept(userData)).toEqual(damaged)
  expect(kept(resources)).toEqual({
    'settings.json': expect.stringContaining('"huggingfaceEndpoint":5'),
    'model_config.json': '{ "ggufLLM": ',
  })

  app = await app.restart()
  // "studio" comes from the damaged settings, the language from the write above. Neither may have
  // cost the other.
  expect(await app.hostApi.getLocalSettings()).toMatchObject({ productMode: 'studio', languageOverride: 'en-US' })
})

const installModel = ({ resources }: AppFolders) => installLocalModel(resources, CATALOGUE_MODEL, { pieceMs: 10 })

test('a conversation that is deleted while its answer still runs is gone for good', async () => {
  app = await startApp({ prepare: installModel })
  await ask(app.page, '!clock 3000')
  // Two times in the answer show that it is being written, so the deletion below falls into the
  // middle of it.
  await app.page.getByText(/\d{13} \d{13}/).waitFor()
  const conversations = () => namesIn(join(app.folders.userData, 'conversations'))
  // The index and the conversation itself.
  expect(conversations().length).toBe(2)

  await button('History').click()
  await history().getByRole('button', { name: '!clock 3000 options' }).click()
  await app.page.getByRole('menuitem', { name: 'Delete' }).click()
  await app.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(conversations).toEqual(['index.json'])
  // The turn has to end as well. One that ran on could save its answer later and so bring the
  // deleted file back.
  await expect.poll(async () => (await app.hostApi.getKernelSnapshot()).state.chatTurns).toEqual([])
  app = await app.restart()
  expect(await app.hostApi.conversations.bootstrap()).toMatchObject({ threads: [] })
  // The new window writes the index as well.
  await expect.poll(conversations).toEqual(['index.json'])
})
