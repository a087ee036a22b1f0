/**
 * One history for everything that can be reopened: conversations, agent sessions and generated media. These are its rules
 * over plain records: which rows a filter lists, and how a row is titled, dated, found and sorted.
 */
import { conversationName, wordsOf } from '../../../../common/lib/chat/messageHistory.ts'
import { extractToolMedia } from '../../../../common/lib/chat/tools/toolMedia.ts'
import type { PauseReason } from '../../../../common/types/lifecycle.ts'
import type { MediaItem } from '../../../../common/types/media.ts'
import type { ToolMedia, ZmbxUiMessage } from '../../../../common/types/message.ts'
import type { ModeType } from '../../../../common/types/preset.ts'
import { isTranscriptMode } from '../../../lib/presets/modes.ts'
import { currentPresetName, presetDisplayName } from '../../../lib/presets/names.ts'
import { t } from '../../../lib/texts.ts'
import type { AgentSessionTurn, HeldAnswer } from '../../../parts/laterStores.ts'
import type { ThreadKind } from '../conversations.ts'

export type Messages = readonly ZmbxUiMessage[]

interface EntryFields {
  id: string
  title: string
  presetName?: string
  /** The mode that lists it. */
  mode: ModeType
  /** Milliseconds since 1970, as `updatedAt`, by which rows are sorted and grouped. */
  createdAt: number
  updatedAt: number
}

export interface ConversationEntry extends EntryFields {
  kind: 'conversation'
  threadKind: ThreadKind
  variant?: string | null
  messages: Messages
}

/** The last two: a turn ended while the session wasn't open. */
type AgentSessionStatus = 'running' | 'queued' | 'paused' | 'downloading' | 'unseen' | 'unseenFailed'

/** The model download that a session waits for. */
interface SessionDownload {
  /** 0 to 100. */
  percent: number
  /** It hasn't begun. */
  queued: boolean
}

export interface AgentStatus {
  status?: AgentSessionStatus
  /** From 1, only while queued. */
  queuePosition?: number
  pauseReason?: PauseReason
  download?: SessionDownload
}

export interface AgentEntry extends EntryFields, AgentStatus {
  kind: 'agent'
  workspaceDir: string
  capabilities?: string[]
  messages: Messages
  /** The Task that created the session. */
  taskId?: string
  heldAnswer?: HeldAnswer
}

export interface MediaEntry extends EntryFields {
  kind: 'media'
  /** `tool`: a transcript already shows it. */
  origin: 'canvas' | 'tool'
  media: MediaItem
}

export type HistoryEntry = ConversationEntry | AgentEntry | MediaEntry
export type HistoryFilter = 'current' | 'all'

export interface FilterContext {
  filter: HistoryFilter
  currentMode: ModeType
  agentPresetName?: string | null
  /** Which conversations the mode's own list is about. */
  threadScope?: ThreadKind
  activeConversationId?: string | null
}

/** These two build games in one library, and share their list. */
const GAME_PRESETS = ['Dodo Rurid', 'Rudiv Uzovo']

/* What a row says */

/** A turn in flight counts more than what ended before it; waiting for a download is no question to the user. */
export function agentSessionStatus(
  turn: AgentSessionTurn | undefined,
  unseen: 'done' | 'failed' | undefined,
  download: SessionDownload | undefined,
): AgentStatus {
  if (!turn) return unseen ? { status: unseen === 'failed' ? 'unseenFailed' : 'unseen' } : {}
  if (download && turn.state !== 'paused') return { status: 'downloading', download }
  if (turn.state === 'queued')
    return { status: 'queued', ...(turn.queuePosition && { queuePosition: turn.queuePosition }) }
  return { status: turn.state, ...(turn.state === 'paused' && turn.pauseReason && { pauseReason: turn.pauseReason }) }
}

export function conversationMode(presetMode: ModeType | undefined): 'audio' | 'chat' {
  return presetMode === 'audio' ? 'audio' : 'chat'
}

export function conversationTitle(messages: Messages): string {
  return conversationName(messages) ?? t('HISTORY_NEW_CONVERSATION')
}

/** A conversation's key is the time of its creation. */
export function conversationTimes(key: string, messages: Messages): Pick<EntryFields, 'createdAt' | 'updatedAt'> {
  const time = Number(key)
  const createdAt = Number.isFinite(time) && time > 0 ? time : (messages[0]?.metadata?.timestamp ?? 0)
  return { createdAt, updatedAt: Math.max(createdAt, messages.at(-1)?.metadata?.timestamp ?? 0) }
}

/** Items of older versions have none. */
export function mediaSettings(item: MediaItem): MediaItem['settings'] {
  return item.settings ?? {}
}

export function mediaTitle(item: MediaItem): string {
  const { prompt = '', preset = '' } = mediaSettings(item)
  const text = prompt.trim()
  if (text) return text.length > 60 ? `${text.slice(0, 60)}…` : text
  return presetDisplayName(preset.trim()) || t('HISTORY_UNTITLED')
}

/** A run in flight has no time yet and comes first. */
export function mediaTimes(item: MediaItem, now: number): Pick<EntryFields, 'createdAt' | 'updatedAt'> {
  const createdAt = item.createdAt ?? now
  return { createdAt, updatedAt: createdAt }
}

export function toolMedia(messages: Messages): ToolMedia[] {
  return messages.flatMap(({ parts }) => parts.flatMap(extractToolMedia))
}

/** Lists of messages are replaced at every change, so what an unchanged one holds is looked for once. */
const urlsByList = new WeakMap<Messages, string[]>()

export function collectToolMediaUrls(transcripts: readonly Messages[]): Set<string> {
  return new Set(
    transcripts.flatMap((messages) => {
      const urls = urlsByList.get(messages) ?? toolMedia(messages).map(({ url }) => url)
      urlsByList.set(messages, urls)
      return urls
    }),
  )
}

/* Which rows are listed */

/** Stands for the place that the next prompt goes to, not for work. */
export function isEmptyDraft(entry: HistoryEntry): boolean {
  return entry.kind === 'conversation' && entry.messages.length === 0
}

export function matchesFilter(entry: HistoryEntry, context: FilterContext): boolean {
  if (entry.kind === 'media' && entry.origin === 'tool') return false
  if (isEmptyDraft(entry) && entry.id !== context.activeConversationId) return false
  if (context.filter === 'all') return true
  switch (entry.kind) {
    case 'conversation':
      return entry.mode === context.currentMode && entry.threadKind === (context.threadScope ?? 'main')
    case 'agent':
      return (
        context.currentMode === 'agent' && sessionListedUnderPreset(entry.presetName, context.agentPresetName ?? '')
      )
    case 'media':
      return entry.mode === context.currentMode
  }
}

export function matchesTask(entry: HistoryEntry, taskId: string): boolean {
  return entry.kind === 'agent' && entry.taskId === taskId
}

/** So that only one row is marked as open: chat and audio show the same transcript. */
export function entryRuntimeShown(entry: HistoryEntry, currentMode: ModeType): boolean {
  if (entry.kind === 'conversation') return isTranscriptMode(currentMode)
  return currentMode === entry.mode
}

export function entryHaystack(entry: HistoryEntry): string {
  const words = [entry.title, entry.presetName, presetDisplayName(entry.presetName ?? '')]
  if (entry.kind === 'media') {
    const { prompt, variant } = mediaSettings(entry.media)
    words.push(prompt, variant)
  } else words.push(wordsOf(entry.messages.find(({ role }) => role === 'user')))
  if (entry.kind === 'agent') words.push(entry.workspaceDir)
  return asSearched(words.map((word) => word ?? '').join(' '))
}

/** Without capitals and accents, which few people type into a search. Turkish has capitals of its own for i and ı. */
function asSearched(text: string): string {
  return text
    .normalize('NFD')
    .replace(/[\u0300-\u036F]/g, '')
    .toLowerCase()
    .replaceAll('ı', 'i')
}

export function searchEntries<Entry extends HistoryEntry>(entries: Entry[], query: string): Entry[] {
  const needle = asSearched(query.trim())
  return needle ? entries.filter((entry) => entryHaystack(entry).includes(needle)) : entries
}

export function sortEntries<Entry extends HistoryEntry>(entries: readonly Entry[]): Entry[] {
  return entries.toSorted((a, b) => b.updatedAt - a.updatedAt || a.id.localeCompare(b.id))
}

/** A session without a preset is listed under every one. */
export function sessionListedUnderPreset(sessionPreset: string | undefined, presetName: string): boolean {
  const names = [sessionPreset ?? '', presetName].map(currentPresetName)
  return !sessionPreset || names[0] === names[1] || names.every((name) => GAME_PRESETS.includes(name))
}
