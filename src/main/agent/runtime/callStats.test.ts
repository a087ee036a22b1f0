/*
 * Checks that timeAnswer hands on an answer byte for byte and reports its speed at most once. The
 * figures come from the server's timings, else from the token usage and a faked clock, and without
 * either nothing is reported.
 */
import { expect, test, vi } from 'vitest'
import { timeAnswer, type CallStats } from './callStats.ts'

const timings = {
  prompt_per_second: 900,
  predicted_per_second: 40,
  prompt_ms: 100,
  predicted_ms: 500,
  cache_n: 7,
}

test.each<[what: string, events: string[], stats: CallStats | undefined]>([
  [
    "the server's own figures",
    [JSON.stringify({ timings, usage: {} })],
    { prefillTokensPerSecond: 900, generationTokensPerSecond: 40, promptMs: 100, predictedMs: 500, cacheTokens: 7 },
  ],
  [
    'the clock, from what was used',
    ['{"choices":[]}', '{"usage":{"prompt_tokens":50,"completion_tokens":20}}'],
    { prefillTokensPerSecond: 500, generationTokensPerSecond: 100, promptMs: 100, predictedMs: 200 },
  ],
  ['nothing without either', ['{"choices":[]}'], undefined],
])('a call is as fast as tells: %s', async (_what, events, expected) => {
  vi.useFakeTimers({ now: 1000, toFake: ['Date'] })
  const text = [...events, '[DONE]'].map((event) => `data: ${event}\n\n`).join('')
  // These 20,000 letters exceed the 16,384 that timeAnswer keeps, so its tail begins inside this
  // event.
  const bytes = new TextEncoder().encode(`data: {"long":"${'é'.repeat(20_000)}"}\n\n${text}`)
  const body = new ReadableStream({
    start(controller) {
      controller.enqueue(bytes.subarray(0, 101))
      controller.enqueue(bytes.subarray(101))
      controller.close()
    },
  })
  const told = vi.fn()
  const reader = timeAnswer(new Response(body), 900, told).body!.getReader()
  const read: Uint8Array[] = []
  for (let next = await reader.read(); !next.done; next = await reader.read()) {
    read.push(next.value)
    // Started at 900, first chunk at 1000, end at 1200: 50 tokens in 100 ms make 500 a second, 20
    // in 200 ms make 100.
    if (read.length === 1) vi.setSystemTime(1200)
  }
  vi.useRealTimers()
  expect(Buffer.concat(read).equals(bytes)).toBe(true)
  expect(told.mock.calls).toEqual(expected ? [[expected]] : [])
})
