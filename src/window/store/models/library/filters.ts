/** Which rows of the model library are shown, and in which order. */
import type { VramFitVerdict } from '../../../../common/lib/vram/fit.ts'
import type { ModelServiceBackend, ModelUseCase } from '../../../../common/types/models.ts'
import type { BackendServiceName } from '../../../../common/types/services.ts'
import { modelPassesCapabilityFilters, type CapabilityKey } from '../../../lib/models/capabilities.ts'
import type { ModelEntry } from './rows.ts'

type ModelDownloadState = 'all' | 'downloaded' | 'notDownloaded'
/** Favourites of every use case stand beside the use cases. */
export type ModelCategory = 'all' | 'favorites' | ModelUseCase

export interface ModelLibraryFilters {
  search: string
  useCase: ModelCategory
  backend: 'all' | ModelServiceBackend
  /** A model must have all of them. */
  capabilities: readonly CapabilityKey[]
  downloadState: ModelDownloadState
  /** Hides what the graphics card's memory is too small for. */
  fitsOnly: boolean
}

export const DEFAULT_FILTERS: Readonly<ModelLibraryFilters> = {
  search: '',
  useCase: 'all',
  backend: 'all',
  capabilities: [],
  downloadState: 'all',
  fitsOnly: false,
}

export type ModelSortKey = 'name' | 'size' | 'modified'
export interface ModelSort {
  key: ModelSortKey
  direction: 'asc' | 'desc'
}
export const DEFAULT_SORT: Readonly<ModelSort> = { key: 'name', direction: 'asc' }

/** Names of products: nobody translates them. In the order in which they are offered. */
export const BACKEND_LABELS: Readonly<Record<ModelServiceBackend, string>> = {
  llama_cpp: 'Llama.cpp',
  karvex: 'Karvex',
  comfyui: 'ComfyUI',
  qwen3_tts: 'Qwen3-TTS',
  whisper: 'Whisper',
}

export interface FilterOptions {
  /** These pass whatever the filters say. */
  alwaysInclude?: ReadonlySet<string>
  /** Nothing for models that can't be judged, or not yet. Asking begins the judging. */
  vramLevel?: (entry: ModelEntry) => VramFitVerdict | null | undefined
}

/** Looks at the label alone: an owner's name would find all of their models. */
function matchesSearch({ label }: Pick<ModelEntry, 'label'>, search: string): boolean {
  return label.toLowerCase().includes(search.trim().toLowerCase())
}

/** So counts a model whose file could not be read, but none that is still being judged. */
export function isTooLarge(verdict: VramFitVerdict | null | undefined): boolean {
  return verdict === 'over' || verdict === 'unknown'
}

export function filterEntries(
  entries: readonly ModelEntry[],
  filters: Readonly<ModelLibraryFilters>,
  { alwaysInclude, vramLevel }: FilterOptions = {},
): ModelEntry[] {
  const { search, useCase, backend, capabilities, downloadState, fitsOnly } = filters
  return entries.filter(
    (entry) =>
      alwaysInclude?.has(entry.id) ||
      (!(fitsOnly && isTooLarge(vramLevel?.(entry))) &&
        isInCategory(entry, useCase) &&
        (backend === 'all' || entry.serviceBackend === backend) &&
        (downloadState === 'all' || entry.downloaded === (downloadState === 'downloaded')) &&
        matchesSearch(entry, search) &&
        modelPassesCapabilityFilters(entry.capabilities, capabilities)),
  )
}

function isInCategory({ useCase, favorite }: ModelEntry, category: ModelCategory): boolean {
  return category === 'all' || (category === 'favorites' ? favorite : useCase === category)
}

/** Much faster than comparing by locale text by text. */
const { compare } = new Intl.Collator()

/** Favourites come first whatever the direction, then what lies on disk. */
export function sortEntries(entries: readonly ModelEntry[], { key, direction }: ModelSort): ModelEntry[] {
  const turn = direction === 'asc' ? 1 : -1
  const figure = ({ sizeBytes = -1, modifiedAt = -1 }: ModelEntry) =>
    key === 'size' ? sizeBytes : key === 'modified' ? modifiedAt : 0
  return entries.toSorted(
    (a, b) =>
      Number(b.favorite) - Number(a.favorite) ||
      turn * (figure(a) - figure(b)) ||
      Number(b.downloaded) - Number(a.downloaded) ||
      (key === 'name' ? turn : 1) * compare(a.label, b.label),
  )
}

const SERVICES: Readonly<Record<ModelServiceBackend, BackendServiceName>> = {
  llama_cpp: 'llamacpp-backend',
  karvex: 'karvex-backend',
  comfyui: 'comfyui-backend',
  qwen3_tts: 'qwen3-tts-backend',
  whisper: 'whisper-backend',
}

/** Nobody should download what nothing here can run; what lies on disk can always be deleted. */
export function entriesWithService(
  entries: ModelEntry[],
  canHave: (service: BackendServiceName) => boolean,
): ModelEntry[] {
  return entries.filter((entry) => entry.downloaded || entry.isUnfinished || canHave(SERVICES[entry.serviceBackend]))
}

export function availableBackends(entries: readonly ModelEntry[]): ModelServiceBackend[] {
  const present = new Set(entries.map(({ serviceBackend }) => serviceBackend))
  return (Object.keys(BACKEND_LABELS) as ModelServiceBackend[]).filter((backend) => present.has(backend))
}

export function availableDownloadStates(entries: readonly ModelEntry[]): Exclude<ModelDownloadState, 'all'>[] {
  const states = [
    entries.some(({ downloaded }) => downloaded) && 'downloaded',
    entries.some(({ downloaded }) => !downloaded) && 'notDownloaded',
  ]
  return states.filter((state) => state !== false) as Exclude<ModelDownloadState, 'all'>[]
}

/** A favourite counts twice: there, and under what it is for. */
export function countByUseCase(entries: readonly ModelEntry[]): Record<ModelCategory, number> {
  const counts = { all: entries.length, favorites: 0, llm: 0, embedding: 0, media: 0, speech: 0 }
  for (const { useCase, favorite } of entries) {
    counts[useCase] += 1
    if (favorite) counts.favorites += 1
  }
  return counts
}
