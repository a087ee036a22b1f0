/**
 * Has a document read ahead by the language server, for the partner's retrieval mode. That uses the GPU like a turn, so it
 * queues with the turns; but nobody asked for it, so it gives its place away as soon as somebody else wants one, and goes on
 * when they are done. What the server has read of a group by then it still knows.
 */
import { randomUUID } from 'node:crypto'
import { extractMessage } from '../../common/lib/appErrors.ts'
import type { WarmupRequest, WarmupWorkerRequest, WarmupWorkerResult } from '../../common/types/rag.ts'
import type { Chat } from '../chat/chat.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'

export interface ReadAheadDeps extends Pick<Chat, 'ensureChatBackendReady'>, Pick<EventBus, 'onKernelEvent'> {
  queue: Pick<Orchestrator, 'during' | 'turnQueueHolder'>
  /** Where the llama.cpp server listens now. */
  languageServerUrl(): string | undefined
  prefill(request: WarmupWorkerRequest): Promise<WarmupWorkerResult>
  /** Ends the prefill that runs. */
  abortPrefill(): Promise<void>
  warn(message: string): void
}

export type ReadAhead = ReturnType<typeof createReadAhead>

const CONVERSATION = 'trevane-km-warmup'
const CANCELLED = 'Warmup cancelled'

export function createReadAhead(deps: ReadAheadDeps) {
  const { queue, ensureChatBackendReady, languageServerUrl, prefill, abortPrefill, onKernelEvent, warn } = deps
  /** The one started last: that is what a cancel means. */
  let current: AbortController | undefined

  async function endPrefill() {
    await abortPrefill().catch((error) => warn(`The reading ahead could not be stopped: ${extractMessage(error)}`))
  }

  async function warmupKmDocument({ readiness, groups, ...request }: WarmupRequest): Promise<{ success: true }> {
    const cancel = new AbortController()
    current = cancel
    const left = [...groups]
    try {
      while (left.length > 0) {
        await duringOnePlace(readiness !== undefined, cancel.signal, async (isWanted) => {
          if (readiness) {
            await ensureChatBackendReady(readiness, { skipGpuAdmission: true, abortSignal: cancel.signal })
          }
          while (left.length > 0 && !isWanted()) {
            cancel.signal.throwIfAborted()
            const llmBackendUrl = languageServerUrl()
            if (!llmBackendUrl) throw new Error('The llama.cpp LLM server is not running')
            const result = await prefill({ ...request, groups: left.slice(0, 1), llmBackendUrl })
            if (result.success) left.shift()
            else if (!isWanted()) throw new Error(result.error)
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

  /** `isWanted`: somebody else waits for the place. The prefill that ran then has been ended. */
  async function duringOnePlace(
    needsGpu: boolean,
    signal: AbortSignal,
    work: (isWanted: () => boolean) => Promise<void>,
  ) {
    const runId = `${CONVERSATION}-${randomUUID()}`
    let wanted = false
    const stopListening = onKernelEvent((event) => {
      if (wanted || event.type !== 'queue-event' || queue.turnQueueHolder() !== runId) return
      const waits = event.kind === 'text' ? event.position !== undefined : event.action === 'enqueued'
      if (!waits || event.conversationKey === CONVERSATION) return
      wanted = true
      void endPrefill()
    })
    try {
      const request = { runId, conversationKey: CONVERSATION, needsGpu, joinsTurnQueue: true }
      await queue.during(request, signal, () => work(() => wanted))
    } finally {
      stopListening()
    }
  }

  return {
    warmupKmDocument,
    /** Also one that still waits. */
    async cancelKmDocumentWarmup(): Promise<{ success: true }> {
      if (current) {
        current.abort()
        await endPrefill()
      }
      return { success: true }
    },
  }
}
