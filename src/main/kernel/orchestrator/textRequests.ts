/**
 * Turns that use a language model, from `submitTextRequest` until `finishTextRequest`. Most queue for the Turn Queue's
 * place. A turn that asks its user something gives the place up as soon as the question opens, and an answer alone
 * doesn't bring it back: the turn asks for it again, first in line, when it is about to call its model next.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import type { KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { AgentTurnState, PauseReason, TurnWork } from '../../../common/types/lifecycle.ts'
import { CANCELLED_WAITING_FOR_CHAT, type GpuWindow } from './gpuWindow.ts'
import { CANCELLED_IN_QUEUE, type TurnMember, type TurnQueue } from './turnQueue.ts'

export interface TextRequest {
  /** Unique among the open requests: a `turnId`, mostly. */
  runId: string
  /** A conversation's key or an agent session's id. */
  conversationKey: string
  /** The work runs on a local model. */
  needsGpu: boolean
  joinsTurnQueue?: boolean
  work?: TurnWork
  /** Without it, a question to the user leaves the turn holding its place. */
  pause?: TurnPause
}

export interface TurnPause {
  /** A question opened, or the one before it is the newest again; false: the last one was answered. */
  onUserWait(waiting: boolean, reason?: PauseReason): void
  /** The turn wants its place back and is now first in line. */
  onRequeued(): void
  /** A media run of the turn took the place back for it. */
  onHolding?(): void
  /** Loads the turn's model again, since others may have used the place meanwhile. The signal fires when the turn ends. */
  readyAgain(signal: AbortSignal): Promise<void>
}

/** A turn as the close question names it. */
export interface OpenTextRequest {
  conversationKey: string
  work?: TurnWork
  state: AgentTurnState
}

/** Others wait that long without harm, and whoever gives up its place for less may wait for an hour itself. */
export const KEEPS_PLACE_MS = 10_000

interface Turn {
  request: TextRequest
  member: TurnMember
  /** Admitted; until then it waits for the place or for the GPU. */
  running: boolean
  /** Open questions to the user, oldest first. */
  questions: { reason?: PauseReason }[]
  /** Settles when the last open question is answered, or the turn ends. */
  answers: PromiseWithResolvers<void>
  /** It gave its place up and has not taken it back. */
  yielded: boolean
  /** It holds its place again, but others may have loaded their model since. */
  readinessOwed: boolean
  /** Its way back to the place, and then the loading of its model, each shared by everybody who waits for it. */
  retaking?: Promise<void>
  loading?: Promise<void>
  /** Fires when the turn ends, whatever it waits for. */
  ended: AbortController
}

interface TextRequestsDeps {
  turns: TurnQueue
  gpuWindow: Pick<GpuWindow, 'awaitChatWindow' | 'isWithChat'>
  emitQueueEvent(event: KernelQueueEvent): void
  /** A turn has just given up its place. */
  onYielded(): void
}

export type TextRequests = ReturnType<typeof createTextRequests>

export function createTextRequests({ turns, gpuWindow, emitQueueEvent, onYielded }: TextRequestsDeps) {
  /** By run id, in the order of submission. */
  const open = new Map<string, Turn>()

  /** Settles when the work may load its model and stream. */
  async function submitTextRequest(request: TextRequest, signal?: AbortSignal): Promise<void> {
    const { runId, conversationKey, work } = request
    if (open.has(runId)) throw new Error(`Text request ${runId} is already occupying the queue`)
    const turn: Turn = {
      request,
      member: { runId, kind: 'text', conversationKey, ...(work && { work }) },
      running: false,
      questions: [],
      answers: Promise.withResolvers(),
      yielded: false,
      readinessOwed: false,
      ended: new AbortController(),
    }
    open.set(runId, turn)
    const stopped = signal ? AbortSignal.any([signal, turn.ended.signal]) : turn.ended.signal
    const place = request.joinsTurnQueue ? turns.take(turn.member, { signal: stopped }) : undefined
    report(turn, 'enqueued', Math.max(0, waitingForAdmission() - 1))
    try {
      await place
      if (request.needsGpu) await gpuWindow.awaitChatWindow(stopped)
      if (stopped.aborted) throw new Error(CANCELLED_WAITING_FOR_CHAT)
    } catch (error) {
      finish(turn)
      throw error
    }
    turn.running = true
    report(turn, 'started')
  }

  /** Works with a place in the queue, and gives it up however the work ends. */
  async function during<Result>(
    request: TextRequest,
    signal: AbortSignal | undefined,
    work: () => Promise<Result>,
  ): Promise<Result> {
    await submitTextRequest(request, signal)
    try {
      return await work()
    } finally {
      finishTextRequest(request.runId)
    }
  }

  function finishTextRequest(runId: string) {
    const turn = open.get(runId)
    if (turn) finish(turn)
  }

  function finish(turn: Turn) {
    const { runId } = turn.request
    if (open.get(runId) !== turn) return
    open.delete(runId)
    turn.ended.abort()
    turn.answers.resolve()
    turns.leave(runId)
    report(turn, 'finished')
  }

  /** Pauses the conversation's turn for a question. The answer marks this question answered, once. */
  function beginUserWait(conversationKey: string, reason?: PauseReason): () => void {
    const turn = pausableTurn(conversationKey)
    if (!turn) return () => {}
    const question = { reason }
    if (turn.questions.push(question) === 1) turn.answers = Promise.withResolvers()
    turn.request.pause?.onUserWait(true, reason)
    // A model that is being loaded would go on loading under the next holder.
    if (turn.questions.length === 1 && !turn.loading) yieldPlace(turn)
    return () => answer(turn, question)
  }

  function answer(turn: Turn, question: Turn['questions'][number]) {
    const index = turn.questions.indexOf(question)
    if (turn.ended.signal.aborted || index < 0) return
    turn.questions.splice(index, 1)
    const newest = turn.questions.at(-1)
    if (!newest) {
      turn.answers.resolve()
      turn.request.pause?.onUserWait(false)
    } else if (index === turn.questions.length) {
      turn.request.pause?.onUserWait(true, newest.reason)
    }
  }

  function yieldPlace(turn: Turn) {
    if (!turns.holds(turn.request.runId)) return
    turn.yielded = true
    report(turn, 'yielded', turns.waiting())
    turns.leave(turn.request.runId)
    onYielded()
  }

  /** For a turn that waits for something else than its user; `reclaimPlaceOf` takes it back. */
  function yieldPlaceOf(conversationKey: string) {
    const turn = pausableTurn(conversationKey)
    if (turn && !turn.loading) yieldPlace(turn)
  }

  /** For what a turn does without its model, such as a command: when that takes long, others go first. */
  async function withoutModel<Result>(conversationKey: string, work: () => Promise<Result>): Promise<Result> {
    const turn = pausableTurn(conversationKey)
    // A tool may outlive its turn, which has no place to give up then.
    const isLong = setTimeout(() => turn && !turn.loading && yieldPlace(turn), KEEPS_PLACE_MS)
    try {
      return await work()
    } finally {
      clearTimeout(isLong)
    }
  }

  /** Settles when the turn may call its model again: at once, unless it gave up its place since the last call. */
  async function reclaimTurnPlace(runId: string, signal?: AbortSignal): Promise<void> {
    const turn = open.get(runId)
    if (!turn) return
    while (turn.yielded || turn.readinessOwed || turn.loading) {
      if (turn.yielded) await abortable(retakePlace(turn), signal, CANCELLED_IN_QUEUE)
      if (turn.request.needsGpu) await gpuWindow.awaitChatWindow(signal)
      if (turn.ended.signal.aborted) throw new Error(CANCELLED_IN_QUEUE)
      // Meanwhile a question may have taken the place away again, or a media run of the turn itself the GPU.
      if (turn.yielded || (turn.request.needsGpu && !gpuWindow.isWithChat())) continue
      turn.loading ??= loadAgain(turn)
      await abortable(turn.loading, signal, CANCELLED_IN_QUEUE)
    }
  }

  /** The same for who only knows the conversation; settles at once when its turn can't give up its place. */
  async function reclaimPlaceOf(conversationKey: string, signal?: AbortSignal): Promise<void> {
    const turn = pausableTurn(conversationKey)
    if (turn) await reclaimTurnPlace(turn.request.runId, signal)
  }

  async function loadAgain(turn: Turn) {
    turn.readinessOwed = false
    try {
      await turn.request.pause?.readyAgain(turn.ended.signal)
    } finally {
      delete turn.loading
      if (turn.questions.length > 0) yieldPlace(turn)
    }
  }

  function retakePlace(turn: Turn): Promise<void> {
    turn.retaking ??= takePlaceBack(turn).finally(() => {
      delete turn.retaking
    })
    return turn.retaking
  }

  async function takePlaceBack(turn: Turn) {
    const { runId, pause } = turn.request
    const ended = turn.ended.signal
    do {
      while (turn.questions.length > 0 && !ended.aborted) await turn.answers.promise
      const place = turns.take(turn.member, { signal: ended, first: true })
      if (turns.waits(runId)) {
        pause?.onRequeued()
        report(turn, 'enqueued', turns.waiting() - 1)
        turns.announceFrom(1)
      }
      await place
      if (turn.questions.length > 0) yieldPlace(turn)
    } while (!turns.holds(runId))
    turn.yielded = false
    turn.readinessOwed = true
    report(turn, 'reclaimed')
  }

  /**
   * Takes the place back for a media run of a turn that had to ask its user: a run that starts while another turn holds
   * the place would wait for that turn's end. Fails when the run is cancelled or its turn ends.
   */
  async function retakePlaceForMedia(conversationKey: string, signal: AbortSignal) {
    const turn = pausableTurn(conversationKey)
    if (!turn?.yielded) return
    while (turn.yielded) await abortable(retakePlace(turn), signal, CANCELLED_IN_QUEUE)
    turn.request.pause?.onHolding?.()
  }

  /** The first running turn of the conversation that can pause. */
  function pausableTurn(conversationKey: string): Turn | undefined {
    return open
      .values()
      .find(
        ({ running, request }) => running && request.pause !== undefined && request.conversationKey === conversationKey,
      )
  }

  /** A running turn that has given its place up, or never needs one, as a cloud chat. */
  function isWithoutPlace(conversationKey: string): boolean {
    return open
      .values()
      .some(
        ({ running, yielded, request }) =>
          running && request.conversationKey === conversationKey && (yielded || !request.joinsTurnQueue),
      )
  }

  /** Whether a turn uses the chat model. A turn of an idle conversation does so only while it loads its model. */
  function localTextOpen(isIdle: (conversationKey: string) => boolean): boolean {
    return open
      .values()
      .some(
        ({ request, loading }) =>
          request.needsGpu &&
          (!request.joinsTurnQueue || turns.holds(request.runId)) &&
          (loading !== undefined || !isIdle(request.conversationKey)),
      )
  }

  function waitingForAdmission(): number {
    return open
      .values()
      .filter((turn) => !turn.running)
      .toArray().length
  }

  function report({ request, member }: Turn, action: KernelQueueEvent['action'], queueDepth = waitingForAdmission()) {
    const { runId: runKey, conversationKey } = request
    emitQueueEvent({ runKey, kind: 'text', action, queueDepth, conversationKey, ...turns.standingOf(member) })
  }

  return {
    during,
    submitTextRequest,
    finishTextRequest,
    reclaimTurnPlace,
    reclaimPlaceOf,
    yieldPlaceOf,
    withoutModel,
    beginUserWait,
    retakePlaceForMedia,
    localTextOpen,
    hasPausableRun: (conversationKey: string) => pausableTurn(conversationKey) !== undefined,
    isWithoutPlace,
    openTextRequests: (): OpenTextRequest[] =>
      open
        .values()
        .map(({ request, running, questions }) => ({
          conversationKey: request.conversationKey,
          ...(request.work && { work: request.work }),
          state: questions.length > 0 ? ('paused' as const) : running ? ('running' as const) : ('queued' as const),
        }))
        .toArray(),
    textRequestsOpen: () => open.size,
  }
}
