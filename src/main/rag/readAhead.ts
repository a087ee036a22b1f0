/**
 * Has a document read ahead by the language server, for the partner's retrieval mode. That uses the GPU like a turn, so it
 * queues with the turns; but nobody asked for it, so it gives its place away as soon as somebody else wants one, and goes on
 * when they are done. What the server has read of a group by then it still knows.
 */
import { randomUUID } from 'node:crypto'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { trevaneKmContextPrefix, type WarmupRequest } from '../../common/types/rag.ts'
import type { Chat } from '../chat/chat.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'

interface ReadAheadDeps extends Pick<Chat, 'ensureChatBackendReady' | 'prefill'>, Pick<EventBus, 'onKernelEvent'> {
  queue: Pick<Orchestrator, 'during' | 'turnQueueHolder'>
}

export type ReadAhead = ReturnType<typeof createReadAhead>

const CONVERSATION = 'trevane-km-warmup'
const CANCELLED = 'Warmup cancelled'
const LONGEST_GROUP_MS = 300_000

export function createReadAhead({ queue, ensureChatBackendReady, prefill, onKernelEvent }: ReadAheadDeps) {
  /** The one started last: that is what a cancel means. */
  let current: AbortController | undefined

  async function warmupKmDocument({ groups, model, tools }: WarmupRequest): Promise<{ success: true }> {
    const { readiness } = model
    const cancel = new AbortController()
    const limit = Number(process.env.ZMBX_TREVANE_WARMUP_TIMEOUT_MS) || LONGEST_GROUP_MS
    current = cancel
    const left = [...groups]
    try {
      while (left.length > 0) {
        await duringOnePlace(readiness !== undefined, cancel.signal, async (wanted) => {
          if (readiness) {
            await ensureChatBackendReady(readiness, { skipGpuAdmission: true, abortSignal: cancel.signal })
          }
          while (left.length > 0 && !wanted.aborted) {
            const { groupId, content } = left[0]!
            const end = AbortSignal.any([cancel.signal, wanted, AbortSignal.timeout(limit)])
            try {
              // The same beginning as a question's, letter by letter: only then has the server read it.
              await prefill({ model, tools, systemPrompt: trevaneKmContextPrefix(content) }, end)
              left.shift()
            } catch (error) {
              if (!wanted.aborted)
                throw new Error(`warming group ${groupId} failed: ${extractMessage(error)}`, { cause: error })
            }
          }
        })
      }
      return { success: true }
    } catch (error) {
      throw cancel.signal.aborted ? new Error(CANCELLED) : error
    } finally {
      if (current === cancel) current = undefined
    }
  }

  /** `wanted` fires when somebody else waits for the place. */
  async function duringOnePlace(needsGpu: boolean, signal: AbortSignal, work: (wanted: AbortSignal) => Promise<void>) {
    const runId = `${CONVERSATION}-${randomUUID()}`
    const wanted = new AbortController()
    const stopListening = onKernelEvent((event) => {
      if (event.type !== 'queue-event' || queue.turnQueueHolder() !== runId) return
      const waits = event.kind === 'text' ? event.position !== undefined : event.action === 'enqueued'
      if (waits && event.conversationKey !== CONVERSATION) wanted.abort()
    })
    try {
      const request = { runId, conversationKey: CONVERSATION, needsGpu, joinsTurnQueue: true }
      await queue.during(request, signal, () => work(wanted.signal))
    } finally {
      stopListening()
    }
  }

  return {
    warmupKmDocument,
    /** Also one that still waits. */
    async cancelKmDocumentWarmup(): Promise<{ success: true }> {
      current?.abort()
      return { success: true }
    },
  }
}
