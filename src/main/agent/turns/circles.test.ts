/*
 * Plays one repeated bash call to a fresh watch under fake timers, and checks whether any event of
 * the run was reported as a circle. Each row varies thinking time, running time, number of calls
 * or number of different answers.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createCircleWatch } from './circles.ts'

afterEach(() => void vi.useRealTimers())

const MINUTE = 60_000

test.each<
  [what: string, isCircle: boolean, times: { thinks: number; takes?: number; calls?: number; answers?: number }]
>([
  ['for a quarter of an hour', true, { thinks: MINUTE / 2 }],
  ['to and fro between two answers', true, { thinks: MINUTE / 2, answers: 2 }],
  ['fifteen times in a row, as for a list', false, { thinks: 2000, calls: 15 }],
  ['with a new answer now and then', false, { thinks: MINUTE / 2, answers: 10 }],
  ['and waits by itself, as for a build', false, { thinks: MINUTE / 2, takes: 30_000 }],
  ['on a computer that thinks for minutes', false, { thinks: 5 * MINUTE, calls: 5 }],
])('the same call %s', (_, isCircle, { thinks, takes = 0, calls = 30, answers = 1 }) => {
  vi.useFakeTimers()
  const isCircling = createCircleWatch()
  // In the first row the round begins when the first call ends, at 30 s. Twelve calls span just
  // 330 s; the 21st reaches 600 s and is the first to count.
  const told = Array.from({ length: calls }, (_value, index) => {
    const call = { toolCallId: String(index), toolName: 'bash' }
    vi.advanceTimersByTime(thinks)
    isCircling({ type: 'tool_execution_start', ...call, args: { command: 'tail -1 build.log' } })
    vi.advanceTimersByTime(takes)
    return isCircling({ type: 'tool_execution_end', ...call, result: index % answers, isError: false })
  })
  expect(told.includes(true)).toBe(isCircle)
})
