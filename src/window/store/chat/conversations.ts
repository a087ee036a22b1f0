/**
 * The window's live copy of every chat thread. The main process writes the thread files: chat turns by itself, and what the
 * user does here through the saves below. Lists of messages are never edited in place, so a list tells by its identity
 * whether anything in it has changed.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef, watch } from 'vue'
import { repairMessages } from '../../../common/lib/chat/messageRepair.ts'
import { cloneForIpc } from '../../../common/lib/cloneForIpc.ts'
import type { ChatTurnPersist, ConversationThreadMeta } from '../../../common/types/chat.ts'
import type { ZmbxUiMessage } from '../../../common/types/message.ts'
import type { IpcOkWith } from '../../../common/types/rows.ts'
import { answerOf, demandSuccess } from '../../lib/answers.ts'
import { readStoredMessage } from '../../lib/chat/storedMessage.ts'
import { explain } from '../../lib/codedTexts.ts'
import { currentPresetName } from '../../lib/presets/names.ts'
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'
import { modelDownloads } from '../models/downloads/modelDownloads.ts'
import { makeForwardPersist } from '../preferences/forwardPersist.ts'
import { readConversations, readEarlierConversations, type StoredThread } from './conversationBootstrap.ts'
import { HOME_AGENT_CHAT_PRESET_NAME, HOME_AGENT_CONVERSATION_KEY, withTitle } from './conversationNames.ts'
import { useOpenChats } from './openChats.ts'

export * from './conversationNames.ts'

export type ThreadKind = 'main' | 'homeAgent'

/** Whoever goes back and forth between two threads finds both at once. */
const KEPT_MS = 60_000

interface CreateConversationOptions {
  kind?: ThreadKind
  presetName?: string
  variant?: string | null
}

export const useConversations = defineStore('conversations', () => {
  /** By key, in the order in which they came; stored ones the least recently saved first. */
  const conversationList = shallowRef<Record<string, ZmbxUiMessage[]>>({})
  /** Of these threads only what the history shows was read; the one on screen is never among them. */
  const outlines = new Set<string>()
  /** By lists of messages as they were read: the outlines that had stood for them. */
  const outlinesOfRead = new WeakMap<ZmbxUiMessage[], ZmbxUiMessage[]>()
  /** No entry: no turn yet. */
  const conversationThreadMeta = shallowRef<Record<string, ConversationThreadMeta>>({})
  /** Hashes of the documents that a thread searches. */
  const conversationRagSelection = shallowRef<Record<string, string[]>>({})
  /** The thread on screen. */
  const activeKey = ref('')
  const lastMainKey = ref<string | null>(null)
  /** Nothing is written before: it could replace what hasn't been read. */
  const hydrated = ref(false)
  const activeConversation = computed((): ZmbxUiMessage[] | undefined => conversationList.value[activeKey.value])
  /** A turn that outlives its thread must not bring it back. */
  const deletedKeys = new Set<string>()
  let initialising: Promise<void> | undefined
  /** Older threads are stored before this one. */
  const earlier = ref<string>()
  /** The thread that was asked for last, while it is read. */
  let wanted: string | undefined
  let readingEarlier = Promise.resolve()

  const forward = makeForwardPersist({
    code: 'conversations/persist-failed',
    technicalMessage: 'saving a conversation file failed',
  })
  const persist = (write: () => unknown) => void (hydrated.value && forward(write))

  const getThreadMeta = (key: string): ConversationThreadMeta | undefined => conversationThreadMeta.value[key]
  const getThreadKind = (key: string): ThreadKind => getThreadMeta(key)?.kind ?? 'main'
  const getThreadRagHashes = (key: string): string[] => conversationRagSelection.value[key] ?? []
  /** What is stored with a thread's messages. */
  const getThreadFields = (key: string): ChatTurnPersist => ({
    meta: getThreadMeta(key) ?? null,
    ragHashes: getThreadRagHashes(key),
    lastMainKey: lastMainKey.value,
  })
  const hasThread = (key: string) => Object.hasOwn(conversationList.value, key)
  const isNewConversation = (key: string) => !conversationList.value[key]?.length

  function save(key: string): void {
    const request = {
      id: key,
      ...getThreadFields(key),
      messages: conversationList.value[key] ?? [],
      ...(outlines.has(key) && { isOutline: true as const }),
    }
    persist(() => hostApi.conversations.save(cloneForIpc(request)))
  }

  function setMessages(key: string, messages: ZmbxUiMessage[]): void {
    if (!deletedKeys.has(key)) conversationList.value = { ...conversationList.value, [key]: messages }
  }

  /** For whoever opens or changes a thread. False when the rest of it can't be read; the user has been told. */
  async function readWhole(key: string): Promise<boolean> {
    if (!outlines.has(key)) return true
    const stored = await readTranscript(hostApi.conversations.readMessages(key), 'conversations/unreadable')
    if (!stored) return false
    // Another call may have been quicker, and what goes on in it is newer. One that can't be deleted comes back as it was.
    const outline = conversationList.value[key]
    if (outlines.has(key) && outline) {
      const messages = stored.map(readStoredMessage)
      outlinesOfRead.set(messages, outline)
      outlines.delete(key)
      setMessages(key, messages)
    }
    return hasThread(key)
  }

  /** Whoever looks through the chats of years would fill the page with them. What nobody has changed is on the disk. */
  function fold(key: string): void {
    const messages = conversationList.value[key]
    const outline = messages && outlinesOfRead.get(messages)
    if (!outline || key === activeKey.value || !useOpenChats().leave(key)) return
    outlines.add(key)
    setMessages(key, outline)
  }

  /** False when somebody has opened something else meanwhile, too. */
  async function readToOpen(key: string): Promise<boolean> {
    const shown = activeKey.value
    wanted = key
    return (await readWhole(key)) && wanted === key && activeKey.value === shown
  }

  /** A turn's result, which the main process has stored itself. */
  function applyConversationMessages(messages: readonly ZmbxUiMessage[], key: string): void {
    setMessages(key, repairMessages([...messages]))
  }

  function updateConversation(messages: readonly ZmbxUiMessage[], key: string): void {
    if (deletedKeys.has(key)) return
    applyConversationMessages(messages, key)
    save(key)
  }

  function deleteConversation(key: string): void {
    const [messages, meta, ragHashes] = [
      conversationList.value[key],
      getThreadMeta(key),
      conversationRagSelection.value[key],
    ]
    deletedKeys.add(key)
    modelDownloads().detachGroup(key)
    useOpenChats().drop(key)
    conversationList.value = without(conversationList.value, key)
    conversationThreadMeta.value = without(conversationThreadMeta.value, key)
    conversationRagSelection.value = without(conversationRagSelection.value, key)
    // It was the last one. The next question needs a thread that is kept.
    if (!hasThread(activeKey.value)) addNewConversation()
    if (hydrated.value)
      void deleteStored(key, () => {
        if (messages) conversationList.value = { ...conversationList.value, [key]: messages }
        if (meta) conversationThreadMeta.value = { ...conversationThreadMeta.value, [key]: meta }
        if (ragHashes) conversationRagSelection.value = { ...conversationRagSelection.value, [key]: ragHashes }
      })
  }

  /** What can't be deleted would be there again after the next start, so it stays here as well. */
  async function deleteStored(key: string, bringBack: () => void): Promise<void> {
    try {
      demandSuccess(await hostApi.conversations.delete(key), 'deleting a conversation file failed')
    } catch (failure) {
      deletedKeys.delete(key)
      bringBack()
      const userMessage = t('HISTORY_DELETE_FAILED', { reason: explain(failure) })
      useErrors().report(failure, { code: 'conversations/delete-failed', category: 'backend', userMessage })
    }
  }

  function clearConversation(key: string): void {
    useOpenChats().clear(key)
    outlines.delete(key)
    setMessages(key, [])
    save(key)
  }

  async function renameConversationTitle(key: string, title: string): Promise<void> {
    if (outlines.has(key) && !(await readWhole(key))) return
    const messages = conversationList.value[key] ?? []
    if (messages.length === 0) return
    useOpenChats().retitle(key, title)
    setMessages(key, withTitle(messages, title))
    save(key)
  }

  function ensureConversationBucket(key: string): void {
    if (!hasThread(key)) setMessages(key, [])
  }

  /** Reaches the file with the thread's next save. */
  function setThreadMeta(key: string, meta: Partial<ConversationThreadMeta>): void {
    if (deletedKeys.has(key)) return
    const stamp = { presetName: '', ...getThreadMeta(key), ...meta }
    conversationThreadMeta.value = { ...conversationThreadMeta.value, [key]: stamp }
  }

  function setThreadRagHashes(key: string, hashes: readonly string[]): void {
    if (deletedKeys.has(key)) return
    conversationRagSelection.value = { ...conversationRagSelection.value, [key]: [...new Set(hashes)] }
    save(key)
    useOpenChats().storeAgain(key)
  }

  /** The time in milliseconds, which is stored nowhere else; never one that a thread has or had. */
  function mintKey(): string {
    let time = Date.now()
    while (hasThread(String(time)) || deletedKeys.has(String(time))) time++
    return String(time)
  }

  function createConversation({ kind, presetName, variant }: CreateConversationOptions = {}): string {
    const key = mintKey()
    setMessages(key, [])
    if (kind !== undefined || presetName !== undefined) {
      setThreadMeta(key, { presetName: presetName ?? '', variant: variant ?? null, kind: kind ?? 'main' })
    }
    // A channel can list and load it before anything is sent.
    if (kind === 'homeAgent') save(key)
    return key
  }

  function latestMainKey(keys = Object.keys(conversationList.value)): string | undefined {
    return keys.findLast((key) => getThreadKind(key) === 'main')
  }

  /** The one empty thread that waits for a first message; it is written with that message. */
  function addNewConversation(): string {
    const latest = latestMainKey()
    const isFree = latest !== undefined && isNewConversation(latest) && !useOpenChats().promptOutside(latest)
    activeKey.value = isFree ? latest : createConversation()
    return activeKey.value
  }

  async function hydrate(): Promise<void> {
    const stored = await readConversations()
    if (stored) {
      addStored(stored.threads)
      earlier.value = stored.earlier
      if (stored.lastMainKey) lastMainKey.value = stored.lastMainKey
    }
    if (hasThread(HOME_AGENT_CONVERSATION_KEY) && getThreadKind(HOME_AGENT_CONVERSATION_KEY) === 'main') {
      setThreadMeta(HOME_AGENT_CONVERSATION_KEY, {
        presetName: HOME_AGENT_CHAT_PRESET_NAME,
        variant: null,
        kind: 'homeAgent',
      })
    }
    hydrated.value = true
    addNewConversation()
  }

  /** In front of those that are here already, which may have gone on since they were stored. */
  function addStored(threads: StoredThread[]): void {
    const added = threads.filter((thread) => !deletedKeys.has(thread.id) && !hasThread(thread.id) && mayBeSeen(thread))
    const [metas, hashes] = [conversationThreadMeta.value, conversationRagSelection.value]
    conversationThreadMeta.value = {
      ...Object.fromEntries(
        added.flatMap(({ id, meta }) =>
          meta ? [[id, { ...meta, presetName: currentPresetName(meta.presetName) }]] : [],
        ),
      ),
      ...metas,
    }
    conversationRagSelection.value = {
      ...Object.fromEntries(added.flatMap(({ id, ragHashes }) => (ragHashes.length > 0 ? [[id, ragHashes]] : []))),
      ...hashes,
    }
    for (const { id, isOutline } of added) if (isOutline) outlines.add(id)
    conversationList.value = {
      ...Object.fromEntries(added.map(({ id, messages }) => [id, messages])),
      ...conversationList.value,
    }
  }

  async function readEarlier(): Promise<void> {
    try {
      for await (const threads of readEarlierConversations(earlier.value)) {
        addStored(threads)
        await new Promise((resolve) => requestIdleCallback(resolve, { timeout: 200 }))
      }
    } catch (failure) {
      useErrors().report(failure, {
        code: 'conversations/bootstrap-failed',
        category: 'backend',
        severity: 'warning',
        userMessage: t('WINDOW_READ_FAILED', { what: t('COM_HISTORY') }),
      })
    }
    earlier.value = undefined
  }

  /** Before the window mounts, once. Never fails: a window whose file store is down starts with an empty history. */
  function init(): Promise<void> {
    return (initialising ??= hydrate())
  }

  /** Something is always on screen; a Home Agent thread only when there is nothing else. */
  watch(
    [conversationList, conversationThreadMeta, activeKey],
    () => {
      if (hasThread(activeKey.value) && !outlines.has(activeKey.value)) return
      const whole = Object.keys(conversationList.value).filter((key) => !outlines.has(key))
      // Without a whole one the next question gets a new thread.
      const next = latestMainKey(whole) ?? (outlines.size > 0 ? undefined : whole.at(-1))
      if (next !== undefined) activeKey.value = next
    },
    { flush: 'sync' },
  )

  watch(activeKey, (key, before) => {
    setTimeout(fold, KEPT_MS, before)
    if (!hasThread(key) || getThreadKind(key) !== 'main') return
    lastMainKey.value = key
    persist(() => hostApi.conversations.saveLastMainKey(key))
  })

  return {
    conversationList,
    conversationThreadMeta,
    conversationRagSelection,
    activeKey,
    activeConversation,
    lastMainKey,
    hydrated,
    init,
    /** Once the window is open: the chats of years would hold it up. */
    loadEarlier: () => (readingEarlier = readEarlier()),
    isReadingEarlier: computed(() => earlier.value !== undefined),
    /** For whoever looks for a thread that may be among them. */
    whenEarlierLoaded: () => readingEarlier,
    readWhole,
    readToOpen,
    applyConversationMessages,
    updateConversation,
    deleteConversation,
    clearConversation,
    renameConversationTitle,
    ensureConversationBucket,
    setThreadMeta,
    getThreadMeta,
    getThreadKind,
    getThreadRagHashes,
    getThreadFields,
    setThreadRagHashes,
    createConversation,
    addNewConversation,
    isNewConversation,
  }
})

/** What isn't in its outline, of a chat or an agent's session. Nothing when it can't be read; the user has been told. */
export async function readTranscript(
  reading: Promise<IpcOkWith<{ messages: unknown[] }>>,
  code: string,
): Promise<unknown[] | undefined> {
  const answer = await answerOf(reading)
  if (answer.success) return answer.messages
  useErrors().report(answer, { category: 'backend', code, userMessage: explain(answer) })
  return undefined
}

/** What the owner has said from a phone is nothing for the visitors of a station, also where they see all else. */
function mayBeSeen({ id, meta }: StoredThread): boolean {
  return sharedUseOptions() === null || (meta?.kind !== 'homeAgent' && id !== HOME_AGENT_CONVERSATION_KEY)
}

function without<Value>(record: Record<string, Value>, key: string): Record<string, Value> {
  const { [key]: _, ...others } = record
  return others
}
