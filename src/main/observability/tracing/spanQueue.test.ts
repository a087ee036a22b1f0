/*
 * Checks how the span queue batches, retries and drops, against an exporter that only records the
 * names it was sent. Each test switches the service between failing and working by changing one
 * shared object, then moves a fake clock on or shuts the queue down to make it send. What arrived
 * and what was told about it are compared at the end.
 */
import type { ReadableSpan, SpanExporter } from '@opentelemetry/sdk-trace'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSpanQueue } from './spanQueue.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A service that fails as long as there is a failure. */
function openQueue() {
  // A failure is answered through the callback, a fault is thrown by the export itself.
  const service: { failure?: Error & { code?: number }; fault?: Error; batches: string[][] } = { batches: [] }
  const told: string[] = []
  const exporter = {
    export(spans, done) {
      if (service.fault) throw service.fault
      if (service.failure) return done({ code: 1, error: service.failure })
      service.batches.push(spans.map(({ name }) => name))
      done({ code: 0 })
    },
    shutdown: async () => {},
  } as SpanExporter
  const queue = createSpanQueue(exporter, {
    failing: (reason) => void told.push(reason),
    working: () => void told.push('works'),
  })
  // The size of a span is the length of its only attribute, so letters sets it exactly.
  const end = (name: string, letters = 1) =>
    queue.onEnd({ name, attributes: { input: 'x'.repeat(letters) } } as unknown as ReadableSpan)
  return { service, told, queue, end }
}

test('a service that is away gets its spans when it is back, and both are told once', async () => {
  const { service, told, end } = openQueue()
  service.failure = new Error('connection refused')
  // Tries follow at 1, 6, 11, 16, 21 and 26 seconds; all six fail, but only the first is told.
  for (const name of ['a', 'b', 'c']) {
    end(name)
    await vi.advanceTimersByTimeAsync(10_000)
  }
  service.failure = undefined
  await vi.advanceTimersByTimeAsync(10_000)
  expect([service.batches, told]).toEqual([[['a', 'b', 'c']], ['connection refused', 'works']])
})

test('a batch has a size, and what the service refuses keeps nothing else back', async () => {
  const { service, queue, end } = openQueue()
  service.failure = Object.assign(new Error('too large'), { code: 413 })
  end('refused')
  await vi.advanceTimersByTimeAsync(1000)
  service.failure = undefined
  end('long', 3_000_000)
  // Together the two would have 6,000,000 letters, over the 4,000,000 of a batch, so the second
  // opens a new one, where the short span still fits.
  end('longer', 3_000_000)
  end('short')
  await queue.shutdown()
  expect(service.batches).toEqual([['long'], ['longer', 'short']])
})

test('a span that can’t be written keeps none of the later ones back', async () => {
  const { service, told, end } = openQueue()
  service.fault = new RangeError('Invalid string length')
  end('unwritable')
  await vi.advanceTimersByTimeAsync(1000)
  service.fault = undefined
  end('next')
  await vi.advanceTimersByTimeAsync(1000)
  expect([service.batches, told]).toEqual([[['next']], ['Invalid string length', 'works']])
})

test('while the service stays away, only the newest spans that fit are kept', async () => {
  const { service, queue, end } = openQueue()
  service.failure = new Error('away')
  // 70 million letters are 6 million over the bound, so spans 1 to 6 give way and 7 is the oldest
  // left.
  for (let number = 1; number <= 70; number += 1) end(String(number), 1_000_000)
  await vi.advanceTimersByTimeAsync(1000)
  service.failure = undefined
  await queue.shutdown()
  expect(service.batches.flat()[0]).toBe('7')
})
