/** The window's way to the game library and its arcade. Whose name the arcade carries follows from the maker of the machine. */
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { extname } from 'node:path'
import { failure } from '../../common/lib/codedTexts.ts'
import type { gamesRows } from '../../common/types/rows/games.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { Hardware } from '../adapters/hardware/hardware.ts'
import type { Games } from '../agent/games/games.ts'
import { answered, mutation, okWith } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { UserData } from '../persist/userData.ts'

interface GamesDeps extends Games, Pick<UserData, 'noteVisitorFile'>, Pick<Hardware, 'detectOem'> {
  /** The machine's settings as they are now, changed in place. */
  settings: Pick<LocalSettings, 'oemVendorOverride'>
  /** Answers the failure's text, empty when the file opened. */
  openFileWithSystem(path: string): Promise<string>
  openDirectory(path: string): Promise<void>
}

const PAGES = ['.html', '.htm']

export function buildGamesRegistry(deps: GamesDeps): InvokeHandlers<typeof gamesRows> {
  const vendor = async () => (await deps.detectOem(deps.settings.oemVendorOverride)).vendor

  async function open(file: string): Promise<void> {
    const failure = await deps.openFileWithSystem(file)
    if (failure) throw new Error(failure)
  }

  return {
    'games:list': () => deps.listGames(),
    'games:read': (_context, dir) => deps.readGame(dir) ?? null,
    async 'games:create'(_context, request = '', options = {}) {
      const game = deps.createGame({ ...options, name: deps.provisionalName(request) })
      await deps.noteVisitorFile(game.dir)
      return game
    },
    'games:publish': (_context, dir, fields = {}) =>
      okWith(async () => ({ game: deps.publishGame(dir, fields, await vendor()) })),
    'games:arcadeCatalog': async () => deps.arcadeCatalog(await vendor()),
    'games:setArcadeShown': (_context, target) => mutation(async () => deps.setArcadeShown(target, await vendor())),
    async 'games:openFolder'(_context, dir = deps.getGamesDir()) {
      await mkdir(dir, { recursive: true })
      await deps.openDirectory(dir).catch(() => {})
    },
    'games:play': (_context, dir) =>
      mutation(() => {
        const game = deps.readGame(dir)
        if (!game) throw failure('game/no-folder', { path: dir })
        // An agent can write its game's card, too, and the system would run a program that it names there.
        const isPage = PAGES.includes(extname(game.entryPath).toLowerCase())
        if (!isPage || !existsSync(game.entryPath)) throw failure('game/no-page')
        return open(game.entryPath)
      }),
    async 'games:openArcade'() {
      const { arcadePath: path } = deps.writeArcade(await vendor())
      return answered(async () => {
        await open(path)
        return { success: true, path }
      })
    },
  }
}
