/** The history panel: what of all entries its filter and search leave, and what a row does. */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import type { ModeType } from '../../../../common/types/preset.ts'
import { isTranscriptMode, isWorkflowMode, type WorkflowModeType } from '../../../lib/presets/modes.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { usePresets } from '../../presets.ts'
import { usePresetSwitching } from '../../presets/presetSwitching.ts'
import { usePromptStore } from '../../prompt.ts'
import { useConversations } from '../conversations.ts'
import {
  entryRuntimeShown,
  isEmptyDraft,
  matchesFilter,
  matchesTask,
  mediaSettings,
  searchEntries,
  type HistoryEntry,
  type HistoryFilter,
  type MediaEntry,
} from './entries.ts'
import { setUpEntryList } from './entryList.ts'
import { setUpTaskFilter } from './taskFilter.ts'

/** Where the gallery keeps what each canvas shows. */
const SELECTIONS = {
  imageGen: 'selectedGeneratedImageId',
  imageEdit: 'selectedEditedImageId',
  video: 'selectedVideoId',
} as const satisfies Record<WorkflowModeType, string>

/**
 * Entries run through one pipeline: the full list, then the filter or the picked Task, then the
 * search, and at the end a split into rows and the pinned draft. Selecting a row goes the other
 * way, from the entry to the store of its kind and, where needed, to another mode or preset.
 * Neighbours are read from `laterStores` at each use with a fallback, because they may connect
 * after this store is set up.
 */
export const useHistorySessions = defineStore('historySessions', () => {
  const conversations = useConversations()
  const presets = usePresets()
  const prompt = usePromptStore()
  const filter = ref<HistoryFilter>('current')
  const query = ref('')

  const currentMode = computed(() => prompt.currentMode)
  const isTranscriptShown = computed(() => isTranscriptMode(currentMode.value))
  /** On a Home Agent thread the other conversations are as far away as images. */
  const conversationScope = computed(() =>
    isTranscriptShown.value ? conversations.getThreadKind(conversations.activeKey) : 'main',
  )

  const { entries, refreshGameNames } = setUpEntryList()
  // The refs themselves are handed over, not their values: dropping a Task sets `filter` back to
  // 'current', and showing a Task's sessions empties `query`.
  const { taskFilter, clearTaskFilter, ...tasks } = setUpTaskFilter({ currentMode, filter, query })

  // A picked Task replaces the filter rather than narrowing it further: with a Task id,
  // `matchesFilter` is not asked at all. The search applies in both cases.
  const matching = computed(() => {
    const taskId = taskFilter.value?.id
    const context = {
      filter: filter.value,
      currentMode: currentMode.value,
      agentPresetName: laterStores.agentMode?.agentPresetName ?? null,
      threadScope: conversationScope.value,
      activeConversationId: conversations.activeKey,
    }
    const listed = entries.value.filter((entry) =>
      taskId === undefined ? matchesFilter(entry, context) : matchesTask(entry, taskId),
    )
    return searchEntries(listed, query.value)
  })

  /* Rows */

  function isActive(entry: HistoryEntry): boolean {
    // This check comes first, so an entry that fails it is never active, even while its id is
    // still the selected one of its kind.
    if (!entryRuntimeShown(entry, currentMode.value)) return false
    if (entry.kind === 'conversation') return entry.id === conversations.activeKey
    if (entry.kind === 'agent') return entry.id === laterStores.agentMode?.openSessionId
    // Each workflow mode has its own selection, so the entry's mode picks the field to compare
    // with. Without an image panel the comparison is with undefined and no row is active.
    return entry.id === laterStores.imagePanel?.[SELECTIONS[entry.media.mode]]
  }

  /** Brings the window to where the entry belongs. */
  async function wake(mode: ModeType, presetName: string | undefined, variant?: string | null): Promise<void> {
    // A preset that is gone, or was never recorded, can't be switched to, so only the mode follows
    // the entry. If preset and mode are both in place already, neither branch does anything.
    if (!presets.presets.some(({ name }) => name === presetName)) {
      if (currentMode.value !== mode) prompt.setCurrentMode(mode)
    } else if (presetName !== undefined && (presets.activePresetName !== presetName || currentMode.value !== mode)) {
      // A null variant is passed on as undefined, like one that wasn't given.
      await usePresetSwitching().switchPreset(presetName, { variant: variant ?? undefined, skipMemoryAlert: true })
    }
  }

  async function select(entry: HistoryEntry): Promise<void> {
    if (entry.kind === 'conversation') {
      // Reading comes before waking: if it fails, the window keeps its mode, preset and
      // conversation. The key is set last, after a second read, so an unsuccessful one leaves the
      // former conversation open.
      if (!(await conversations.readToOpen(entry.id))) return
      await wake(entry.mode, entry.presetName, entry.variant)
      // That may have taken a while.
      if (await conversations.readWhole(entry.id)) conversations.activeKey = entry.id
    } else if (entry.kind === 'agent') {
      // The entry's own preset wins, then the one agent mode uses now. With neither, for example
      // before agent mode has connected, the name is 'Agent'.
      const preset = entry.presetName ?? laterStores.agentMode?.agentPresetName ?? 'Agent'
      // Someone already in agent mode keeps the active preset, and a preset that isn't listed is
      // not woken. The session is switched in either case.
      if (currentMode.value !== 'agent' && presets.presets.some(({ name }) => name === preset))
        await wake('agent', preset)
      await laterStores.agentMode?.switchSession(entry.id)
    } else selectMedia(entry)
  }

  function selectMedia({ id, media, presetName }: MediaEntry): void {
    const { imagePanel } = laterStores
    if (!imagePanel) return
    // The selection is written before the mode changes, so it is in place when the other mode
    // comes up. `wake` isn't awaited, so a preset switch may still be running when `select`
    // resolves.
    imagePanel[SELECTIONS[media.mode]] = id
    // Choosing the same one again changes nothing by itself.
    if (currentMode.value === media.mode) imagePanel.syncSelectedReferenceImage()
    else void wake(media.mode, presetName, mediaSettings(media).variant)
  }

  // 'new' marks the blank canvas; outside the workflow modes there is no selection to reset.
  function selectNewMedia(): void {
    const { imagePanel } = laterStores
    if (imagePanel && isWorkflowMode(currentMode.value)) imagePanel[SELECTIONS[currentMode.value]] = 'new'
  }

  // The record is keyed by every kind of entry, so a further kind doesn't compile until it has a
  // remover. The agent and media removers look up their store when called, as it may not be there
  // yet at setup.
  const removers: Record<HistoryEntry['kind'], (id: string) => unknown> = {
    conversation: conversations.deleteConversation,
    agent: (id) => laterStores.agentMode?.deleteSession(id),
    media: (id) => laterStores.imagePanel?.deleteImage(id),
  }

  // A remover may return a promise or nothing; `await` takes both, and a rejection reaches the
  // caller.
  async function remove({ kind, id }: HistoryEntry): Promise<void> {
    await removers[kind](id)
  }

  /** The name lies on the first message. */
  const canRename = (entry: HistoryEntry) => entry.kind === 'conversation' && !conversations.isNewConversation(entry.id)

  async function startNew(): Promise<void> {
    if (currentMode.value === 'agent') {
      // The Task goes first, so the panel is no longer narrowed to it when the new session
      // appears.
      clearTaskFilter()
      await laterStores.agentMode?.startNew()
    } else if (isWorkflowMode(currentMode.value)) selectNewMedia()
    else conversations.addNewConversation()
  }

  return {
    filter,
    query,
    entries,
    currentMode,
    conversationScope,
    ...tasks,
    taskFilter,
    clearTaskFilter,
    /** There may be more in a moment. */
    isReading: computed(() => conversations.isReadingEarlier || !laterStores.agentMode || !laterStores.imagePanel),
    visibleEntries: computed(() => matching.value.filter((entry) => !isEmptyDraft(entry))),
    pinnedDraft: computed(() => matching.value.find(isEmptyDraft) ?? null),
    newMediaSelected: computed(
      () =>
        isWorkflowMode(currentMode.value) &&
        [null, 'new'].includes(laterStores.imagePanel?.[SELECTIONS[currentMode.value]] ?? null),
    ),
    refreshGameNames,
    isActive,
    select,
    selectNewMedia,
    remove,
    canRename,
    startNew,
    // Only conversations have a title to change here; other kinds are ignored. The renaming is not
    // waited for.
    rename(entry: HistoryEntry, title: string): void {
      if (entry.kind === 'conversation') void conversations.renameConversationTitle(entry.id, title)
    },
    clearCurrentModeMedia(): void {
      if (isWorkflowMode(currentMode.value)) laterStores.imagePanel?.deleteAllImagesForMode(currentMode.value)
    },
    discardHeldAnswer(entry: HistoryEntry): void {
      if (entry.kind === 'agent') laterStores.agentMode?.discardHeldAnswer(entry.id)
    },
  }
})
