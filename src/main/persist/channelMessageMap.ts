/**
 * Which agent session sent which message of a messaging channel, so that a reply from the phone reaches that session.
 * Deleting a session keeps its entries without a session: whoever replies to one is told that the session is gone,
 * instead of having the reply taken for a new request.
 */
import { z } from 'zod'
import type { ChannelKind, ChannelMessageOwner } from '../../common/types/homeAgent.ts'
import type { Found } from './kit/fileChanges.ts'
import { makeJsonDocument } from './kit/jsonDocument.ts'
import { makeStoreSide, type StoreDeps } from './kit/storeSide.ts'
import { getChannelMessageMapDemoFile, getChannelMessageMapFile } from './userDataPaths.ts'

const EntrySchema = z.object({ kind: z.string(), ref: z.string(), sessionId: z.string().nullable() })
type Entry = z.infer<typeof EntrySchema>

/** Nobody replies to what is older, and each message reads and writes them all. */
const MOST_ENTRIES = 5000

const ChannelMessageMapFileSchema = z.object({ schemaVersion: z.literal(1), entries: z.array(EntrySchema) })
type ChannelMessageMapFile = z.infer<typeof ChannelMessageMapFileSchema>

export function createChannelMessageMap(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'channel-messages',
    getPath: getChannelMessageMapFile,
    getDemoPath: getChannelMessageMapDemoFile,
    wipeFailed: 'demo channel message map wipe failed',
  })
  const mapFile = makeJsonDocument({
    side,
    schema: ChannelMessageMapFileSchema,
    unreadable: 'channel message map unreadable; starting over',
  })

  /**
   * `ref` is the platform's own reference of the message; without one, or without a session, there is nothing to keep.
   */
  async function recordChannelMessage(kind: ChannelKind, ref: string, sessionId: string): Promise<void> {
    if (!ref || !sessionId) return
    await mapFile.write((found) => {
      const others = entriesOf(found).filter((entry) => !isMessage(entry, kind, ref))
      return { schemaVersion: 1, entries: [...others, { kind, ref, sessionId }].slice(-MOST_ENTRIES) }
    })
  }

  /** Null: no agent session sent the message. */
  async function channelMessageOwner(kind: ChannelKind, ref: string): Promise<ChannelMessageOwner | null> {
    const entry = entriesOf(await mapFile.read()).find((candidate) => isMessage(candidate, kind, ref))
    if (!entry) return null
    return entry.sessionId === null ? { deletedSession: true } : { sessionId: entry.sessionId }
  }

  async function forgetSessionMessages(sessionId: string): Promise<void> {
    await mapFile.change((found) => {
      const entries = entriesOf(found)
      if (!entries.some((entry) => entry.sessionId === sessionId)) return { result: undefined }
      const forget = (entry: Entry) => (entry.sessionId === sessionId ? { ...entry, sessionId: null } : entry)
      return { write: { schemaVersion: 1, entries: entries.map(forget) }, result: undefined }
    })
  }

  return {
    recordChannelMessage,
    channelMessageOwner,
    forgetSessionMessages,
    wipeDemo: side.wipeDemo,
  }
}

function entriesOf(found: Found<ChannelMessageMapFile>): Entry[] {
  return found.status === 'ok' ? found.document.entries : []
}

function isMessage(entry: Entry, kind: string, ref: string): boolean {
  return entry.kind === kind && entry.ref === ref
}
