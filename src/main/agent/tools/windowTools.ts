/**
 * Tools that only the window can run, because they need its stores. An answer may take hours when the user is asked
 * something; the time limit counts only while nobody is.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { AgentToolExecuteRequest } from '../../../common/types/agent.ts'
import type { UserWaits } from '../../kernel/orchestrator/userWaits.ts'
import type { Questions } from '../../kernel/window/questions.ts'

interface WindowToolsDeps extends Pick<UserWaits, 'whileRendererAnswers' | 'isWaitingOnUser' | 'onUserWaitChange'> {
  questions: Pick<Questions, 'ask' | 'answer' | 'reject'>
}

type ToolCall = Omit<AgentToolExecuteRequest, 'requestId'>

const TIMEOUT_MS = 30 * 60 * 1000

export type WindowTools = ReturnType<typeof createWindowTools>

export function createWindowTools({ questions, ...userWaits }: WindowToolsDeps) {
  // Keeps request ids apart when several calls start within the same millisecond.
  let requests = 0

  function executeToolInRenderer(call: ToolCall, signal?: AbortSignal): Promise<unknown> {
    // What the window asks its user meanwhile pauses that session's turn.
    return userWaits.whileRendererAnswers(call.sessionId, () => run(call, signal))
  }

  async function run(call: ToolCall, signal?: AbortSignal): Promise<unknown> {
    // Kept apart from the caller's signal, so that the catch below can tell a timeout from a stop.
    const late = new AbortController()
    const timeout = createPausableTimeout(TIMEOUT_MS, () => late.abort())
    // The user may already be being asked when the call starts, and then the clock stays paused
    // until the listener hears otherwise. Nothing is awaited between this check and the
    // subscription, so no change can slip in between.
    if (!userWaits.isWaitingOnUser(call.sessionId)) timeout.resume()
    const stopListening = userWaits.onUserWaitChange((sessionId, isWaiting) => {
      if (sessionId === call.sessionId) timeout[isWaiting ? 'pause' : 'resume']()
    })
    try {
      return await questions.ask('agentMode:executeTool', call, {
        requestId: `tool-req-${Date.now()}-${(requests += 1)}`,
        signal: signal ? AbortSignal.any([signal, late.signal]) : late.signal,
      })
    } catch (error) {
      // Both signals end the question in the same way; only `late` shows that time ran out. Any
      // other error passes on unchanged.
      throw late.signal.aborted ? new Error(`Tool '${call.toolName}' timed out after 30min.`) : error
    } finally {
      stopListening()
      // Clears the timer, which would otherwise live on for up to half an hour after the answer.
      timeout.pause()
    }
  }

  return {
    executeToolInRenderer,

    submitAgentToolResult(requestId: string, result: unknown, error?: string) {
      questions.answer(error ? { requestId, error: extractMessage(error) } : { requestId, result })
    },

    rejectPendingToolCalls(reason: string, ofSession: string) {
      // The questions asked may include some without a session, so the key is checked first; those
      // and other sessions' calls stay open.
      questions.reject(reason, (asked) => 'sessionId' in asked && asked.sessionId === ofSession)
    },
  }
}

interface PausableTimeout {
  pause(): void
  resume(): void
}

/** Begins paused. */
function createPausableTimeout(duration: number, onEnd: () => void): PausableTimeout {
  // What remains of the duration, brought up to date only by `pause`. Of 1,800,000 ms, a pause
  // after 600,000 leaves 1,200,000 for the next `resume`.
  let left = duration
  let running: { timer: NodeJS.Timeout; since: number } | undefined
  return {
    resume() {
      // A second `resume` in a row keeps the running timer; a new one would leave the first beyond
      // the reach of `pause`.
      running ??= { timer: setTimeout(onEnd, left), since: Date.now() }
    },
    pause() {
      if (!running) return
      clearTimeout(running.timer)
      // A timer may fire late, or be paused after its end, so the rest is held at zero.
      left = Math.max(0, left - (Date.now() - running.since))
      running = undefined
    },
  }
}
