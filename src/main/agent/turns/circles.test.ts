import { afterEach, expect, test, vi } from 'vitest'
import { createCircleWatch } from './circles.ts'

afterEach(() => void vi.useRealTimers())

test.each([
  ['at once', 0, true],
  ['after a while, as for a build', 30_000, false],
])('the same call that answers the same %s', (_, takesMs, expected) => {
  vi.useFakeTimers()
  const isCircling = createCircleWatch()
  const told = Array.from({ length: 20 }, (_value, index) => {
    const call = { toolCallId: String(index), toolName: 'bash' }
    isCircling({ type: 'tool_execution_start', ...call, args: { command: 'tail -1 build.log' } })
    vi.advanceTimersByTime(takesMs)
    return isCircling({ type: 'tool_execution_end', ...call, result: 'compiling', isError: false })
  })
  expect(told.includes(true)).toBe(expected)
})
