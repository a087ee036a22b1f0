/**
 * Work that nobody has asked for, but that uses a model like a turn: it queues with the turns, and gives its place away as soon
 * as somebody else wants one.
 */
import { randomUUID } from 'node:crypto'
import type { EventBus } from '../events/eventBus.ts'
import type { Orchestrator } from './orchestrator.ts'
import type { TextRequest } from './textRequests.ts'

export interface SpareTimeDeps extends Pick<EventBus, 'onKernelEvent'> {
  queue: Pick<Orchestrator, 'during' | 'turnQueueHolder'>
}

export type InSpareTime = ReturnType<typeof createSpareTime>

export function createSpareTime({ queue, onKernelEvent }: SpareTimeDeps) {
  /** `wanted` fires when somebody else waits for the place. */
  return async function inSpareTime(
    request: Pick<TextRequest, 'conversationKey' | 'needsGpu' | 'work'>,
    signal: AbortSignal,
    work: (wanted: AbortSignal) => Promise<void>,
  ): Promise<void> {
    const runId = `${request.conversationKey}-${randomUUID()}`
    const wanted = new AbortController()
    const stopListening = onKernelEvent((event) => {
      if (event.type !== 'queue-event' || queue.turnQueueHolder() !== runId) return
      const waits = event.position !== undefined || (event.kind !== 'text' && event.action !== 'finished')
      if (waits && event.conversationKey !== request.conversationKey) wanted.abort()
    })
    try {
      await queue.during({ ...request, runId, joinsTurnQueue: true }, signal, async () => {
        if (!wanted.signal.aborted) await work(wanted.signal)
      })
    } finally {
      stopListening()
    }
  }
}
