/**
 * The list of the history panel, made from the stores that own the work: conversations, agent sessions and the gallery. It
 * keeps the panel's filter and search, and opens what a row stands for.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, watch } from 'vue'
import { hasDisplayableMedia, mediaItemUrl } from '../../../../common/lib/mediaItems.ts'
import type { ModeType } from '../../../../common/types/preset.ts'
import { isTranscriptMode, isWorkflowMode, presetToMode, type WorkflowModeType } from '../../../lib/presets/modes.ts'
import { usePresets } from '../../presets.ts'
import { usePresetSwitching } from '../../presetSwitching.ts'
import { usePromptStore } from '../../prompt.ts'
import { useUIStore } from '../../ui.ts'
import { useConversations } from '../conversations.ts'
import { chatNeighbours, type AgentSession } from '../neighbours.ts'
import {
  agentSessionStatus,
  collectToolMediaUrls,
  conversationMode,
  conversationTimes,
  conversationTitle,
  entryRuntimeShown,
  isEmptyDraft,
  matchesFilter,
  matchesTask,
  mediaSettings,
  mediaTimes,
  mediaTitle,
  searchEntries,
  sortEntries,
  type AgentEntry,
  type ConversationEntry,
  type HistoryEntry,
  type HistoryFilter,
  type MediaEntry,
} from './entries.ts'

export interface TaskRef {
  id: string
  name: string
}

export interface TaskPickerEntry extends TaskRef {
  sessionCount: number
}

/** Where the gallery keeps what each canvas shows. */
const SELECTIONS = {
  imageGen: 'selectedGeneratedImageId',
  imageEdit: 'selectedEditedImageId',
  video: 'selectedVideoId',
} as const satisfies Record<WorkflowModeType, string>

export const useHistorySessions = defineStore('historySessions', () => {
  const conversations = useConversations()
  const presets = usePresets()
  const prompt = usePromptStore()
  const filter = ref<HistoryFilter>('current')
  const query = ref('')
  const taskFilterId = ref<string | null>(null)
  /** By the game's folder. */
  const gameNames = shallowRef<Record<string, string>>({})

  const currentMode = computed(() => prompt.currentMode)
  const isTranscriptShown = computed(() => isTranscriptMode(currentMode.value))
  /** On a Home Agent thread the other conversations are as far away as images. */
  const conversationScope = computed(() =>
    isTranscriptShown.value ? conversations.getThreadKind(conversations.activeKey) : 'main',
  )

  /* Entries. Each kind on its own, so that a change in one doesn't rebuild the others. */

  const conversationEntries = computed(() => {
    const modes = new Map(presets.presets.map((preset) => [preset.name, presetToMode(preset)]))
    const live = presets.activePreset
    const draftPreset = live && isTranscriptMode(presetToMode(live)) ? live.name : undefined
    return Object.entries(conversations.conversationList).map(([key, messages]): ConversationEntry => {
      const meta = conversations.getThreadMeta(key)
      const threadKind = conversations.getThreadKind(key)
      const isDraft = threadKind === 'main' && messages.length === 0
      const presetName = meta?.presetName || (isDraft ? draftPreset : undefined)
      return {
        kind: 'conversation',
        id: key,
        title: conversationTitle(messages),
        presetName,
        threadKind,
        messages,
        mode: conversationMode(presetName === undefined ? undefined : modes.get(presetName)),
        variant: meta?.variant ?? null,
        ragDocHashes: conversations.getThreadRagHashes(key),
        ...conversationTimes(key, messages),
      }
    })
  })

  const agentEntries = computed(() => Object.values(chatNeighbours.agentMode.sessions).map(toAgentEntry))

  function toAgentEntry({
    id,
    title,
    presetName,
    workspaceDir,
    capabilities,
    messages,
    createdAt,
    updatedAt,
    taskId,
  }: AgentSession): AgentEntry {
    const { sessionTurns, unseenTurns, heldAnswers } = chatNeighbours.agentMode
    return {
      kind: 'agent',
      mode: 'agent',
      id,
      presetName,
      workspaceDir,
      capabilities,
      messages,
      createdAt,
      updatedAt,
      title: gameNames.value[workspaceDir]?.trim() || title,
      ...(taskId !== undefined && { taskId }),
      ...(heldAnswers[id] && { heldAnswer: heldAnswers[id] }),
      ...agentSessionStatus(sessionTurns[id], unseenTurns[id], chatNeighbours.downloads.downloadOf(id)),
    }
  }

  /** The same set as long as nothing comes or goes: sessions change with every piece of an answer. */
  const shownByTranscripts = computed((before?: Set<string>) => {
    const transcripts = [
      ...Object.values(conversations.conversationList),
      ...Object.values(chatNeighbours.agentMode.sessions).map(({ messages }) => messages),
    ]
    const urls = collectToolMediaUrls(transcripts)
    return before?.size === urls.size && urls.values().every((url) => before.has(url)) ? before : urls
  })

  const mediaEntries = computed(() => {
    const now = Date.now()
    return chatNeighbours.gallery.generatedImages.flatMap((media): MediaEntry[] => {
      if (media.state === 'queued' || (media.state !== 'generating' && !hasDisplayableMedia(media))) return []
      const origin = shownByTranscripts.value.has(mediaItemUrl(media)) ? 'tool' : 'canvas'
      return [
        {
          kind: 'media',
          id: media.id,
          title: mediaTitle(media),
          presetName: mediaSettings(media).preset,
          mode: media.mode,
          origin,
          media,
          ...mediaTimes(media, now),
        },
      ]
    })
  })

  const entries = computed((): HistoryEntry[] =>
    sortEntries([...conversationEntries.value, ...agentEntries.value, ...mediaEntries.value]),
  )

  const matching = computed(() => {
    const taskId = taskFilter.value?.id
    const context = {
      filter: filter.value,
      currentMode: currentMode.value,
      agentPresetName: chatNeighbours.agentMode.agentPresetName,
      threadScope: conversationScope.value,
      activeConversationId: conversations.activeKey,
    }
    const listed = entries.value.filter((entry) =>
      taskId === undefined ? matchesFilter(entry, context) : matchesTask(entry, taskId),
    )
    return searchEntries(listed, query.value)
  })

  /* Tasks */

  const tasksAvailable = computed(() => currentMode.value === 'agent' && chatNeighbours.agentMode.sessionScoped)
  const taskFilter = computed(() => findTask(taskFilterId.value))

  function findTask(id: string | null | undefined): TaskRef | null {
    const task = chatNeighbours.agentTasks.tasks.find((item) => item.id === id)
    return task ? { id: task.id, name: task.name } : null
  }

  const taskPickerEntries = computed((): TaskPickerEntry[] => {
    if (!tasksAvailable.value) return []
    const sessions = Object.values(chatNeighbours.agentMode.sessions)
    return chatNeighbours.agentTasks.tasks
      .map(({ id, name }) => ({ id, name, sessionCount: sessions.filter(({ taskId }) => taskId === id).length }))
      .sort((a, b) => a.name.localeCompare(b.name, undefined, { sensitivity: 'base' }))
  })

  function taskMarker(entry: HistoryEntry): TaskRef | null {
    return entry.kind === 'agent' && tasksAvailable.value && !taskFilter.value ? findTask(entry.taskId) : null
  }

  function setTaskFilter(id: string): void {
    if (findTask(id)) taskFilterId.value = id
  }

  function clearTaskFilter(): void {
    if (taskFilterId.value === null) return
    taskFilterId.value = null
    filter.value = 'current'
  }

  function showTaskSessions(id: string): void {
    query.value = ''
    setTaskFilter(id)
    useUIStore().openHistory()
  }

  /** It ends with the panel, with the agent preset that has Tasks, and with its Task. */
  watch([() => useUIStore().showHistory, tasksAvailable, () => taskFilter.value !== null], (conditions) => {
    if (!conditions.every(Boolean)) clearTaskFilter()
  })

  /* Rows */

  function isActive(entry: HistoryEntry): boolean {
    if (!entryRuntimeShown(entry, currentMode.value)) return false
    if (entry.kind === 'conversation') return entry.id === conversations.activeKey
    if (entry.kind === 'agent') return entry.id === chatNeighbours.agentMode.openSessionId
    return entry.id === chatNeighbours.gallery[SELECTIONS[entry.media.mode]]
  }

  /** Brings the window to where the entry belongs. */
  async function wake(mode: ModeType, presetName: string | undefined, variant?: string | null): Promise<void> {
    if (!presets.presets.some(({ name }) => name === presetName)) {
      if (currentMode.value !== mode) prompt.setCurrentMode(mode)
    } else if (presetName !== undefined && (presets.activePresetName !== presetName || currentMode.value !== mode)) {
      await usePresetSwitching().switchPreset(presetName, { variant: variant ?? undefined, skipMemoryAlert: true })
    }
  }

  async function select(entry: HistoryEntry): Promise<void> {
    if (entry.kind === 'conversation') {
      await wake(entry.mode, entry.presetName, entry.variant)
      conversations.activeKey = entry.id
    } else if (entry.kind === 'agent') {
      const preset = entry.presetName ?? chatNeighbours.agentMode.agentPresetName ?? 'Agent'
      if (currentMode.value !== 'agent' && presets.presets.some(({ name }) => name === preset))
        await wake('agent', preset)
      await chatNeighbours.agentMode.switchSession(entry.id)
    } else selectMedia(entry)
  }

  function selectMedia({ id, media, presetName }: MediaEntry): void {
    chatNeighbours.gallery[SELECTIONS[media.mode]] = id
    // Choosing the same one again changes nothing by itself.
    if (currentMode.value === media.mode) chatNeighbours.gallery.syncSelectedReferenceImage()
    else void wake(media.mode, presetName, mediaSettings(media).variant)
  }

  function selectNewMedia(): void {
    if (isWorkflowMode(currentMode.value)) chatNeighbours.gallery[SELECTIONS[currentMode.value]] = 'new'
  }

  async function remove(entry: HistoryEntry): Promise<void> {
    if (entry.kind === 'conversation') conversations.deleteConversation(entry.id)
    else if (entry.kind === 'agent') await chatNeighbours.agentMode.deleteSession(entry.id)
    else chatNeighbours.gallery.deleteImage(entry.id)
  }

  const canRename = (entry: HistoryEntry) => entry.kind === 'conversation' && entry.messages.length > 0

  async function startNew(): Promise<void> {
    if (currentMode.value === 'agent') {
      clearTaskFilter()
      await chatNeighbours.agentMode.startNew()
    } else if (isWorkflowMode(currentMode.value)) selectNewMedia()
    else conversations.addNewConversation()
  }

  /** Games are named after their session began; a list that can't be read leaves the old names. */
  async function refreshGameNames(): Promise<void> {
    try {
      gameNames.value = Object.fromEntries((await hostApi.games.list()).map(({ dir, name }) => [dir, name]))
    } catch {
      // The sessions keep their titles.
    }
  }

  return {
    filter,
    query,
    entries,
    currentMode,
    conversationScope,
    tasksAvailable,
    taskFilter,
    taskPickerEntries,
    visibleEntries: computed(() => matching.value.filter((entry) => !isEmptyDraft(entry))),
    pinnedDraft: computed(() => matching.value.find(isEmptyDraft) ?? null),
    newMediaSelected: computed(
      () =>
        isWorkflowMode(currentMode.value) &&
        [null, 'new'].includes(chatNeighbours.gallery[SELECTIONS[currentMode.value]]),
    ),
    refreshGameNames,
    isActive,
    select,
    selectNewMedia,
    remove,
    canRename,
    startNew,
    taskMarker,
    setTaskFilter,
    clearTaskFilter,
    showTaskSessions,
    rename(entry: HistoryEntry, title: string): void {
      if (entry.kind === 'conversation') conversations.renameConversationTitle(entry.id, title)
    },
    clearCurrentModeMedia(): void {
      if (isWorkflowMode(currentMode.value)) chatNeighbours.gallery.deleteAllImagesForMode(currentMode.value)
    },
    discardHeldAnswer(entry: HistoryEntry): void {
      if (entry.kind === 'agent') chatNeighbours.agentMode.discardHeldAnswer(entry.id)
    },
  }
})
