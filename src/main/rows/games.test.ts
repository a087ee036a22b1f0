import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/fakes/tree.ts'
import type { RequestContext } from '../../shell/types.ts'
import { createGames } from '../agent/games/games.ts'
import { buildGamesRegistry } from './games.ts'

const context = {} as RequestContext
let root: string
let rows: ReturnType<typeof buildGamesRegistry>
const deps = {
  openFileWithSystem: vi.fn(async (_path: string) => ''),
  openDirectory: vi.fn(async (_path: string) => {
    // Rejects on each call, so the last test passes only while games:openFolder swallows what the
    // file manager throws.
    throw new Error('no file manager')
  }),
  noteVisitorFile: vi.fn(async () => {}),
}

beforeEach(() => {
  // Clears the recorded calls but keeps the implementations, so openDirectory still rejects in the
  // next test.
  vi.clearAllMocks()
  root = join(temporaryFolder(), 'games')
  rows = buildGamesRegistry({
    ...createGames({ root: () => root, samplesFolder: () => '' }),
    ...deps,
    settings: { oemVendorOverride: 'OSKIR' },
    // Lowercases the override, so 'OSKIR' reaches the library as vendor 'oskir', and the arcade is
    // titled 'My Oskir Arcade'.
    detectOem: async (override) => ({ vendor: override?.toLowerCase() ?? 'dell', manufacturer: '', overridden: true }),
  })
})

test('a game is named after the request, plays in the browser, and shows in the arcade', async () => {
  const request = 'a one-button endless runner where I dodge asteroids'
  const game = await rows['games:create'](context, request, { initialPrompt: request })
  expect(game).toMatchObject({ name: 'a one-button endless runner where I…', initialPrompt: request })
  expect(deps.noteVisitorFile).toHaveBeenCalledWith(game.dir)
  expect(await rows['games:play'](context, game.dir)).toEqual({ success: true })
  await rows['games:publish'](context, game.dir, { name: 'Runner' })
  expect(await rows['games:openArcade'](context)).toEqual({ success: true, path: join(root, 'index.html') })
  // The order counts: play opens the game's page first, openArcade the index second, and
  // publishing in between opens nothing.
  expect(deps.openFileWithSystem.mock.calls).toEqual([[game.entryPath], [join(root, 'index.html')]])
  expect(readFileSync(join(root, 'index.html'), 'utf8')).toContain('My Oskir Arcade')
})

test('what can’t be played or opened is said, and a program in the place of a page never runs', async () => {
  const { dir } = await rows['games:create'](context, 'x', { scaffold: false })
  const unplayable = {
    success: false,
    error: 'This game has no playable file yet.',
    coded: { code: 'game/no-page' },
  }
  expect(await rows['games:play'](context, dir)).toEqual(unplayable)
  writeFileSync(join(dir, 'run.bat'), 'format')
  // The file named here does exist, so it is the check of the extension that refuses it.
  writeFileSync(join(dir, 'game.json'), JSON.stringify({ id: 'x', name: 'X', entry: 'run.bat' }))
  expect(await rows['games:play'](context, dir)).toEqual(unplayable)
  expect(deps.openFileWithSystem).not.toHaveBeenCalled()
  // The root holds the games but is none itself: play answers with a failure, while read answers
  // null.
  expect(await rows['games:play'](context, root)).toMatchObject({ success: false, error: `Not a game folder: ${root}` })
  expect(await rows['games:read'](context, root)).toBeNull()
  // A text that isn't empty means failure, and it comes back unchanged as the answer's error.
  deps.openFileWithSystem.mockResolvedValueOnce('No program could open it')
  expect(await rows['games:openArcade'](context)).toEqual({ success: false, error: 'No program could open it' })
})

test('the library’s folder is made when somebody wants to look at it', async () => {
  await rows['games:openFolder'](context)
  expect([existsSync(root), deps.openDirectory.mock.calls]).toEqual([true, [[root]]])
})
