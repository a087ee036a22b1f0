/*
 * Tests the two game capabilities through the real catalog and registry, down to the text that a
 * tool answers with. Before each test a new game folder and a new record of generated media are
 * made. The helpers read both when they are called, so a test may change `host` midway and see the
 * effect at its next call. The browser action, the image display and the renderer are mocks, while
 * the game library works on real files in a temporary folder.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { AgentToolSpec } from '../../../common/types/agent.ts'
import { createGeneratedMedia } from '../files/generatedMedia.ts'
import { createGame, readGame } from '../games/library.ts'
import type { CapabilityHost } from './capability.ts'
import { createCatalog, type CatalogDeps } from './catalog.ts'
import { createCapabilityRegistry } from './registry.ts'

const log = { info() {}, warn() {}, error() {} }
let media: ReturnType<typeof createGeneratedMedia>
let host: CapabilityHost
/**
 * All tests share these mocks and nothing here clears them, so check that a call was made, not how
 * often. The renderer declines whatever it is asked.
 */
const deps = {
  runBrowserAction: vi.fn(),
  showToolImage: vi.fn(),
  executeToolInRenderer: vi.fn(async () => ({ accepted: false, message: 'Declined.' }) as unknown),
}
const specs = (...names: string[]) => names.map((name): AgentToolSpec => ({ name, description: '', inputSchema: {} }))

beforeEach(() => {
  media = createGeneratedMedia()
  // `createGame` matters here: without a game in the folder, each action of the `game` tool
  // answers only that there is none. The single `media` tool is enough for the thorough studio to
  // be available.
  host = {
    sessionId: 's',
    workspaceDir: createGame(temporaryFolder(), { name: 'draft' }).dir,
    toolSpecs: specs('media'),
    agentDir: '',
    skillsRoot: '/skills',
    keepModelsLoaded: false,
  }
})

/**
 * Each call builds the catalog and the registry anew from the current `host` and `media`.
 */
const resolve = (...ids: string[]) => {
  const preview = { runBrowserAction: deps.runBrowserAction }
  const builtIn = createCatalog({ ...deps, ...media, preview, log, webBrowser: {} } as unknown as CatalogDeps)
  const mcpCapability = (id: string) => ({ id, label: id, summary: id })
  return createCapabilityRegistry({ builtIn, mcpCapability, log }).resolveCapabilities(host, ids)
}
/**
 * Looks for the tool among those of the capability and of all it requires. A part that isn't text
 * counts as an empty text, so an answer of 'Saved' and a picture would read 'Saved,'.
 */
const use = async (id: string, name: string, input: object) => {
  const tools = (await resolve(id)).resolved.flatMap((one) => one.tools)
  const { content } = await tools.find((one) => one.name === name)!.execute('call', input as Record<string, unknown>)
  return content.map((part) => (part.type === 'text' ? part.text : '')).join()
}
const game = (action: string, more: object = {}) => use('game-studio', 'game', { action, ...more })

test('the thorough studio plans in a file and brings what it draws and plays with', async () => {
  const studio = await resolve('game-studio')
  // Order counts in this list: what the studio requires comes before it, and `web-debug` before
  // `media`, although `requires` names them the other way round.
  expect(studio).toMatchObject({
    resolved: [{ capability: { id: 'web-debug' } }, { capability: { id: 'media' } }, { tools: [{ name: 'game' }] }],
    announcedSkillNames: ['browser-debugging', 'media-generation', 'html-game-studio'],
    planningEnd: 'plan-file',
  })
  expect(studio.ownSession).toBeUndefined()
  expect(studio.skillSources.at(-1)?.body).toContain('`media`')
  // The skill is written from the host's tools, so with the two direct tools it has to name both
  // and drop `media`.
  host.toolSpecs = specs('generateImage', 'editImage')
  const body = (await resolve('game-studio')).skillSources.at(-1)?.body
  expect([body?.includes('`generateImage` / `editImage`'), body?.includes('`media`')]).toEqual([true, false])
  // A speech tool keeps the `media` capability alive but draws nothing. The studio itself falls
  // away, and what it requires stays.
  host.toolSpecs = specs('synthesizeTextToSpeech')
  expect((await resolve('game-studio')).resolved.map(({ capability }) => capability.id)).toEqual(['web-debug', 'media'])
})

test('the quick one has a session of its own, with one file', async () => {
  expect(await resolve('game-studio-quick')).toMatchObject({
    resolved: [{ tools: [{ name: 'game' }, { name: 'offer_game_agent' }] }],
    skillSources: [],
    ownSession: { baseTools: ['write'], writableFiles: ['index.html'] },
    planningEnd: 'first-write',
    planHandoff: expect.stringContaining('`index.html`'),
  })
  // Asking for both studios rejects the whole call, and the message names the two.
  await expect(resolve('game-studio', 'game-studio-quick')).rejects.toThrow('game-studio, game-studio-quick')
  const offer = { reason: 'It freezes.', summary: 'A game.' }
  expect(JSON.parse(await use('game-studio-quick', 'offer_game_agent', offer))).toMatchObject({ accepted: false })
  const call = { sessionId: 's', toolCallId: 'call', toolName: 'offerGameAgent', input: offer }
  // The last argument is the abort signal, which `use` doesn't pass.
  expect(deps.executeToolInRenderer).toHaveBeenCalledWith(call, undefined)
})

test('a game is named, and keeps what a call leaves out', async () => {
  expect(await game('set_metadata', { name: ' ' })).toBe('Provide a name and/or a description.')
  expect(await game('set_metadata', { name: 'Space Dodger', description: 'Dodge.' })).toContain('Space Dodger — Dodge.')
  // An empty description is a value of its own: it clears the old one, while the name that was
  // left out stays.
  await game('set_metadata', { description: '' })
  expect(await game('get')).toBe('name: Space Dodger\ndescription: (none)\nicon: (none)\nsaved to library: not yet')
  host.workspaceDir = temporaryFolder()
  expect(await game('get')).toContain('This workspace is not a game folder')
})

test('only a picture that was really made or attached becomes the cover', async () => {
  for (const folder of ['generated', 'attachments']) mkdirSync(join(host.workspaceDir, folder))
  // Both `made.png` and `faked.png` exist on disk, so only the record of generated media tells
  // them apart. `gone.png` is the reverse: recorded below, but never written.
  for (const file of ['generated/made.png', 'generated/faked.png', 'attachments/mine.jpg']) {
    writeFileSync(join(host.workspaceDir, file), 'picture')
  }
  media.noteGeneratedMedia(host.workspaceDir, ['generated/made.png', 'generated/gone.png'])
  // The last path begins with `attachments/` but leads to the faked picture, so the check has to
  // work on the resolved path.
  for (const path of ['generated/faked.png', '../escape.png', 'attachments/../generated/faked.png']) {
    expect(await game('set_icon', { path })).toMatch(/not an image this session produced.*`media`/)
  }
  expect(readGame(host.workspaceDir)?.icon).toBeUndefined()
  // The three spellings of `made.png` (with `./`, under `/workspace/`, and absolute) must all
  // resolve to the recorded path. The attachment needs no record, and the cover keeps the
  // extension of its source.
  expect([
    await game('set_icon'),
    await game('set_icon', { path: 'generated/gone.png' }),
    await game('set_icon', { path: './generated/made.png' }),
    await game('set_icon', { path: '/workspace/generated/made.png' }),
    await game('set_icon', { path: join(host.workspaceDir, 'generated/made.png') }),
    await game('set_icon', { path: 'attachments/mine.jpg' }),
  ]).toEqual([
    'Provide the path of the image to use as the cover.',
    'Icon file does not exist: generated/gone.png',
    'Cover image set to icon.png.',
    'Cover image set to icon.png.',
    'Cover image set to icon.png.',
    'Cover image set to icon.jpg.',
  ])
})

test("the browser's pictures are shown to the user, and the model gets their path", async () => {
  writeFileSync(join(host.workspaceDir, 'shot.png'), 'picture')
  // The action reports only a path. The tool turns that file into the data URI which the user is
  // shown, and the model's answer stays plain text.
  deps.runBrowserAction.mockResolvedValue({ text: 'Saved', screenshotPath: 'shot.png' })
  expect(await use('web-debug', 'browser', { action: 'screenshot', url: 'index.html' })).toBe('Saved')
  const input = { action: 'screenshot', url: 'index.html' }
  expect(deps.runBrowserAction).toHaveBeenCalledWith('s', host.workspaceDir, input, undefined)
  const picture = `data:image/png;base64,${btoa('picture')}`
  expect(deps.showToolImage).toHaveBeenCalledWith('s', 'call', picture, 'shot.png')
})
