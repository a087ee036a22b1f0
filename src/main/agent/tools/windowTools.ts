/**
 * Tools that only the window can run, because they need its stores. The call is pushed to it and waits for the answer,
 * which may take hours when the user is asked something; the time limit counts only while nobody is.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { AgentToolExecuteRequest } from '../../../common/types/agent.ts'

export interface WindowToolsDeps {
  /** False when there is no window. */
  push(request: AgentToolExecuteRequest): boolean
  /** What the window asks its user meanwhile pauses that session's turn. */
  whileRendererAnswers<Result>(sessionId: string, ask: () => Promise<Result>): Promise<Result>
  isWaitingOnUser(sessionId: string): boolean
  onUserWaitChange(listener: (sessionId: string, isWaiting: boolean) => void): () => void
}

interface PendingCall {
  sessionId: string
  resolve(value: unknown): void
  reject(error: Error): void
  timeout: PausableTimeout
}

const TIMEOUT_MS = 30 * 60 * 1000

export type WindowTools = ReturnType<typeof createWindowTools>

export function createWindowTools(deps: WindowToolsDeps) {
  const pending = new Map<string, PendingCall>()
  let requests = 0

  deps.onUserWaitChange((sessionId, isWaiting) => {
    for (const call of pending.values()) {
      if (call.sessionId === sessionId) call.timeout[isWaiting ? 'pause' : 'resume']()
    }
  })

  function executeToolInRenderer(
    call: Omit<AgentToolExecuteRequest, 'requestId'>,
    signal?: AbortSignal,
  ): Promise<unknown> {
    return deps.whileRendererAnswers(call.sessionId, () => run(call, signal))
  }

  async function run(call: Omit<AgentToolExecuteRequest, 'requestId'>, signal?: AbortSignal): Promise<unknown> {
    if (signal?.aborted) throw new Error('Tool execution aborted.')
    const requestId = `tool-req-${Date.now()}-${(requests += 1)}`
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const timeout = createPausableTimeout(TIMEOUT_MS, () =>
      reject(new Error(`Tool '${call.toolName}' timed out after 30min.`)),
    )
    const abort = () => reject(new Error('Tool execution aborted.'))
    signal?.addEventListener('abort', abort)
    pending.set(requestId, { sessionId: call.sessionId, resolve, reject, timeout })
    if (!deps.isWaitingOnUser(call.sessionId)) timeout.resume()
    try {
      if (!deps.push({ ...call, requestId })) throw new Error('No renderer window available for tool execution.')
      return await promise
    } finally {
      pending.delete(requestId)
      timeout.pause()
      signal?.removeEventListener('abort', abort)
    }
  }

  /** A late answer finds no call and changes nothing. */
  function submitAgentToolResult(requestId: string, result: unknown, error?: string) {
    const call = pending.get(requestId)
    if (error) call?.reject(new Error(extractMessage(error)))
    else call?.resolve(result)
  }

  /** Without a session id all of them. */
  function rejectPendingToolCalls(reason: string, sessionId?: string) {
    for (const call of pending.values()) {
      if (sessionId === undefined || call.sessionId === sessionId) call.reject(new Error(reason))
    }
  }

  return { executeToolInRenderer, submitAgentToolResult, rejectPendingToolCalls }
}

interface PausableTimeout {
  pause(): void
  resume(): void
}

/** Begins paused. */
function createPausableTimeout(duration: number, onEnd: () => void): PausableTimeout {
  let left = duration
  let running: { timer: NodeJS.Timeout; since: number } | undefined
  return {
    resume() {
      running ??= { timer: setTimeout(onEnd, left), since: Date.now() }
    },
    pause() {
      if (!running) return
      clearTimeout(running.timer)
      left = Math.max(0, left - (Date.now() - running.since))
      running = undefined
    },
  }
}
