/*
 * Checks how the stamps on reasoning parts are read and summed into one thinking time.
 */
import { expect, test } from 'vitest'
import { reasoningElapsedMsFromParts, reasoningTimingOf } from './reasoningTimings.ts'

const thought = (reasoningStarted?: number, reasoningFinished?: number) => ({
  type: 'reasoning',
  providerMetadata: { zmbx: { reasoningStarted, reasoningFinished } },
})

test.each([
  [thought(1000, 4200), { startedAt: 1000, finishedAt: 4200 }],
  [thought(1000), { startedAt: 1000 }],
  [thought(0, -1), {}],
  [{ type: 'reasoning' }, {}],
  ['text', {}],
])('the stamps of %j', (part, timing) => {
  // This comparison ignores undefined keys, so {} stands for two missing stamps; zero and negative
  // ones count as missing.
  expect(reasoningTimingOf(part)).toEqual(timing)
})

test('thinking times add up without the tools between them and without what is unfinished', () => {
  const parts = [
    thought(1000, 2000),
    { type: 'tool-searchWeb' },
    thought(62_000, 62_500),
    thought(70_000),
    { type: 'text' },
  ]
  // 1000 ms and 500 ms add up; the minute between them and the block without an end add nothing.
  expect(reasoningElapsedMsFromParts(parts)).toBe(1500)
})
