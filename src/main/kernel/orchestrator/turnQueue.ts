/**
 * The one place for which turns and media runs queue: who holds it, and who waits for it in which order. The place is
 * never free while somebody waits: in the same step in which a holder leaves, the first in line holds it.
 */
import type { KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { TurnWork } from '../../../common/types/lifecycle.ts'

export interface TurnMember {
  runId: string
  kind: 'text' | 'artifact'
  work?: TurnWork
  conversationKey?: string
}

interface Waiter {
  member: TurnMember
  admit(): void
  drop(): void
}

export type TurnQueue = ReturnType<typeof createTurnQueue>

export const CANCELLED_IN_QUEUE = 'Cancelled while waiting in the Turn Queue.'

export function createTurnQueue(emitQueueEvent: (event: KernelQueueEvent) => void) {
  let holder: TurnMember | null = null
  const line: Waiter[] = []

  /** Settles once the member holds the place. Who comes back for a place it gave up goes `first`. */
  function take(member: TurnMember, { signal, first = false }: { signal?: AbortSignal; first?: boolean } = {}) {
    if (signal?.aborted) return Promise.reject(new Error(CANCELLED_IN_QUEUE))
    if (!holder) {
      holder = member
      return Promise.resolve()
    }
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const withdraw = () => leave(member.runId)
    signal?.addEventListener('abort', withdraw)
    const settle = (done: () => void) => () => {
      signal?.removeEventListener('abort', withdraw)
      done()
    }
    const waiter = { member, admit: settle(resolve), drop: settle(() => reject(new Error(CANCELLED_IN_QUEUE))) }
    if (first) line.unshift(waiter)
    else line.push(waiter)
    return promise
  }

  /** Gives up the place or the wait for it; whoever has neither may call it too. */
  function leave(runId: string) {
    const index = indexOf(runId)
    if (index >= 0) {
      const [waiter] = line.splice(index, 1)
      waiter?.drop()
      announceFrom(index)
    } else if (holder?.runId === runId) {
      const next = line.shift()
      holder = next?.member ?? null
      next?.admit()
      announceFrom(0)
    }
  }

  /** Tells the waiting members from this index on where they stand now. */
  function announceFrom(index: number) {
    line.slice(index).forEach(({ member }, offset) =>
      emitQueueEvent({
        ...identify(member),
        action: 'moved',
        queueDepth: line.length - index - offset - 1,
        ...standingOf(member),
      }),
    )
  }

  /** What a member's events say about its place. */
  function standingOf({
    runId,
    work,
  }: TurnMember): Pick<KernelQueueEvent, 'position' | 'work' | 'holder' | 'holderKey'> {
    const index = indexOf(runId)
    const { work: doing, conversationKey } = holder ?? {}
    return {
      ...(work && { work }),
      ...(index >= 0 && {
        position: index + 1,
        ...(doing && { holder: doing }),
        ...(doing && conversationKey && { holderKey: conversationKey }),
      }),
    }
  }

  function indexOf(runId: string): number {
    return line.findIndex((waiter) => waiter.member.runId === runId)
  }

  return {
    take,
    leave,
    announceFrom,
    standingOf,
    holder: () => holder,
    holds: (runId: string) => holder?.runId === runId,
    waits: (runId: string) => indexOf(runId) >= 0,
    waiting: () => line.length,
  }
}

function identify({ runId, kind, conversationKey }: TurnMember) {
  return { runKey: runId, kind, ...(conversationKey !== undefined && { conversationKey }) }
}
