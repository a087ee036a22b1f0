/**
 * The agent sessions as the window shows and resumes them: one file each, and an index that also names the session that
 * was open. The agent runtime keeps its own files elsewhere. Unlike a chat thread, a record brings its own `updatedAt`:
 * saving it again doesn't make it newer.
 */
import { z } from 'zod'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { repairMessages } from '../../common/lib/chat/messageRepair.ts'
import { outlineOf } from '../../common/lib/chat/transcriptOutline.ts'
import {
  AgentSessionRecordSchema,
  type AgentSessionBootstrap,
  type AgentSessionRecordWire,
  type LegacyAgentSessionState,
} from '../../common/types/agent.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import { assertSafeFileId, isSafeFileId } from '../kernel/files/jsonFiles.ts'
import { keepLeftovers } from './kit/legacyLeftovers.ts'
import { makeRecordFolder } from './kit/recordFolder.ts'
import { makeStoreSide, type Place, type StoreDeps } from './kit/storeSide.ts'
import { getAgentSessionsDemoDir, getAgentSessionsDir } from './userDataPaths.ts'

const NOUN = 'agent session'
/**
 * A threshold rather than a cap: a portion ends once its size has reached this, so the last
 * session added may carry it beyond.
 */
const PORTION_BYTES = 4_000_000

/**
 * The outline mark exists only on the way to and from the window. A stored file holds the whole
 * session, so its schema has no such field.
 */
const { isOutline: _, ...storedFields } = AgentSessionRecordSchema.shape
const AgentSessionFileSchema = z.object({ ...storedFields, schemaVersion: z.literal(1) })
type AgentSessionFile = z.infer<typeof AgentSessionFileSchema>

/**
 * The time is repeated here so that a session can be sorted, and listed when its file is lost,
 * without reading the record.
 */
const AgentSessionIndexEntrySchema = z.object({ id: z.string(), updatedAt: z.number() })
type AgentSessionIndexEntry = z.infer<typeof AgentSessionIndexEntrySchema>

const AgentSessionIndexFileSchema = z.object({
  schemaVersion: z.literal(1),
  activeSessionId: z.string().nullable(),
  sessions: z.array(AgentSessionIndexEntrySchema),
})
type AgentSessionIndexFile = z.infer<typeof AgentSessionIndexFileSchema>

/**
 * Each operation asks for its folder once and hands it to all its steps, so that record and index
 * of one operation belong to the same place. A new operation should do the same and not ask again
 * halfway.
 */
export function createAgentSessionFiles(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'agent-sessions',
    getPath: getAgentSessionsDir,
    getDemoPath: getAgentSessionsDemoDir,
    wipeFailed: 'demo agent session wipe failed',
  })
  const sessions = makeRecordFolder<AgentSessionFile, AgentSessionIndexFile>({
    side,
    noun: NOUN,
    unreadable: { one: 'session/unreadable', several: 'sessions/unreadable' },
    recordSchema: AgentSessionFileSchema,
    indexSchema: AgentSessionIndexFileSchema,
    warnings: {
      recordUnreadable: 'agent session file failed schema; treated as missing',
      indexMissing: 'agent session index missing; rebuilding from session files',
      indexUnreadable: 'agent session index failed schema; rebuilding from session files',
    },
    emptyIndex: { schemaVersion: 1, activeSessionId: null, sessions: [] },
    // Ids become file names, so an entry such as "../x" is dropped and an unsafe open id becomes
    // null. The other entries keep their order.
    cleanIndex: (index) => ({
      ...index,
      activeSessionId: toSafeId(index.activeSessionId),
      sessions: index.sessions.filter(({ id }) => isSafeFileId(id)),
    }),
    idsOf: (index) => index.sessions.map(({ id }) => id),
    // Entries for the given records replace those with the same id and go to the end, sorted by
    // time among themselves. With a 5 and b 3 listed, adding c 9 and a 7 gives b 3, a 7, c 9.
    addToIndex: (index, records) => ({
      ...index,
      sessions: [
        ...index.sessions.filter(({ id }) => records.every((listed) => listed.id !== id)),
        ...sortByTime(records.map(({ id, record }) => ({ id, updatedAt: record.updatedAt }))),
      ],
    }),
  })

  // `from` is a position in the index, not an id; the `next` of one answer is the `from` of the
  // following call. The index and the records it names are read within one hold.
  async function bootstrapAgentSessions(from?: number): Promise<AgentSessionBootstrap> {
    const folder = side.placeToRead()
    return sessions.holdIndex(folder, async () => {
      const index = await sessions.readWholeIndex(folder)
      return index ? hydrate(folder, index, from) : { status: 'empty' }
    })
  }

  /** The one-time upload of what the window kept by itself. It may run again: what is stored stays as it is. */
  async function migrateLegacyAgentSessions(legacy: LegacyAgentSessionState): Promise<AgentSessionBootstrap> {
    const folder = side.placeToWrite()
    return sessions.holdIndex(folder, async () => {
      const existing = await sessions.readWholeIndex(folder)
      // Without an index the set is empty, and every uploaded entry is looked at.
      const known = new Set(existing?.sessions.map(({ id }) => id))
      const entries: AgentSessionIndexEntry[] = []
      const unusable: unknown[] = []
      for (const [id, value] of Object.entries(legacy.sessions)) {
        // Checked before parsing: a stored session wins even when the uploaded one is newer.
        if (known.has(id)) continue
        const record = parseLegacyRecord(id, value)
        if (record) {
          await sessions.save(folder, id, () => toSessionFile(record))
          entries.push({ id, updatedAt: record.updatedAt })
        } else {
          unusable.push({ id, session: value })
        }
      }
      // Comes before the index is written, so if keeping the leftovers fails, the upload fails
      // with the index not yet updated.
      await keepLeftovers(side, folder, unusable)
      // The open session of the store comes first. The uploaded one counts only when the store
      // names none, and then only if its id is usable.
      const index: AgentSessionIndexFile = {
        schemaVersion: 1,
        activeSessionId: existing?.activeSessionId ?? toSafeId(legacy.activeSessionId),
        sessions: sortByTime([...(existing?.sessions ?? []), ...entries]),
      }
      // A first upload writes an index even if it brought nothing usable. A repeated one that
      // added nothing leaves the index alone.
      if (!existing || entries.length > 0) await sessions.writeIndex(folder, index)
      return hydrate(folder, index)
    })
  }

  // The record is written first, then the index, then the announcement goes out. If writing the
  // record fails, the index isn't touched and nobody is told of a session that wasn't stored.
  async function saveAgentSession(record: AgentSessionRecordWire): Promise<void> {
    const folder = side.placeToWrite()
    const { id, updatedAt } = record
    // An outline lacks most of the conversation, so its messages are replaced by those in the
    // file, while its other fields are taken over. With no earlier file the callback yields
    // undefined, and nothing is saved.
    const stored = await sessions.save(folder, id, (before) =>
      record.isOutline ? before && toSessionFile({ ...record, messages: before.messages }) : toSessionFile(record),
    )
    // Its file is lost, and an outline must not take its place.
    if (!stored) return
    // The entry is taken out and appended, so a saved session moves to the end whatever its time:
    // a 5, b 20, then a 9 leaves b 20, a 9.
    await sessions.changeIndex(folder, (index) => ({
      ...index,
      sessions: [...index.sessions.filter((entry) => entry.id !== id), { id, updatedAt }],
    }))
    deps.emitStored('session', id)
  }

  async function saveAgentSessionActiveId(activeSessionId: string | null): Promise<void> {
    // Null means that no session is open. An id is checked only for its form, not for whether it
    // is listed.
    if (activeSessionId !== null) assertSafeFileId(activeSessionId, NOUN)
    await sessions.changeIndex(side.placeToWrite(), (index) => ({ ...index, activeSessionId }))
  }

  /** Answers its failures, apart from an id that can't be one. What can't be removed stays listed. */
  async function deleteAgentSessionRecord(id: string): Promise<IpcMutationResult> {
    // Stands outside the try, so a bad id rejects while later failures are answered.
    assertSafeFileId(id, NOUN)
    try {
      const folder = side.placeToWrite()
      // The file goes before the entry. If removing it throws, the index change is skipped and the
      // session stays listed.
      await sessions.remove(folder, id)
      await sessions.changeIndex(folder, (index) => ({
        ...index,
        sessions: index.sessions.filter((entry) => entry.id !== id),
      }))
      return { success: true }
    } catch (refusal) {
      const error = extractMessage(refusal)
      side.warn(`agent session record delete failed (${id}): ${error}`)
      return { success: false, error }
    }
  }

  // Gives the full messages, also for a session that the bootstrap sent as an outline. It rejects
  // when the record can't be read, unlike the two readers below.
  async function readAgentSessionMessages(id: string): Promise<unknown[]> {
    return (await sessions.readExisting(side.placeToRead(), id)).messages
  }

  /** Empty when there is no readable record. */
  async function readAgentSessionTitle(id: string): Promise<string> {
    return (await readRecord(id))?.title ?? ''
  }

  async function readAgentSessionWorkspaceDir(id: string): Promise<string | null> {
    // An empty folder name counts as none, hence `||` and not `??`.
    return (await readRecord(id))?.workspaceDir || null
  }

  // An unusable id is treated like a missing record here, whereas saving and deleting refuse it.
  async function readRecord(id: string): Promise<AgentSessionFile | undefined> {
    return isSafeFileId(id) ? sessions.read(side.placeToRead(), id) : undefined
  }

  /** Everything, or a portion that begins at `portionFrom`. */
  async function hydrate(
    folder: Place,
    index: AgentSessionIndexFile,
    portionFrom?: number,
  ): Promise<AgentSessionBootstrap> {
    const ids = index.sessions.map(({ id }) => id)
    const from = portionFrom ?? 0
    const end = portionFrom === undefined ? ids.length : await endOfPortion(folder, ids, from)
    // The result is matched to the index entries by position, with a gap where a record is lost.
    // Both must therefore be cut with the same `from` and `end`.
    const found = await sessions.readAll(folder, ids.slice(from, end))
    // `next` is present only while sessions remain: with three ids and an end of 2 it is 2, with
    // an end of 3 it is left out.
    return {
      status: 'ok',
      activeSessionId: index.activeSessionId,
      sessions: index.sessions
        .slice(from, end)
        .map((entry, position) => toRecord(found[position], index.activeSessionId) ?? lostSession(entry)),
      ...(end < ids.length && { next: end }),
    }
  }

  /** Where a portion that begins at `from` ends. It holds at least one session. */
  async function endOfPortion(folder: Place, ids: string[], from: number): Promise<number> {
    let size = 0
    let end = from
    // The size is tested before a session is added, so the first one is taken however large it is.
    // Two sessions of 2.5 MB both fit in, since 2.5 is still below 4; a third is not, as 5 is
    // above it.
    while (end < ids.length && size < PORTION_BYTES) size += await sessions.sizeOf(folder, ids[end++]!)
    return end
  }

  function parseLegacyRecord(id: string, value: unknown): AgentSessionRecordWire | undefined {
    if (!isSafeFileId(id)) {
      side.warn(`skipping unsafe legacy agent session id: ${id}`)
      return undefined
    }
    const record = AgentSessionRecordSchema.safeParse(value)
    // The record is saved and listed under its key, so a record that calls itself something else
    // is turned away.
    if (record.success && record.data.id === id) return record.data
    side.warn(`skipping legacy agent session that failed schema: ${id}`)
    return undefined
  }

  return {
    bootstrapAgentSessions,
    migrateLegacyAgentSessions,
    saveAgentSession,
    saveAgentSessionActiveId,
    deleteAgentSessionRecord,
    readAgentSessionMessages,
    readAgentSessionTitle,
    readAgentSessionWorkspaceDir,
    wipeDemo: side.wipeDemo,
  }
}

/**
 * Only the open session and those with fewer than two messages go out whole. The mark on the
 * others is essential: by it `saveAgentSession` knows to keep the stored messages, and without it
 * the shortened ones would replace them.
 */
function toRecord(file: AgentSessionFile | undefined, openId: string | null): AgentSessionRecordWire | undefined {
  if (!file) return undefined
  const { schemaVersion: _, ...record } = file
  const isShort = record.messages.length < 2
  return isShort || record.id === openId ? record : { ...record, messages: outlineOf(record.messages), isOutline: true }
}

/** Keeps a session listed whose file is lost, so that the user sees that something is missing. */
function lostSession({ id, updatedAt }: AgentSessionIndexEntry): AgentSessionRecordWire {
  // The index knows a single time, so it serves for both.
  return { id, workspaceDir: '', title: 'Unavailable session', createdAt: updatedAt, updatedAt, messages: [] }
}

/**
 * Both saving and the upload pass through here, so messages are repaired before they are written,
 * and the outline mark never reaches the file.
 */
function toSessionFile(session: AgentSessionRecordWire): AgentSessionFile {
  const { isOutline: _, ...record } = session
  return { ...record, messages: repairMessages(record.messages), schemaVersion: 1 }
}

/**
 * Null, undefined, an empty id and one that can't be a file name all become null.
 */
function toSafeId(id: string | null | undefined): string | null {
  return id && isSafeFileId(id) ? id : null
}

/**
 * Oldest first. It returns a new array and leaves the given one as it is; entries with equal times
 * keep their order.
 */
function sortByTime(entries: AgentSessionIndexEntry[]): AgentSessionIndexEntry[] {
  return entries.toSorted((one, other) => one.updatedAt - other.updatedAt)
}
