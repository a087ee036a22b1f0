/**
 * Every entry of the history, made from the stores that own the work: conversations, agent sessions and the imagePanel.
 * Each kind has a list of its own, so that a change in one doesn't rebuild the others.
 */
import { computed, shallowRef } from 'vue'
import { hasDisplayableMedia, mediaItemUrl } from '../../../../common/lib/media/mediaItems.ts'
import type { ConversationThreadMeta } from '../../../../common/types/chat.ts'
import type { MediaItem } from '../../../../common/types/media.ts'
import { isTranscriptMode, presetToMode } from '../../../lib/presets/modes.ts'
import { t } from '../../../lib/texts.ts'
import { laterStores, type AgentSession } from '../../../parts/laterStores.ts'
import { turnDownload } from '../../models/downloads/modelDownloads.ts'
import { usePresets } from '../../presets.ts'
import { useConversations } from '../conversations.ts'
import { useOpenChats } from '../openChats.ts'
import {
  agentSessionStatus,
  collectToolMediaUrls,
  conversationMode,
  conversationTimes,
  conversationTitle,
  mediaSettings,
  mediaTimes,
  mediaTitle,
  sortEntries,
  type AgentEntry,
  type ConversationEntry,
  type HistoryEntry,
  type MediaEntry,
  type Messages,
} from './entries.ts'

export function setUpEntryList() {
  const conversations = useConversations()
  const presets = usePresets()
  /** The names of games, by their folders. */
  const gameNames = shallowRef<Record<string, string>>({})

  /** Each turn changes the list of conversations: those that it leaves alone keep their entries, too. */
  const unchanged = computed(() => {
    void t('HISTORY_NEW_CONVERSATION')
    const modes = new Map(presets.presets.map((preset) => [preset.name, presetToMode(preset)]))
    return { modes, entries: new WeakMap<Messages, { entry: ConversationEntry; meta?: ConversationThreadMeta }>() }
  })
  const conversationEntries = computed(() => {
    const { entries } = unchanged.value
    const { conversationList, conversationThreadMeta } = conversations
    return Object.entries(conversationList).map(([key, thread]): ConversationEntry => {
      const meta = conversationThreadMeta[key]
      const known = entries.get(thread)
      if (known?.entry.id === key && known.meta === meta) return known.entry
      const entry = toConversationEntry(key, thread, meta)
      if (thread.length > 0) entries.set(thread, { entry, meta })
      return entry
    })
  })

  function toConversationEntry(
    key: string,
    thread: Messages,
    meta: ConversationThreadMeta | undefined,
  ): ConversationEntry {
    // A first question may wait hours for its model.
    const asked = thread.length === 0 ? useOpenChats().promptOutside(key) : undefined
    const messages = asked ? [asked] : thread
    const threadKind = meta?.kind ?? 'main'
    const live = presets.activePreset
    const draftPreset = live && isTranscriptMode(presetToMode(live)) ? live.name : undefined
    const isDraft = threadKind === 'main' && messages.length === 0
    const presetName = meta?.presetName || (isDraft ? draftPreset : undefined)
    return {
      kind: 'conversation',
      id: key,
      title: conversationTitle(messages),
      presetName,
      threadKind,
      messages,
      mode: conversationMode(presetName === undefined ? undefined : unchanged.value.modes.get(presetName)),
      variant: meta?.variant ?? null,
      ...conversationTimes(key, messages),
    }
  }

  const agentEntries = computed(() => Object.values(laterStores.agentMode?.sessions ?? {}).map(toAgentEntry))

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
    const { sessionTurns, unseenTurns, heldAnswers } = laterStores.agentMode!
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
      ...agentSessionStatus(sessionTurns[id], unseenTurns[id], turnDownload(id)),
    }
  }

  /** The same set as long as nothing comes or goes: sessions change with every piece of an answer. */
  const shownByTranscripts = computed((before?: Set<string>) => {
    const transcripts = [
      ...Object.values(conversations.conversationList),
      ...Object.values(laterStores.agentMode?.sessions ?? {}).map(({ messages }) => messages),
    ]
    const urls = collectToolMediaUrls(transcripts)
    return before?.size === urls.size && urls.values().every((url) => before.has(url)) ? before : urls
  })

  /** Each preview of a run changes the gallery: whatever is finished keeps its entry, and its row isn't drawn again. */
  const finished = computed(() => {
    // One without a name is called so in the user's language.
    void t('HISTORY_UNTITLED')
    return new WeakMap<MediaItem, MediaEntry>()
  })
  const mediaEntries = computed(() => {
    const now = Date.now()
    return (laterStores.imagePanel?.generatedImages ?? []).flatMap((media): MediaEntry[] => {
      if (media.state === 'queued' || (media.state !== 'generating' && !hasDisplayableMedia(media))) return []
      const origin = shownByTranscripts.value.has(mediaItemUrl(media)) ? 'tool' : 'canvas'
      const known = finished.value.get(media)
      if (known?.origin === origin) return [known]
      const entry: MediaEntry = {
        kind: 'media',
        id: media.id,
        title: mediaTitle(media),
        presetName: mediaSettings(media).preset,
        mode: media.mode,
        origin,
        media,
        ...mediaTimes(media, now),
      }
      if (media.state === 'done') finished.value.set(media, entry)
      return [entry]
    })
  })

  const entries = computed((): HistoryEntry[] =>
    sortEntries([...conversationEntries.value, ...agentEntries.value, ...mediaEntries.value]),
  )

  /** Games are named after their session began; a list that can't be read leaves the old names. */
  async function refreshGameNames(): Promise<void> {
    try {
      gameNames.value = Object.fromEntries((await hostApi.games.list()).map(({ dir, name }) => [dir, name]))
    } catch {
      // The sessions keep their titles.
    }
  }

  return { entries, refreshGameNames }
}
