/** The library of games that agents have made, and the arcade page. */
import type { ArcadeCatalogEntry, GameLibraryEntry } from '../agent.ts'
import { invoke, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

export interface CreateGameOptions {
  /** Only false leaves the starting page out. */
  scaffold?: boolean
  /**
   * Any string passes the compiler here, so a misspelt name goes unnoticed by the type.
   */
  backend?: string
  startingModel?: string
  initialPrompt?: string
}

/**
 * Most rows name a game by its `dir`, but `games:setArcadeShown` takes the `kind` and `id` of a
 * catalogue entry. `games:create` answers the bare entry and `games:publish` wraps it as `game`,
 * so only the latter has a `success` to test first.
 */
export const gamesRows = {
  'games:list': invoke<[], GameLibraryEntry[]>(),
  'games:read': invoke<[dir: string], GameLibraryEntry | null>(),
  'games:create': invoke<[name?: string, options?: CreateGameOptions], GameLibraryEntry>(),
  'games:publish': invoke<
    [dir: string, fields: { name?: string; description?: string }],
    IpcOkWith<{ game: GameLibraryEntry }>
  >(),
  'games:openFolder': invoke<[dir?: string], void>(),
  'games:play': invoke<[dir: string], IpcMutationResult>(),
  'games:openArcade': invoke<[], IpcOkWith<{ path: string }>>(),
  'games:arcadeCatalog': invoke<[], ArcadeCatalogEntry[]>(),
  'games:setArcadeShown': invoke<
    [target: { kind: ArcadeCatalogEntry['kind']; id: string; shown: boolean }],
    IpcMutationResult
  >(),
} satisfies Record<string, IpcRow>
