/**
 * Makes spans and sends them to the tracing service, over HTTP as the OpenTelemetry protocol says. It is loaded only when
 * somebody traces. What can't be sent is dropped: a service that doesn't answer costs memory up to a bound, and no time.
 */
import { ROOT_CONTEXT, SpanStatusCode, trace, type Span } from '@opentelemetry/api'
import { OTLPTraceExporter } from '@opentelemetry/exporter-trace-otlp-proto'
import { BatchSpanProcessor, TracerProvider } from '@opentelemetry/sdk-trace'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { LaminarConfig } from '../../../common/types/tracing.ts'
import type { Attributes } from './traceFacts.ts'

export interface TraceSpan {
  set(attributes: Attributes): void
  setInput(value: unknown): void
  setOutput(value: unknown): void
  /** `error`: what went wrong. */
  end(error?: string): void
}

export interface SpanStart {
  parent?: TraceSpan
  /** What the tracing service takes it for. */
  type?: 'LLM' | 'TOOL'
  attributes?: Attributes
  input?: unknown
}

export interface SpanExport {
  startSpan(name: string, start?: SpanStart): TraceSpan
  /** Sends what is left, within a moment. */
  close(): Promise<void>
}

/** Each may hold a whole conversation. */
const MOST_WAITING_SPANS = 256
const LONGEST_EXPORT_MS = 10_000
const LONGEST_FLUSH_MS = 2000
/** Pictures would make up nearly all of a trace. */
const LONGEST_DATA_URI = 1000

export function openSpanExport({ projectApiKey, baseUrl, httpPort, maxChars }: LaminarConfig): SpanExport {
  const exporter = new OTLPTraceExporter({
    url: `${baseUrl}:${httpPort}/v1/traces`,
    headers: { Authorization: `Bearer ${projectApiKey}` },
    timeoutMillis: LONGEST_EXPORT_MS,
  })
  const processor = new BatchSpanProcessor({
    exporter,
    maxQueueSize: MOST_WAITING_SPANS,
    maxExportBatchSize: MOST_WAITING_SPANS / 8,
    scheduledDelayMillis: 1000,
    exportTimeoutMillis: LONGEST_EXPORT_MS,
  })
  const provider = new TracerProvider({ spanProcessors: [processor] })
  const tracer = provider.getTracer('zembrix')
  const spans = new WeakMap<TraceSpan, Span>()

  return {
    startSpan(name, { parent, type, attributes, input } = {}) {
      const above = parent && spans.get(parent)
      const span = tracer.startSpan(name, {}, above ? trace.setSpan(ROOT_CONTEXT, above) : ROOT_CONTEXT)
      const own: TraceSpan = {
        set: (more) => void span.setAttributes(more),
        setInput: (value) => void span.setAttribute('lmnr.span.input', asText(value, maxChars)),
        setOutput: (value) => void span.setAttribute('lmnr.span.output', asText(value, maxChars)),
        end(error) {
          if (error !== undefined) span.setStatus({ code: SpanStatusCode.ERROR, message: error })
          span.end()
        },
      }
      spans.set(own, span)
      own.set({ 'lmnr.span.type': type, ...attributes })
      if (input !== undefined) own.setInput(input)
      return own
    },
    async close() {
      const timer = Promise.withResolvers<void>()
      const limit = setTimeout(timer.resolve, LONGEST_FLUSH_MS)
      await Promise.race([provider.shutdown(), timer.promise]).finally(() => clearTimeout(limit))
    },
  }
}

/** The end of a conversation is what a reader looks for, so the older part is left out. */
function asText(value: unknown, maxChars: number): string {
  const text = JSON.stringify(value ?? null, withoutPictures)
  if (text.length <= maxChars) return text
  if (!Array.isArray(value)) return text.slice(0, maxChars)
  const kept: unknown[] = []
  let length = 0
  for (const item of value.toReversed()) {
    length += JSON.stringify(item, withoutPictures).length + 1
    if (length > maxChars && kept.length > 0) break
    kept.unshift(item)
  }
  return JSON.stringify(kept, withoutPictures).slice(0, maxChars)
}

function withoutPictures(_name: string, value: unknown): unknown {
  if (value instanceof Uint8Array) return '(data)'
  if (typeof value === 'string' && value.length > LONGEST_DATA_URI && value.startsWith('data:')) {
    return `${value.slice(0, value.indexOf(','))},…`
  }
  if (isRecord(value) && value.type === 'Buffer') return '(data)'
  return value
}
