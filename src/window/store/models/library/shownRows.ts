/** What the library shows of its rows: filters, order, and which rows are ticked. Part of the model library store. */
import { computed, shallowRef, type ComputedRef } from 'vue'
import {
  availableBackends,
  availableDownloadStates,
  DEFAULT_FILTERS,
  DEFAULT_SORT,
  filterEntries,
  sortEntries,
  type FilterOptions,
  type ModelLibraryFilters,
  type ModelSort,
  type ModelSortKey,
} from './filters.ts'
import { isOnDisk, type ModelEntry } from './rows.ts'

export function setUpShownRows(entries: ComputedRef<readonly ModelEntry[]>, options: FilterOptions) {
  const chosen = shallowRef<Readonly<ModelLibraryFilters>>(DEFAULT_FILTERS)
  const sort = shallowRef<Readonly<ModelSort>>(DEFAULT_SORT)
  /** Ids. Replaced at every change. */
  const selection = shallowRef<ReadonlySet<string>>(new Set())

  const categoryEntries = computed(() =>
    filterEntries(entries.value, { ...DEFAULT_FILTERS, useCase: chosen.value.useCase }),
  )
  const backendOptions = computed(() => availableBackends(categoryEntries.value))
  const downloadStateOptions = computed(() => availableDownloadStates(categoryEntries.value))
  const fitFilterAvailable = computed(() =>
    categoryEntries.value.some(({ useCase, serviceBackend }) => useCase === 'llm' && serviceBackend === 'llama_cpp'),
  )

  /**
   * What the category can't offer counts no longer, also once the last such row is gone: it would hide all others, and
   * its control is locked.
   */
  const filters = computed((): Readonly<ModelLibraryFilters> => {
    const { backend, downloadState, fitsOnly } = chosen.value
    return {
      ...chosen.value,
      backend: backend !== 'all' && backendOptions.value.includes(backend) ? backend : 'all',
      downloadState:
        downloadState !== 'all' && downloadStateOptions.value.includes(downloadState) ? downloadState : 'all',
      fitsOnly: fitsOnly && fitFilterAvailable.value,
    }
  })

  /** Sorted first: a search then only has to leave rows out. */
  const sortedEntries = computed(() => sortEntries(entries.value, sort.value))
  const visibleEntries = computed(() => filterEntries(sortedEntries.value, filters.value, options))

  const selectedEntries = computed(() => visibleEntries.value.filter(({ id }) => selection.value.has(id)))
  const selectedDownloadable = computed(() => selectedEntries.value.filter(({ downloaded }) => !downloaded))
  const selectedDeletable = computed(() => selectedEntries.value.filter((entry) => isOnDisk(entry)))
  const allVisibleSelected = computed(
    () => visibleEntries.value.length > 0 && selectedEntries.value.length === visibleEntries.value.length,
  )

  function setFilters(patch: Partial<ModelLibraryFilters>): void {
    chosen.value = { ...filters.value, ...patch }
    // What lapses with this category must not come back with the next.
    chosen.value = filters.value
    pruneSelection()
  }

  /** Nothing is done to a row that the user doesn't see. */
  function pruneSelection(): void {
    selection.value = new Set(selectedEntries.value.map(({ id }) => id))
  }

  function resetFilters(): void {
    chosen.value = DEFAULT_FILTERS
    pruneSelection()
  }

  function toggleSortKey(key: ModelSortKey): void {
    const turnsBack = sort.value.key === key && sort.value.direction === 'asc'
    sort.value = { key, direction: turnsBack ? 'desc' : 'asc' }
  }

  function toggleSelected(id: string): void {
    const next = new Set(selection.value)
    if (!next.delete(id)) next.add(id)
    selection.value = next
  }

  function toggleSelectAllVisible(): void {
    selection.value = new Set(allVisibleSelected.value ? [] : visibleEntries.value.map(({ id }) => id))
  }

  return {
    filters,
    sort,
    selection,
    backendOptions,
    downloadStateOptions,
    fitFilterAvailable,
    visibleEntries,
    selectedEntries,
    selectedDownloadable,
    selectedDeletable,
    allVisibleSelected,
    setFilters,
    resetFilters,
    toggleSortKey,
    toggleSelected,
    toggleSelectAllVisible,
    clearSelection(ids = selection.value): void {
      selection.value = new Set([...selection.value].filter((id) => !ids.has(id)))
    },
  }
}
