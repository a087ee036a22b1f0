/**
 * Reads what was said in sessions and notes what is worth it: after a turn, while nobody wants the model, and no more at a time
 * than it reads in half a minute. A computer without a fast graphics card gets there, too, in smaller portions.
 */
import { existsSync } from 'node:fs'
import type { ExtensionContext } from '@mariozechner/pi-coding-agent'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { labelled } from '../../../../common/lib/codedTexts.ts'
import type { InSpareTime } from '../../../kernel/orchestrator/spareTime.ts'
import type { Log } from '../../../observability/log.ts'
import { loadAgentRuntime } from '../../runtime/loadRuntime.ts'
import type { CapabilityHost } from '../capability.ts'
import { whileShown, type ShownWorkDeps } from '../shownWork.ts'
import { createMemoryNotes, noteSubjects } from './notes.ts'
import { createReviewer } from './review.ts'
import type { createUnreadSessions, UnreadSession } from './unreadSessions.ts'

export interface ReadingDeps extends ShownWorkDeps {
  inSpareTime: InSpareTime
  log: Log
}

interface Reader {
  host: CapabilityHost
  unread: ReturnType<typeof createUnreadSessions>
  model: ExtensionContext['model']
  /** The session has ended, and its model with it. */
  signal: AbortSignal
}

const SOURCE = 'capabilities/memory'
/** Of a conversation, for one review. */
const LETTERS = { first: 6000, least: 1000, most: 24_000 }
const REVIEW_TAKES_MS = 30_000
const LONGEST_REVIEW_MS = 4 * REVIEW_TAKES_MS
const MANY_NOTES = 50

export function createReading({ inSpareTime, log, ...shown }: ReadingDeps) {
  /** As fast as the newest reviews were. */
  let letters = LETTERS.first
  const keepPace = (next: number) => {
    letters = Math.min(LETTERS.most, Math.max(LETTERS.least, Math.floor(next)))
  }

  /** Never fails: a memory that isn't written costs nobody the turn. `needed`: so many answers make a session worth it. */
  async function readNext(reader: Reader, needed: (file: string) => number): Promise<void> {
    const { host, unread, signal } = reader
    const request = {
      conversationKey: 'agent-memory',
      needsGpu: host.chatModel?.backend !== 'cloud',
      work: 'summary' as const,
    }
    const provider = providerOf(host)
    try {
      if (!unread.next(needed, provider)) return
      await inSpareTime(request, signal, async (wanted) => {
        const session = unread.next(needed, provider)
        const stop = AbortSignal.any([signal, wanted])
        if (!session || stop.aborted) return
        await whileShown(shown, host.sessionId, labelled('doing/remember'), () => read(session, reader, stop))
      })
    } catch (error) {
      if (!signal.aborted) log.warn(`memory review failed: ${extractMessage(error)}`, SOURCE)
    }
  }

  async function read(session: UnreadSession, { host, model, unread }: Reader, stop: AbortSignal) {
    const runtime = await loadAgentRuntime(host.agentDir)
    const notes = createMemoryNotes(host.agentDir, session.workspaceDir)
    const reviewer = createReviewer(runtime, notes)
    const entries = runtime.SessionManager.open(session.file).getBranch()
    const left = entries.slice(entries.findIndex(({ id }) => id === session.lastRead) + 1)
    let said = ''
    while (said.length < letters && left.length > 0) {
      const entry = left.shift()!
      session.lastRead = entry.id
      if (entry.type === 'message') {
        said += `${runtime.serializeConversation(runtime.convertToLlm([entry.message]))}\n\n`
      }
    }
    const late = AbortSignal.timeout(LONGEST_REVIEW_MS)
    const signal = AbortSignal.any([stop, late])
    const startedAt = Date.now()
    const isWanted = () => !stop.aborted && existsSync(session.file)
    try {
      await reviewer.review(model, said.slice(0, letters), { signal, isWanted })
      keepPace((letters * REVIEW_TAKES_MS) / (Date.now() - startedAt))
    } catch (error) {
      if (late.aborted) keepPace(letters / 2)
      if (signal.aborted) return
      // What a model can't make notes of now, it can't the next time either.
      log.warn(`memory review failed: ${extractMessage(error)}`, SOURCE)
    }
    const answers = left.filter((entry) => entry.type === 'message' && entry.message.role === 'assistant').length
    if (isWanted()) unread.markRead(session, session.lastRead ?? '', answers)
    const isFull = noteSubjects.some((subject) => notes.read(subject).length >= MANY_NOTES)
    if (isFull && !stop.aborted) {
      await reviewer.consolidate(model, AbortSignal.any([stop, AbortSignal.timeout(LONGEST_REVIEW_MS)]))
    }
  }

  return { readNext }
}

/** Nothing for a model on this computer. */
export function providerOf({ chatModel }: CapabilityHost): string | undefined {
  return chatModel?.cloud?.upstreamBaseUrl
}
