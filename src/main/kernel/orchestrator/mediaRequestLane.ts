/**
 * Whole media requests that turns hand to the media specialist, one at a time: its model steps and its generations would
 * otherwise swap the GPU back and forth. A request whose turn is without a place holds up nobody: it may wait for its user
 * or its provider, and the turn that has the place may need the specialist itself.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import type { KernelQueueEvent } from '../../../common/types/kernel.ts'

interface MediaRequestOptions {
  runKey: string
  conversationKey?: string
  abortSignal?: AbortSignal
}

interface MediaRequest extends MediaRequestOptions {
  start(): void
}

interface MediaRequestLaneDeps {
  awaitChatWindow(signal?: AbortSignal): Promise<void>
  /** Whether the conversation's turn leaves the place to others. */
  isWithoutPlace(conversationKey: string): boolean
  emitQueueEvent(event: KernelQueueEvent): void
}

const CANCELLED_IN_LANE = 'Cancelled while waiting for the media request lane.'

export function createMediaRequestLane({ awaitChatWindow, isWithoutPlace, emitQueueEvent }: MediaRequestLaneDeps) {
  const waiting: MediaRequest[] = []
  const active = new Set<MediaRequest>()

  async function runMediaRequest<Result>(run: () => Promise<Result>, options: MediaRequestOptions): Promise<Result> {
    const { abortSignal } = options
    if (abortSignal?.aborted) throw new Error(CANCELLED_IN_LANE)
    const { promise: lane, resolve: start } = Promise.withResolvers<void>()
    const request = { ...options, start }
    report(request, 'enqueued')
    waiting.push(request)
    advance()
    try {
      await abortable(lane, abortSignal, CANCELLED_IN_LANE)
      await awaitChatWindow(abortSignal)
      if (abortSignal?.aborted) throw new Error(CANCELLED_IN_LANE)
      report(request, 'started')
      return await run()
    } finally {
      active.delete(request)
      const place = waiting.indexOf(request)
      if (place >= 0) waiting.splice(place, 1)
      report(request, 'finished')
      advance()
    }
  }

  /** Starts the next request if the lane is free. */
  function advance() {
    while (waiting.length > 0 && active.values().every(holdsUpNobody)) {
      const request = waiting.shift()
      if (!request) return
      active.add(request)
      request.start()
    }
  }

  function holdsUpNobody({ conversationKey }: MediaRequest): boolean {
    return conversationKey !== undefined && isWithoutPlace(conversationKey)
  }

  function report({ runKey, conversationKey }: MediaRequest, action: KernelQueueEvent['action']) {
    emitQueueEvent({
      runKey,
      kind: 'media-request',
      action,
      queueDepth: waiting.length,
      ...(conversationKey !== undefined && { conversationKey }),
    })
  }

  return {
    runMediaRequest,
    advance,
    isWaitingFor: (conversationKey: string) => waiting.some((request) => request.conversationKey === conversationKey),
    mediaRequestsQueued: () => waiting.length,
  }
}
