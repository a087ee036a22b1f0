/**
 * The arcade: a page in the library's root that shows the user's published games, made anew at each change and each opening.
 * On the machines of one maker it carries that maker's name and, behind the user's games, the samples that the application
 * ships. A sample is a copy, refreshed from the application each time, so that it was taken off the page stands in a list.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { z } from 'zod'
import type { ArcadeCatalogEntry, GameLibraryEntry } from '../../../common/types/agent.ts'
import { readTextSync, replaceFileSync } from '../../kernel/files/atomicFile.ts'
import { copySync } from '../../kernel/files/copySync.ts'
import { arcadePage, type ArcadeGame } from './arcadePage.ts'
import { foldersIn, iconUrlOf, listGames, originOf, readGame, updateGame, writeJsonSync } from './library.ts'

export interface ArcadeDeps {
  /** The library's root. */
  root(): string
  /** Where the application has its sample games; a build may have none. */
  samplesFolder(): string
}

interface ArcadeTarget {
  kind: 'user' | 'sample'
  id: string
  shown: boolean
}

export type Arcade = ReturnType<typeof createArcade>

const SAMPLES = '_arcade-samples'
const HIDDEN = 'arcade-hidden.json'

export function createArcade({ root, samplesFolder }: ArcadeDeps) {
  function publishGame(dir: string, { name, description }: { name?: string; description?: string }, vendor?: string) {
    const game = updateGame(dir, {
      published: true,
      ...(name?.trim() && { name: name.trim() }),
      ...(description !== undefined && { description }),
    })
    writeArcade(vendor)
    return game
  }

  function writeArcade(vendor?: string): { arcadePath: string; manifestPath: string } {
    const folder = root()
    mkdirSync(folder, { recursive: true })
    const own = listGames(folder)
      .filter(({ published }) => published)
      .map((game) => manifestEntry(game))
    const manifestPath = join(folder, 'library.json')
    // What a portal could take the user's games from: never a sample.
    writeJsonSync(manifestPath, { generatedAt: Date.now(), vendor: vendor ?? null, games: own })
    const samples = shownSamples(vendor).map((game) => manifestEntry(game, `${SAMPLES}/`))
    const arcadePath = join(folder, 'index.html')
    replaceFileSync(
      arcadePath,
      arcadePage([...own, ...samples], { isOskir: isOskirVendor(vendor), hasSamples: samples.length > 0 }),
    )
    return { arcadePath, manifestPath }
  }

  /** Whatever the page could list, in its order. */
  function arcadeCatalog(vendor?: string): ArcadeCatalogEntry[] {
    const hidden = isOskirVendor(vendor) ? hiddenSamples(root()) : new Set()
    return [
      ...listGames(root()).map((game) => catalogEntry('user', game, game.published)),
      ...installedSamples(vendor).map((game) =>
        catalogEntry('sample', game, game.published && !hidden.has(basename(game.dir))),
      ),
    ]
  }

  function setArcadeShown({ kind, id, shown }: ArcadeTarget, vendor?: string): void {
    if (kind === 'user') {
      const dir = resolve(root(), id)
      if (!id || dirname(dir) !== resolve(root())) throw new Error(`Not a game in the library: ${id}`)
      updateGame(dir, { published: shown })
    } else {
      hideSample(root(), id, !shown)
    }
    writeArcade(vendor)
  }

  function shownSamples(vendor: string | undefined): GameLibraryEntry[] {
    const samples = installedSamples(vendor)
    const hidden = samples.length > 0 ? hiddenSamples(root()) : new Set()
    return samples.filter(({ dir, published }) => published && !hidden.has(basename(dir)))
  }

  /** None, and nothing is copied, on the machines of other makers. */
  function installedSamples(vendor: string | undefined): GameLibraryEntry[] {
    if (!isOskirVendor(vendor)) return []
    return installArcadeSamples(samplesFolder(), join(root(), SAMPLES)).flatMap((slug) => {
      const game = readGame(join(root(), SAMPLES, slug))
      if (!game) return []
      return game.icon && game.iconUrl ? { ...game, iconUrl: iconUrlOf(game.icon, SAMPLES, slug) } : game
    })
  }

  return { publishGame, writeArcade, arcadeCatalog, setArcadeShown }
}

function isOskirVendor(vendor: string | undefined): boolean {
  return vendor?.toLowerCase() === 'oskir'
}

/** A sample that can't be copied is left out: the page is there for the others. */
function installArcadeSamples(source: string, target: string): string[] {
  return sampleNames(source).filter((slug) => {
    if (!existsSync(join(source, slug, 'game.json'))) return false
    try {
      copySync(join(source, slug), join(target, slug))
      return true
    } catch {
      return false
    }
  })
}

/** In the order of the index; samples that have lost it still show. */
function sampleNames(source: string): string[] {
  const index = readList(join(source, 'samples.json'), z.object({ games: z.array(z.string()) }))
  return index?.games.filter(isSampleName) ?? foldersIn(source).toSorted((one, other) => (one < other ? -1 : 1))
}

function hiddenSamples(root: string): Set<string> {
  const list = readList(join(root, HIDDEN), z.object({ samples: z.array(z.string()).default([]) }))
  return new Set(list?.samples)
}

function hideSample(root: string, slug: string, hidden: boolean): void {
  if (!isSampleName(slug)) throw new Error(`Not a sample game: ${slug}`)
  const samples = hiddenSamples(root)
  if (hidden) samples.add(slug)
  else samples.delete(slug)
  writeJsonSync(join(root, HIDDEN), { samples: [...samples] })
}

/** It becomes a folder below the samples'. */
function isSampleName(slug: string): boolean {
  return slug !== '' && slug !== '.' && slug !== '..' && !/[/\\]/.test(slug)
}

function readList<Schema extends z.ZodType>(file: string, schema: Schema): z.output<Schema> | undefined {
  try {
    return schema.parse(JSON.parse(readTextSync(file)))
  } catch {
    return undefined
  }
}

function manifestEntry(game: GameLibraryEntry, above = ''): ArcadeGame {
  const { id, name, description, entry, icon, createdAt, updatedAt } = game
  const folder = `${above}${basename(game.dir)}/`
  return {
    id,
    name,
    description,
    entry: folder + entry,
    ...(icon && { icon: folder + icon }),
    createdAt,
    updatedAt,
    ...originOf(game),
  }
}

function catalogEntry(kind: ArcadeTarget['kind'], game: GameLibraryEntry, shown: boolean): ArcadeCatalogEntry {
  const { dir, name, description, createdAt, iconUrl } = game
  return { kind, id: basename(dir), name, description, createdAt, ...(iconUrl && { iconUrl }), shown }
}
