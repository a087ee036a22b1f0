/**
 * Lets a trace show what the window does for a run, such as downloads. The window only describes it; the main process has
 * the trace. While nobody traces, nothing is built and nothing sent, and no failure of tracing reaches the work itself.
 */
import { extractMessage } from '../../common/lib/appErrors.ts'

export type TraceAttributes = Record<string, string | number | boolean | undefined>

interface TraceSpanOptions {
  attributes?: TraceAttributes
  input?: unknown
  /** Of another span; without it, it belongs to the media tool that is served now. */
  parentId?: string
}

export interface TraceSpan {
  id: string
  /** They travel when the span ends. */
  setAttributes(more: TraceAttributes): void
  setInput(value: unknown): void
  /** Only the first call counts. */
  end(result?: { output?: unknown; error?: unknown }): void
}

const INACTIVE: TraceSpan = { id: '', setAttributes() {}, setInput() {}, end() {} }

let isActive = false
let spans = 0

/** To be called once the window is open; never rejects. */
export async function initLaminarTelemetry(): Promise<void> {
  if (isActive) return
  try {
    const config = await hostApi.getLaminarConfig()
    if (!config) return
    isActive = true
    console.info(`[laminar] renderer spans via main to ${config.baseUrl}:${config.httpPort}`)
  } catch (error) {
    console.warn('[laminar] renderer spans disabled:', error)
  }
}

export function startTraceSpan(name: string, { attributes, input, parentId }: TraceSpanOptions = {}): TraceSpan {
  if (!isActive) return INACTIVE
  const id = `r${(spans += 1)}`
  let late: TraceAttributes | undefined
  let lateInput: unknown
  let hasEnded = false
  send('zmbxSpanStart', { id, name, attributes, input, parentId })
  return {
    id,
    setAttributes: (more) => void (late = { ...late, ...more }),
    setInput: (value) => void (lateInput = value),
    end({ output, error } = {}) {
      if (hasEnded) return
      hasEnded = true
      const failure = error === undefined ? undefined : extractMessage(error)
      send('zmbxSpanEnd', { id, attributes: late, input: lateInput, output, error: failure })
    },
  }
}

export async function withTraceSpan<Result>(
  name: string,
  work: () => Promise<Result>,
  options?: TraceSpanOptions,
): Promise<Result> {
  const span = startTraceSpan(name, options)
  try {
    const result = await work()
    span.end()
    return result
  } catch (error) {
    span.end({ error })
    throw error
  }
}

function send(name: string, event: object): void {
  try {
    hostApi.laminarTelemetryEvent(name, JSON.stringify(event, withoutCycles()))
  } catch {
    // A span less is better than a failed download.
  }
}

function withoutCycles() {
  const met = new WeakSet<object>()
  return (_name: string, value: unknown): unknown => {
    if (value instanceof Error) return { name: value.name, message: value.message, stack: value.stack }
    if (typeof value !== 'object' || value === null) return value
    if (met.has(value)) return '[circular]'
    met.add(value)
    return value
  }
}
