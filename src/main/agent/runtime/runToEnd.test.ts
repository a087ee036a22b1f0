/*
 * Plays the session's events by hand, on fake timers, to check when the wait ends after a
 * compaction, a failed attempt and a retry.
 */
import type { AgentSession } from '@mariozechner/pi-coding-agent'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRunToEnd } from './runToEnd.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

test('a model that fails after the conversation was compacted is waited for until it is tried again', async () => {
  const listeners: ((event: object) => void)[] = []
  // Session and agent share one list, so an agent_end raises both of the counters that isBusy
  // compares.
  const subscribe = (listener: (event: object) => void) => listeners.push(listener)
  const session = { subscribe, agent: { subscribe }, isStreaming: false }
  const runToEnd = createRunToEnd(session as unknown as AgentSession)
  const tell = (event: object) => listeners.forEach((listener) => listener(event))
  let hasEnded = false
  void runToEnd(async () => tell({ type: 'compaction_end', willRetry: true })).then(() => (hasEnded = true))
  await vi.advanceTimersByTimeAsync(100)
  for (const type of ['agent_start', 'agent_end', 'auto_retry_start']) tell({ type })
  // Longer than the 2000 ms after which a continuation is given up: agent_start has cleared that
  // timer, and auto_retry_start keeps the wait open without one.
  await vi.advanceTimersByTimeAsync(4000)
  expect(hasEnded).toBe(false)
  for (const type of ['agent_start', 'agent_end']) tell({ type })
  await vi.advanceTimersByTimeAsync(0)
  expect(hasEnded).toBe(true)
})
