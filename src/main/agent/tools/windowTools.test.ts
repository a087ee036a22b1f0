/*
 * Runs window tool calls against the real `createQuestions` with a fake window that records each
 * request in `pushed`, and checks how a call ends. Fake timers let hours pass at once, and
 * `Date.now()` moves with them, which the pausable timeout relies on. The tests steer whether the
 * user is being asked through `waiting`, read when a call starts, and `tellWait`, which reports
 * later changes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentToolExecuteRequest } from '../../../common/types/agent.ts'
import { createQuestions } from '../../kernel/window/questions.ts'
import { createWindowTools } from './windowTools.ts'

const MINUTE = 60_000
const waiting = new Set<string>()
let pushed: AgentToolExecuteRequest[]
/**
 * Holds the listener of the latest call only; a further `start` replaces it.
 */
let tellWait: (sessionId: string, isWaiting: boolean) => void
let tools: ReturnType<typeof createWindowTools>

beforeEach(() => {
  vi.useFakeTimers()
  waiting.clear()
  pushed = []
  const push = (_channel: string, request: AgentToolExecuteRequest) => void pushed.push(request)
  const questions = createQuestions(() => ({ destroyed: false, push }) as never)
  tools = createWindowTools({
    questions,
    whileRendererAnswers: (_sessionId, ask) => ask(),
    isWaitingOnUser: (sessionId) => waiting.has(sessionId),
    onUserWaitChange(listener) {
      tellWait = listener
      return () => {}
    },
  })
})
afterEach(() => vi.useRealTimers())

/** How a call has ended, if it has. */
function start(sessionId = 's', signal?: AbortSignal) {
  const call = { ended: undefined as unknown }
  const request = { sessionId, toolCallId: 'c', toolName: 'media', input: {} }
  tools.executeToolInRenderer(request, signal).then(
    (value) => (call.ended = value),
    (error) => (call.ended = error.message),
  )
  return call
}

test('half an hour without an answer ends a call, but not the time in which the user is asked', async () => {
  const call = start()
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  // Another session's wait must leave this call's clock running. Only the next line pauses it,
  // with 10 of its 30 minutes used, so the 300 minutes that follow don't count and 20 remain.
  tellWait('other', true)
  tellWait('s', true)
  await vi.advanceTimersByTimeAsync(300 * MINUTE)
  tellWait('s', false)
  await vi.advanceTimersByTimeAsync(20 * MINUTE - 1)
  expect(call.ended).toBeUndefined()
  await vi.advanceTimersByTimeAsync(1)
  expect(call.ended).toBe("Tool 'media' timed out after 30min.")

  // Here the wait is there before the call starts, so its clock never begins to run and 60 minutes
  // don't end it.
  waiting.add('s')
  const asked = start()
  await vi.advanceTimersByTimeAsync(60 * MINUTE)
  expect(asked.ended).toBeUndefined()
})

test('a call ends once, with what comes first', async () => {
  const stop = new AbortController()
  const [stopped, answered, other] = [start('s', stop.signal), start(), start('other')]
  await vi.advanceTimersByTimeAsync(0)
  stop.abort()
  // The first two requests belong to `stopped` and `answered`. The first was aborted just before,
  // so its late answer must change nothing.
  for (const { requestId } of pushed.slice(0, 2)) tools.submitAgentToolResult(requestId, 'done', '')
  tools.rejectPendingToolCalls('Agent session ended.', 's')
  await vi.advanceTimersByTimeAsync(0)
  // The rejection names session 's', so the call of 'other' is still open.
  expect([stopped, answered, other].map(({ ended }) => ended)).toEqual(['Tool execution aborted.', 'done', undefined])
})
