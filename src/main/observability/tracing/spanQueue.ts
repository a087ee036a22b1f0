/**
 * Ended spans on their way to the tracing service. One that is away gets them when it is back, as far as they fit; the
 * oldest give way. Whether they arrive is told when it changes, and not each time.
 */
import type { ReadableSpan, SpanExporter, SpanProcessor } from '@opentelemetry/sdk-trace'
import { extractMessage } from '../../../common/lib/appErrors.ts'

export interface Arrivals {
  failing(reason: string): void
  working(): void
}

interface Waiting {
  span: ReadableSpan
  size: number
}

const SENT_EVERY_MS = 1000
const TRIED_AGAIN_MS = 5000
/** Letters: a span may hold a whole conversation. */
const LARGEST_BATCH = 4_000_000
const MOST_WAITING = 64_000_000
/** The service has read the batch and doesn't want it: the same again would keep all later ones back. */
const REFUSED = [400, 413, 422]

export function createSpanQueue(exporter: SpanExporter, arrivals: Arrivals): SpanProcessor {
  const waiting: Waiting[] = []
  let length = 0
  let next: NodeJS.Timeout | undefined
  let sending: Promise<void> | undefined
  let isFailing = false

  function keep(spans: Waiting[], add: 'push' | 'unshift') {
    waiting[add](...spans)
    for (const { size } of spans) length += size
    while (length > MOST_WAITING) length -= waiting.shift()!.size
  }

  function sendIn(ms: number) {
    next ??= setTimeout(() => {
      next = undefined
      void send()
    }, ms).unref()
  }

  function send(): Promise<void> {
    return (sending ??= sendAll().finally(() => {
      sending = undefined
    }))
  }

  async function sendAll() {
    while (waiting.length > 0) {
      const batch = takeBatch()
      const failure = await exportBatch(batch)
      if (!failure) {
        if (isFailing) arrivals.working()
        isFailing = false
        continue
      }
      if (!isFailing) arrivals.failing(failure.message)
      isFailing = true
      if ('code' in failure && REFUSED.includes(Number(failure.code))) continue
      keep(batch, 'unshift')
      return sendIn(TRIED_AGAIN_MS)
    }
  }

  function takeBatch(): Waiting[] {
    let size = 0
    const tooMuch = waiting.findIndex((one, index) => (size += one.size) > LARGEST_BATCH && index > 0)
    const batch = waiting.splice(0, tooMuch === -1 ? waiting.length : tooMuch)
    for (const one of batch) length -= one.size
    return batch
  }

  function exportBatch(batch: Waiting[]): Promise<Error | undefined> {
    return new Promise((resolve) => {
      const spans = batch.map(({ span }) => span)
      try {
        exporter.export(spans, ({ code, error }) => resolve(code === 0 ? undefined : (error ?? new Error('No answer'))))
      } catch (error) {
        // It can't put one of them into its letters, and never will.
        resolve(Object.assign(new Error(extractMessage(error)), { code: REFUSED[0] }))
      }
    })
  }

  return {
    onStart() {},
    onEnd(span) {
      keep([{ span, size: sizeOf(span) }], 'push')
      sendIn(SENT_EVERY_MS)
    },
    forceFlush: send,
    async shutdown() {
      clearTimeout(next)
      await send()
      clearTimeout(next)
      await exporter.shutdown()
    },
  }
}

function sizeOf({ attributes }: ReadableSpan): number {
  return Object.values(attributes).reduce<number>(
    (sum, value) => sum + (typeof value === 'string' ? value.length : 8),
    0,
  )
}
