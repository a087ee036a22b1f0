/** The games that agents build: their library, and the arcade that shows them. */
import { createArcade, type ArcadeDeps } from './arcade.ts'
import { createGame, listGames, provisionalName, readGame, type NewGame } from './library.ts'

export type Games = ReturnType<typeof createGames>

export function createGames(deps: ArcadeDeps) {
  return {
    ...createArcade(deps),
    getGamesDir: deps.root,
    listGames: () => listGames(deps.root()),
    createGame: (options: NewGame) => createGame(deps.root(), options),
    readGame,
    provisionalName,
  }
}
