/*
 * Checks filtering, sorting, the choices on offer and the counts on made-up rows, without a store
 * or a host. Filtered and sorted rows are compared as labels joined by spaces, so a wrong order
 * fails just as a wrong row does. The tests share one list of four rows, except the one for
 * sorting, which needs ties and sizes of its own.
 */
import { expect, test } from 'vitest'
import type { VramFitVerdict } from '../../../../common/lib/vram/fit.ts'
import { modelEntry } from '../../../testing/models.ts'
import {
  availableBackends,
  availableDownloadStates,
  countByUseCase,
  DEFAULT_FILTERS,
  filterEntries,
  sortEntries,
  type ModelLibraryFilters,
  type ModelSort,
} from './filters.ts'
import type { ModelEntry } from './rows.ts'

const labels = (entries: ModelEntry[]) => entries.map(({ label }) => label).join(' ')

/**
 * What a row leaves out is filled in by modelEntry: that is how "Eyes" and "plain" come to be llm
 * rows of llama_cpp.
 */
const rows = [
  modelEntry('Eyes', { capabilities: { supportsVision: true, supportsToolCalling: true } }),
  modelEntry('plain', { downloaded: false, capabilities: { supportsToolCalling: true } }),
  modelEntry('embed', { useCase: 'embedding', serviceBackend: 'karvex' }),
  modelEntry('paint', { useCase: 'media', serviceBackend: 'comfyui', favorite: true, downloaded: false }),
]

test.for<[Partial<ModelLibraryFilters>, string]>([
  [{}, 'Eyes plain embed paint'],
  [{ useCase: 'favorites' }, 'paint'],
  [{ useCase: 'llm', downloadState: 'notDownloaded' }, 'plain'],
  [{ backend: 'karvex' }, 'embed'],
  [{ search: ' EYE ' }, 'Eyes'],
  [{ search: 'own' }, ''],
  [{ capabilities: ['tools'] }, 'Eyes plain'],
  [{ capabilities: ['tools', 'vision'] }, 'Eyes'],
])('%j shows: %s', ([filters, shown]) => {
  expect(labels(filterEntries(rows, { ...DEFAULT_FILTERS, ...filters }))).toBe(shown)
})

test('what is too large goes only when asked, and what nobody can judge stays', () => {
  // isTooLarge rejects "over" and "unknown", so plain and paint would both go; alwaysInclude
  // brings paint back. A null verdict passes, which keeps embed.
  const verdicts: Record<string, VramFitVerdict | null> = {
    Eyes: 'tight',
    plain: 'over',
    embed: null,
    paint: 'unknown',
  }
  const vramLevel = ({ label }: ModelEntry) => verdicts[label]
  const [off, on] = [false, true].map((fitsOnly) =>
    labels(
      filterEntries(
        rows,
        { ...DEFAULT_FILTERS, fitsOnly },
        { vramLevel, alwaysInclude: new Set(['ggufLLM:own/paint']) },
      ),
    ),
  )
  expect([off, on]).toEqual(['Eyes plain embed paint', 'Eyes embed paint'])
})

test.for<[ModelSort, string]>([
  [{ key: 'name', direction: 'asc' }, 'zebra Émil fox yak ant'],
  [{ key: 'name', direction: 'desc' }, 'zebra yak fox Émil ant'],
  [{ key: 'size', direction: 'asc' }, 'zebra ant Émil yak fox'],
  [{ key: 'size', direction: 'desc' }, 'zebra fox Émil yak ant'],
])('sorted by %j: %s', ([sort, sorted]) => {
  // yak and Émil tie at 3 bytes, and the name then decides in ascending order for both directions
  // of size. By name, ant stays last either way because it isn't on disk.
  const animals = [
    modelEntry('yak', { sizeBytes: 3 }),
    modelEntry('ant', { downloaded: false }),
    modelEntry('zebra', { favorite: true }),
    modelEntry('fox', { sizeBytes: 9 }),
    modelEntry('Émil', { sizeBytes: 3 }),
  ]
  expect(labels(sortEntries(animals, sort))).toBe(sorted)
  // The caller's list must keep its order, since sortEntries returns a new one.
  expect(labels(animals)).toBe('yak ant zebra fox Émil')
})

test('filters offer what there is', () => {
  // Reversed rows show that the order on offer comes from BACKEND_LABELS and not from the list.
  expect([
    availableBackends(rows.toReversed()),
    availableDownloadStates(rows),
    availableDownloadStates(rows.slice(0, 1)),
    availableBackends([]),
  ]).toEqual([['llama_cpp', 'karvex', 'comfyui'], ['downloaded', 'notDownloaded'], ['downloaded'], []])
})

test('a favourite counts there and under its use', () => {
  expect(countByUseCase(rows)).toEqual({ all: 4, favorites: 1, llm: 2, embedding: 1, media: 1, speech: 0 })
})
