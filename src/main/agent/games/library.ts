/**
 * The game library: a folder for each game, directly below one root, with its card in `game.json`. A folder's name is the
 * game's id for good. There is no index, so a folder that the user copies in or deletes counts at once. Whoever has a card
 * changed comes through here.
 */
import { randomBytes } from 'node:crypto'
import { copyFileSync, existsSync, readdirSync, realpathSync, rmSync } from 'node:fs'
import { basename, extname, join, resolve } from 'node:path'
import { z } from 'zod'
import { withoutByteOrderMark } from '../../../common/lib/byteOrderMark.ts'
import { failure } from '../../../common/lib/codedTexts.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import type { GameLibraryEntry } from '../../../common/types/agent.ts'
import type { CreateGameOptions } from '../../../common/types/rows/games.ts'
import { readTextSync, replaceFileSync } from '../../kernel/files/atomicFile.ts'
import { pathInside } from '../../kernel/files/folderPaths.ts'
import { isDeviceName } from '../../kernel/files/windowsNames.ts'
import { writeScaffold } from './scaffold.ts'

const cardSchema = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string().default(''),
  entry: z.string().default('index.html'),
  icon: z.string().optional(),
  published: z.boolean().default(false),
  createdAt: z.number().default(0),
  updatedAt: z.number().default(0),
  backend: z.string().optional(),
  startingModel: z.string().optional(),
  initialPrompt: z.string().optional(),
})
type GameCard = z.output<typeof cardSchema>
type Origin = Partial<Pick<GameCard, 'backend' | 'startingModel' | 'initialPrompt'>>
/** What may change after a game was begun; how it came to be may not. */
type GameChanges = Partial<Pick<GameCard, 'name' | 'description' | 'entry' | 'icon' | 'published'>>

const CARD = 'game.json'
const LONGEST_FOLDER_NAME = 40
const LONGEST_TITLE = 6
const UNNAMED = 'New game'

/** A name may be a whole sentence: it is cut between words. Of other scripts nothing is left, which gives "game". */
export function slugify(name: string): string {
  const words = name
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
  let slug = words.shift() ?? ''
  for (const word of words) {
    if (slug.length + 1 + word.length > LONGEST_FOLDER_NAME) break
    slug += `-${word}`
  }
  return isDeviceName(slug) ? `game-${slug}` : slug.slice(0, LONGEST_FOLDER_NAME) || 'game'
}

/** Until the agent has found a title. */
export function provisionalName(request: string): string {
  const words = request.split(/\s+/).filter(Boolean)
  if (words.length === 0) return UNNAMED
  return words.slice(0, LONGEST_TITLE).join(' ') + (words.length > LONGEST_TITLE ? '…' : '')
}

export type NewGame = CreateGameOptions & Pick<Partial<GameCard>, 'name' | 'description'>

export function createGame(root: string, options: NewGame = {}): GameLibraryEntry {
  const { description = '', scaffold = true } = options
  const name = options.name?.trim() || UNNAMED
  const base = slugify(name)
  let id = base
  while (existsSync(join(root, id))) id = `${base}-${randomBytes(2).toString('hex')}`
  const dir = join(root, id)
  const now = Date.now()
  const card = {
    id,
    name,
    description,
    entry: 'index.html',
    published: false,
    createdAt: now,
    updatedAt: now,
    ...originOf(options),
  }
  writeCard(dir, card)
  if (scaffold) writeScaffold(dir)
  return entryOf(dir, card)
}

/** How a game came to be, as far as it is known. */
export function originOf(game: Origin): Origin {
  const { backend, startingModel, initialPrompt } = game
  const known = Object.entries({ backend, startingModel, initialPrompt }).flatMap(([field, value]) =>
    value?.trim() ? [[field, value.trim()]] : [],
  )
  return Object.fromEntries(known)
}

/** Nothing for a folder without a valid card. */
export function readGame(dir: string): GameLibraryEntry | undefined {
  const card = readCard(dir)
  return card && entryOf(dir, card)
}

export function updateGame(dir: string, changes: GameChanges): GameLibraryEntry {
  const card = readCard(dir)
  if (!card) throw failure('game/no-folder', { path: dir })
  const changed = { ...card, ...changes, updatedAt: Date.now() }
  writeCard(dir, changed)
  return entryOf(dir, changed)
}

/** The cover is a copy, so that clearing away generated pictures can't take it along. */
export function setGameIcon(dir: string, path: string): GameLibraryEntry {
  const named = resolve(dir, path)
  const outside = () => new Error(`Icon must be a file inside the game folder, got '${path}'.`)
  if (!pathInside(resolve(dir), named)) throw outside()
  if (!existsSync(named)) throw new Error(`Icon file does not exist: ${path}`)
  const source = realpathSync(named)
  if (!pathInside(realpathSync(dir), source)) throw outside()
  const icon = `icon${extname(named).toLowerCase() || '.png'}`
  const target = join(realpathSync(dir), icon)
  if (source !== target) {
    // Writing through a link would change a file elsewhere.
    rmSync(target, { force: true })
    copyFileSync(source, target)
  }
  return updateGame(dir, { icon })
}

/** The one that was worked on last comes first. */
export function listGames(root: string): GameLibraryEntry[] {
  return foldersIn(root)
    .flatMap((name) => readGame(join(root, name)) ?? [])
    .toSorted((one, other) => other.updatedAt - one.updatedAt)
}

/** Links are left out, and a folder that doesn't exist has none. */
export function foldersIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  }
}

/** As the window can load it; `folder` is the game's, below the library's root. */
export function iconUrlOf(icon: string, ...folder: string[]): string {
  const path = [...folder, ...icon.split(/[/\\]/).filter(Boolean)]
  return `zmbx-media://games/${path.map(encodeURIComponent).join('/')}`
}

function entryOf(dir: string, card: GameCard): GameLibraryEntry {
  const iconPath = card.icon && join(dir, card.icon)
  return {
    ...card,
    dir,
    entryPath: join(dir, card.entry),
    ...(card.icon && iconPath && existsSync(iconPath) && { iconPath, iconUrl: iconUrlOf(card.icon, basename(dir)) }),
  }
}

function readCard(dir: string): GameCard | undefined {
  try {
    return cardSchema.parse(JSON.parse(withoutByteOrderMark(readTextSync(join(dir, CARD)))))
  } catch {
    return undefined
  }
}

function writeCard(dir: string, card: GameCard): void {
  writeJsonSync(join(dir, CARD), card)
}

export function writeJsonSync(file: string, value: unknown): void {
  replaceFileSync(file, `${JSON.stringify(value, undefined, 2)}\n`)
}
