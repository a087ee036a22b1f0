/**
 * Makes spans and sends them to the tracing service, over HTTP as the OpenTelemetry protocol says. It is loaded only when
 * somebody traces. What can't be sent is dropped: a service that doesn't answer costs memory up to a bound, and no time.
 */
import { ROOT_CONTEXT, SpanStatusCode, trace, type Span } from '@opentelemetry/api'
import { OTLPTraceExporter } from '@opentelemetry/exporter-trace-otlp-proto'
import { CompressionAlgorithm } from '@opentelemetry/otlp-exporter-base'
import { resourceFromAttributes } from '@opentelemetry/resources'
import { TracerProvider } from '@opentelemetry/sdk-trace'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { LaminarConfig } from '../../../common/types/tracing.ts'
import { createSpanQueue, type Arrivals } from './spanQueue.ts'
import type { Attributes } from './traceFacts.ts'
import { viewerNames, type SpanType } from './viewerNames.ts'

export interface TraceSpan {
  set(attributes: Attributes): void
  setInput(value: unknown): void
  setOutput(value: unknown): void
  /** `error`: what went wrong. */
  end(error?: string): void
}

interface SpanStart {
  parent?: TraceSpan
  /** What the tracing service takes it for. */
  type?: SpanType
  attributes?: Attributes
  input?: unknown
}

export interface SpanExport {
  startSpan(name: string, start?: SpanStart): TraceSpan
  /** Sends what is left, within a moment. */
  close(): Promise<void>
}

const LONGEST_EXPORT_MS = 10_000
const LONGEST_FLUSH_MS = 2000
/** Pictures would make up nearly all of a trace. */
const LONGEST_DATA_URI = 1000

export function openSpanExport(
  { projectApiKey, baseUrl, httpPort, maxChars }: LaminarConfig,
  version: string,
  arrivals: Arrivals,
): SpanExport {
  const exporter = new OTLPTraceExporter({
    url: `${baseUrl}:${httpPort}/v1/traces`,
    headers: { Authorization: `Bearer ${projectApiKey}` },
    timeoutMillis: LONGEST_EXPORT_MS,
    compression: CompressionAlgorithm.GZIP,
  })
  const provider = new TracerProvider({
    resource: resourceFromAttributes({ 'service.name': 'zembrix', 'service.version': version }),
    spanProcessors: [createSpanQueue(exporter, arrivals)],
  })
  const tracer = provider.getTracer('zembrix')
  const spans = new WeakMap<TraceSpan, Span>()

  return {
    startSpan(name, { parent, type, attributes, input } = {}) {
      const above = parent && spans.get(parent)
      const span = tracer.startSpan(name, {}, above ? trace.setSpan(ROOT_CONTEXT, above) : ROOT_CONTEXT)
      const tell = (side: 'input' | 'output', value: unknown) => {
        span.setAttribute(`lmnr.span.${side}`, asText(value, maxChars))
        for (const [known, told] of Object.entries(viewerNames(type, side, value))) {
          span.setAttribute(known, typeof told === 'string' ? told.slice(0, maxChars) : asText(told, maxChars))
        }
      }
      const own: TraceSpan = {
        set: (more) => void span.setAttributes(more),
        setInput: (value) => tell('input', value),
        setOutput: (value) => tell('output', value),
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
  if (!isRecord(value)) return value
  if (value.type === 'Buffer') return '(data)'
  // As the agent runtime has them.
  if (value.type === 'image' && typeof value.data === 'string') return { ...value, data: undefined }
  return value
}
