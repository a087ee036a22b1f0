/**
 * The user's chat threads: one file each, and an index that lists them, the most recently saved last. The window saves
 * what the user does to a thread, the chat engine what a turn adds to it; messages are stored as they come, but for the
 * repair that keeps a half-finished tool call from spoiling every later turn.
 */
import { z } from 'zod'
import {
  restoreMissingHistory,
  titleFromMessages,
  withAnswer,
  withOldAnswer,
} from '../../common/lib/chat/messageHistory.ts'
import { repairMessages } from '../../common/lib/chat/messageRepair.ts'
import { outlineOf } from '../../common/lib/chat/transcriptOutline.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import {
  ConversationKindSchema,
  ConversationThreadMetaSchema,
  type ConversationBootstrap,
  type ConversationHydratedThread,
  type ConversationLegacyState,
  type ConversationSaveRequest,
} from '../../common/types/chat.ts'
import { isSafeFileId } from '../kernel/files/jsonFiles.ts'
import { makeConversationOutlines } from './conversationOutlines.ts'
import { keepLeftovers } from './kit/legacyLeftovers.ts'
import { makeRecordFolder } from './kit/recordFolder.ts'
import { makeStoreSide, type Place, type StoreDeps } from './kit/storeSide.ts'
import { attachmentsIn, removeUnusedAttachments } from './unusedAttachments.ts'
import { getConversationsDemoDir, getConversationsDir } from './userDataPaths.ts'

const time = z.int().min(0)

const ConversationThreadFileSchema = z.object({
  schemaVersion: z.literal(1),
  meta: ConversationThreadMetaSchema.nullable(),
  ragHashes: z.array(z.string()),
  messages: z.array(z.unknown()),
  /** Files of messages that were deleted: another record may show them, so they go with the conversation. */
  leftFiles: z.array(z.string()).optional(),
  updatedAt: time,
})
type ConversationThreadFile = z.infer<typeof ConversationThreadFileSchema>

const ConversationIndexEntrySchema = z.object({
  id: z.string(),
  title: z.string().optional(),
  presetName: z.string().optional(),
  kind: ConversationKindSchema.optional(),
  updatedAt: time,
})
type ConversationIndexEntry = z.infer<typeof ConversationIndexEntrySchema>

const ConversationIndexFileSchema = z.object({
  schemaVersion: z.literal(1),
  lastMainKey: z.string().nullable(),
  threads: z.array(ConversationIndexEntrySchema),
})
type ConversationIndexFile = z.infer<typeof ConversationIndexFileSchema>

export interface ConversationFileDeps extends StoreDeps {
  /** Stops the turn that runs in a conversation, if any. */
  cancelConversationTurn(conversationKey: string): void
  /** Those that run now. */
  openChatTurns(): readonly { conversationKey: string }[]
}

/** The window waits for the first share. */
const FIRST_SHARE = { threads: 20, bytes: 500_000 }
const LATER_SHARE = 1000
/** More than that, whole, would fill the memory. */
const READ_AT_ONCE = 50
/** Older versions kept all that came through channels in one thread. */
const HOME_AGENT_THREAD = '__zmbx_home_agent__'

export function createConversationFiles(deps: ConversationFileDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'conversations',
    getPath: getConversationsDir,
    getDemoPath: getConversationsDemoDir,
    wipeFailed: 'demo conversation wipe failed',
  })
  const threads = makeRecordFolder<ConversationThreadFile, ConversationIndexFile>({
    side,
    noun: 'conversation',
    unreadable: { one: 'conversation/unreadable', several: 'conversations/unreadable' },
    recordSchema: ConversationThreadFileSchema,
    indexSchema: ConversationIndexFileSchema,
    warnings: {
      recordUnreadable: 'conversation thread failed schema; treated as missing',
      indexMissing: 'conversation index missing; rebuilding from thread files',
      indexUnreadable: 'conversation index failed schema; rebuilding from thread files',
    },
    emptyIndex: { schemaVersion: 1, lastMainKey: null, threads: [] },
    cleanIndex: (index) => ({ ...index, threads: index.threads.filter(({ id }) => isSafeFileId(id)) }),
    idsOf: (index) => index.threads.map(({ id }) => id),
    addToIndex: (index, records) => {
      const entries = records
        .map(({ id, record }) => toEntry(id, record))
        .sort((one, other) => one.updatedAt - other.updatedAt)
      const others = index.threads.filter(({ id }) => records.every((listed) => listed.id !== id))
      return { ...index, threads: [...others, ...entries] }
    },
  })

  const outlines = makeConversationOutlines(side)

  /** Paths, because a conversation of the same id may live on the other side. */
  const deletedThreads = new Set<string>()
  /** Saves reach the index in the order in which their threads are written; the key must be that of the latest call. */
  let mainKeyCalls = 0
  let latestMainKeyCall = 0

  /**
   * All threads; with null the newest, with which the window opens, and with a thread's id outlines of a larger share of
   * those before it.
   */
  async function bootstrapConversations(earlierThan?: string | null): Promise<ConversationBootstrap> {
    const folder = side.placeToRead()
    return threads.holdIndex(folder, async () => {
      const index = await (earlierThan ? threads.readIndex(folder) : threads.readWholeIndex(folder))
      if (!index) return { status: 'empty' }
      if (earlierThan === undefined) return hydrate(folder, index)
      return earlierThan === null ? readNewest(folder, index) : readBefore(earlierThan, folder, index)
    })
  }

  async function readNewest(folder: Place, index: ConversationIndexFile) {
    const start = await startOfNewest(folder, index)
    const answering = new Set(deps.openChatTurns().map(({ conversationKey }) => conversationKey))
    // The window looks these up by themselves, and would begin them anew. Of a running turn it would miss the answer.
    const special = index.threads.slice(0, start).filter((entry) => isSpecial(entry, index) || answering.has(entry.id))
    return toShare(index, start, await readThreads(folder, [...special, ...index.threads.slice(start)]))
  }

  async function readBefore(id: string, folder: Place, index: ConversationIndexFile) {
    const end = positionOf(id, index)
    const start = Math.max(0, end - LATER_SHARE)
    const entries = withoutDeleted(folder, index.threads.slice(start, end))
    const listed = new Set(index.threads.map((entry) => entry.id))
    const found = await outlines.read(folder, entries, listed, (missing) => makeOutlines(folder, missing))
    return toShare(index, start, found)
  }

  async function readConversationMessages(id: string): Promise<unknown[]> {
    return (await threads.readExisting(side.placeToRead(), id)).messages
  }

  /** The share holds at least one thread, however long. */
  async function startOfNewest(folder: Place, { threads: entries }: ConversationIndexFile): Promise<number> {
    const sizes = await Promise.all(entries.slice(-FIRST_SHARE.threads).map(({ id }) => threads.sizeOf(folder, id)))
    let start = entries.length
    for (let bytes = 0; sizes.length > 0 && bytes < FIRST_SHARE.bytes; start--) bytes += sizes.pop()!
    return start
  }

  /**
   * The one-time upload of what the window kept by itself. It may run again: what is stored stays as it is. That an index
   * exists is no reason to refuse, because a failed start may have left one while the old threads still waited.
   */
  async function migrateLegacyConversations(legacy: ConversationLegacyState): Promise<ConversationBootstrap> {
    const folder = side.placeToWrite()
    return threads.holdIndex(folder, async () => {
      const existing = await threads.readWholeIndex(folder)
      const known = new Set(existing?.threads.map(({ id }) => id))
      const entries: ConversationIndexEntry[] = []
      const unsafe: unknown[] = []
      const metas = new Map(Object.entries(legacy.conversationThreadMeta))
      const ragSelections = new Map(Object.entries(legacy.conversationRagSelection))
      const updatedAt = Date.now()
      for (const [id, messages] of Object.entries(legacy.conversationList)) {
        const thread = { meta: metas.get(id) ?? null, ragHashes: ragSelections.get(id) ?? [], messages }
        if (!isSafeFileId(id)) {
          side.warn(`skipping unsafe legacy conversation id: ${id}`)
          unsafe.push({ id, ...thread })
        } else if (!known.has(id)) {
          const stored = await threads.save(folder, id, () => toThreadFile(thread, updatedAt))
          entries.push(toEntry(id, stored))
        }
      }
      await keepLeftovers(side, folder, unsafe)
      const index: ConversationIndexFile = {
        schemaVersion: 1,
        lastMainKey: existing?.lastMainKey ?? legacy.lastMainKey,
        threads: [...(existing?.threads ?? []), ...entries],
      }
      if (!existing || entries.length > 0) await threads.writeIndex(folder, index)
      return hydrate(folder, index)
    })
  }

  async function saveConversation(request: ConversationSaveRequest): Promise<void> {
    const folder = side.placeToWrite()
    await saveThread(folder, request, (stored) => {
      if (request.isOutline) return stored && toThreadFile({ ...request, messages: stored.messages })
      deletedThreads.delete(threadKey(folder, request.id))
      return toThreadFile(request)
    })
  }

  /**
   * Stores what a turn has made of a thread. A turn that outlives the deletion of its thread must not bring it back, and
   * a window that lost the start of the thread must not cut it off. `isAnswered` tells a turn's answer from its prompt: a
   * prompt that is asked again leaves its old answer, and an answer what the user has changed in the thread meanwhile.
   */
  async function saveChatTurnConversation(
    request: ConversationSaveRequest,
    turn?: { isAnswered: boolean },
  ): Promise<void> {
    const folder = side.placeToWrite()
    await saveThread(folder, request, (stored) => {
      if (deletedThreads.has(threadKey(folder, request.id))) return undefined
      const before = stored?.messages ?? []
      if (stored && turn?.isAnswered) {
        const answered = withAnswer(before, request.messages)
        // Without its prompt an answer is one that the user has deleted while it was written.
        return answered && toThreadFile({ ...stored, messages: answered })
      }
      const messages = restoreMissingHistory(before, request.messages)
      return toThreadFile({ ...request, messages: turn ? withOldAnswer(before, messages) : messages })
    })
  }

  /** Fails, and keeps the thread listed, when its file can't be removed. */
  async function deleteConversation(id: string): Promise<void> {
    const folder = side.placeToWrite()
    const key = threadKey(folder, id)
    deps.cancelConversationTurn(id)
    let attachments = new Set<string>()
    // Not awaited: whatever is saved from now on has to come after the removal.
    const looked = threads.save(folder, id, (stored) => {
      attachments = attachmentsIn([stored?.messages, stored?.leftFiles])
      return undefined
    })
    looked.catch(() => {})
    await threads.remove(folder, id)
    deletedThreads.add(key)
    try {
      await threads.changeIndex(folder, (index) => ({
        ...index,
        threads: index.threads.filter((entry) => entry.id !== id),
      }))
      await outlines.forget(folder, id)
    } catch (error) {
      // The window shows it again, and what is said there has to be stored.
      deletedThreads.delete(key)
      throw error
    }
    if (!folder.isDemo) void removeUnusedAttachments(attachments)
  }

  async function saveConversationLastMainKey(key: string | null): Promise<void> {
    const folder = side.placeToWrite()
    const setMainKey = makeMainKeyChange(key)
    await threads.changeIndex(folder, setMainKey)
  }

  async function saveThread(folder: Place, request: ConversationSaveRequest, compose: Composer): Promise<void> {
    const setMainKey = makeMainKeyChange(request.lastMainKey)
    const stored = await threads.save(folder, request.id, (before) => withLeftFiles(before, compose(before)))
    if (!stored) return
    await threads.changeIndex(folder, (index) =>
      setMainKey({
        ...index,
        threads: [...index.threads.filter(({ id }) => id !== request.id), toEntry(request.id, stored)],
      }),
    )
    void outlines.forget(folder, request.id)
    deps.emitStored('conversation', request.id)
  }

  /** Numbered when it is called: a save that has to write a long thread first must not undo a later choice. */
  function makeMainKeyChange(key: string | null | undefined): (index: ConversationIndexFile) => ConversationIndexFile {
    const call = ++mainKeyCalls
    return (index) => {
      if (key === undefined || call < latestMainKeyCall) return index
      latestMainKeyCall = call
      return { ...index, lastMainKey: key }
    }
  }

  async function hydrate(folder: Place, index: ConversationIndexFile) {
    return toShare(index, 0, await readThreads(folder, index.threads))
  }

  async function readThreads(folder: Place, entries: ConversationIndexEntry[]): Promise<ConversationHydratedThread[]> {
    const ids = withoutDeleted(folder, entries).map(({ id }) => id)
    const found = await threads.readAll(folder, ids)
    // A thread whose file is lost stays listed, so that the user sees that something is missing.
    return ids.map((id, position) => {
      const { meta = null, ragHashes = [], messages = [] } = found[position] ?? {}
      return { id, meta, ragHashes, messages }
    })
  }

  async function makeOutlines(folder: Place, entries: ConversationIndexEntry[]): Promise<ConversationHydratedThread[]> {
    const made: ConversationHydratedThread[] = []
    for (let at = 0; at < entries.length; at += READ_AT_ONCE) {
      made.push(...(await readThreads(folder, entries.slice(at, at + READ_AT_ONCE))).map(toOutline))
    }
    return made
  }

  /** A page that reloads may be quicker than the index, which names a deleted thread for a moment longer. */
  function withoutDeleted(folder: Place, entries: ConversationIndexEntry[]): ConversationIndexEntry[] {
    return entries.filter(({ id }) => !deletedThreads.has(threadKey(folder, id)))
  }

  return {
    bootstrapConversations,
    readConversationMessages,
    migrateLegacyConversations,
    saveConversation,
    saveChatTurnConversation,
    deleteConversation,
    saveConversationLastMainKey,
    wipeDemo: side.wipeDemo,
  }
}

function toShare(
  { lastMainKey, threads: entries }: ConversationIndexFile,
  start: number,
  found: ConversationHydratedThread[],
): ConversationBootstrap {
  return { status: 'ok', lastMainKey, threads: found, ...(start > 0 && { earlier: entries[start]!.id }) }
}

/** One that was saved or deleted meanwhile is no mark any more; asked again, a thread does no harm. */
function positionOf(id: string, { threads: entries }: ConversationIndexFile): number {
  const position = entries.findIndex((entry) => entry.id === id)
  return position < 0 ? entries.length : position
}

function isSpecial({ id, kind }: ConversationIndexEntry, { lastMainKey }: ConversationIndexFile): boolean {
  return isHomeAgents(id, kind) || id === lastMainKey
}

function isHomeAgents(id: string, kind: ConversationIndexEntry['kind']): boolean {
  return kind === 'homeAgent' || id === HOME_AGENT_THREAD
}

/** Those of the Home Agent stay whole: whoever writes from afar goes on in them without opening them. */
function toOutline(thread: ConversationHydratedThread): ConversationHydratedThread {
  const { id, meta, messages } = thread
  if (messages.length < 2 || isHomeAgents(id, meta?.kind)) return thread
  return { ...thread, messages: outlineOf(messages), isOutline: true }
}

type ThreadContent = Pick<ConversationSaveRequest, 'meta' | 'ragHashes' | 'messages'>
type Composer = (stored: ConversationThreadFile | undefined) => ConversationThreadFile | undefined

function toThreadFile({ meta, ragHashes, messages }: ThreadContent, updatedAt = Date.now()): ConversationThreadFile {
  return { schemaVersion: 1, meta, ragHashes, messages: repairMessages(messages), updatedAt }
}

function withLeftFiles(before: ConversationThreadFile | undefined, thread: ConversationThreadFile | undefined) {
  if (!before || !thread) return thread
  const idOf = (message: unknown) => (isRecord(message) ? message.id : undefined)
  const there = new Set(thread.messages.map(idOf))
  const deleted = before.messages.filter((message) => !there.has(idOf(message)))
  const left = [...attachmentsIn([before.leftFiles, deleted])].map((name) => `input/${name}`)
  return left.length > 0 ? { ...thread, leftFiles: left } : thread
}

function toEntry(id: string, { meta, messages, updatedAt }: ConversationThreadFile): ConversationIndexEntry {
  return {
    id,
    title: titleFromMessages(messages),
    presetName: meta?.presetName || undefined,
    kind: meta?.kind,
    updatedAt,
  }
}

function threadKey(folder: Place, id: string): string {
  return `${folder.path}/${id}`
}
