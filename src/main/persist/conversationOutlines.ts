/**
 * What the history shows of older conversations, in files of a month each: so a start doesn't read years of them from end to
 * end. An outline that is missing here, or older than its conversation, is made anew; one of a conversation that has changed
 * goes at once, as it may hold words that the user has deleted.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { ConversationHydratedThreadSchema, type ConversationHydratedThread } from '../../common/types/chat.ts'
import { makeFileChanges, type Found } from './kit/fileChanges.ts'
import { readDocument } from './kit/jsonDocument.ts'
import type { Place, StoreSide } from './kit/storeSide.ts'
import { getConversationOutlinesDir } from './userDataPaths.ts'

const MONTH_MS = 30 * 86_400_000

/** By id, with the time of the save that they show. */
const OutlinesSchema = z.record(
  z.string(),
  z.object({ updatedAt: z.number(), thread: ConversationHydratedThreadSchema }),
)
type Outlines = z.infer<typeof OutlinesSchema>

interface Saved {
  id: string
  updatedAt: number
}

export function makeConversationOutlines(side: StoreSide) {
  const kind = { side, schema: OutlinesSchema, unreadable: 'conversation outlines failed schema; made anew' }
  const months = makeFileChanges<Outlines>(side.deps.writes, (file) => readDocument(file, kind))
  /** Conversations that have none: a stream saves its own many times a minute. */
  const forgotten = new Set<string>()

  /** Never fails: without them a start only takes longer. */
  async function change(id: string, rule: (outlines: Outlines) => Outlines | undefined): Promise<void> {
    await months
      .change(fileOf(monthOf(id)), (found) => ({ write: rule(outlinesIn(found)), result: undefined }))
      .catch((error) => side.warn(`conversation outlines could not be written: ${error}`))
  }

  async function drop(id: string): Promise<void> {
    await change(id, ({ [id]: outline, ...others }) => outline && others)
  }

  async function readKept(
    saved: readonly Saved[],
    listed: ReadonlySet<string>,
  ): Promise<Map<string, ConversationHydratedThread>> {
    const wanted = new Set(saved.map(({ id }) => monthOf(id)))
    const found = await Promise.all(Array.from(wanted, (month) => months.read(fileOf(month))))
    const kept = found.flatMap((month) => Object.values(outlinesIn(month)))
    // A kill or a full disk may have kept it from going with its conversation.
    for (const { thread } of kept) if (!listed.has(thread.id)) void drop(thread.id)
    const times = new Map(saved.map(({ id, updatedAt }) => [id, updatedAt]))
    const upToDate = kept.filter(({ updatedAt, thread }) => updatedAt === times.get(thread.id))
    return new Map(upToDate.map(({ thread }) => [thread.id, thread]))
  }

  return {
    /** In the order of the conversations. `listed`: the ids of all that there are. */
    async read<Entry extends Saved>(
      folder: Place,
      saved: Entry[],
      listed: ReadonlySet<string>,
      makeAnew: (missing: Entry[]) => Promise<ConversationHydratedThread[]>,
    ): Promise<ConversationHydratedThread[]> {
      if (folder.isDemo) return makeAnew(saved)
      const found = await readKept(saved, listed)
      const missing = saved.filter(({ id }) => !found.has(id))
      for (const thread of await makeAnew(missing)) found.set(thread.id, thread)
      for (const { id, updatedAt } of missing) {
        const thread = found.get(id)
        // A short one comes whole, and may stand for a file that is only away.
        if (!thread?.isOutline) continue
        forgotten.delete(id)
        void change(id, (outlines) => ({ ...outlines, [id]: { updatedAt, thread } }))
      }
      return saved.flatMap(({ id }) => found.get(id) ?? [])
    },

    /** For whoever has changed or deleted the conversation. */
    async forget(folder: Place, id: string): Promise<void> {
      if (folder.isDemo || forgotten.has(id)) return
      forgotten.add(id)
      await drop(id)
    },
  }
}

/** A conversation's id is the time of its creation. */
function monthOf(id: string): number {
  return Math.floor(Number(id) / MONTH_MS)
}

function fileOf(month: number): Place {
  return { path: join(getConversationOutlinesDir(), `${month}.json`), isDemo: false }
}

function outlinesIn(found: Found<Outlines>): Outlines {
  return found.status === 'ok' ? found.document : {}
}
