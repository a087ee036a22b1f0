/**
 * Tracing for developers and testers: off, and not even loaded, unless a configuration file lies among the shipped
 * resources. The file is read once; what it says holds until the application ends.
 */
import { z } from 'zod'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { LaminarConfig } from '../../../common/types/tracing.ts'
import type { Log } from '../log.ts'
import type { AgentTracing, TracedTurn, TurnTrace } from './agentRun.ts'
import type { RunTraces, TracedWork, TraceSources } from './runTraces.ts'
import { readTracingConfig } from './tracingConfig.ts'

export interface TracingDeps extends Omit<TraceSources, 'warn'> {
  configFolder(): string
  version: string
  log: Pick<Log, 'info' | 'warn'>
}

interface Running {
  traces: RunTraces
  traceTurn(turn: TracedTurn): TurnTrace
  close(): Promise<void>
}

const SOURCE = 'laminar'

const attributes = z
  .record(z.string(), z.unknown())
  .transform((all) =>
    Object.fromEntries(
      Object.entries(all).flatMap(([name, value]) =>
        typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? [[name, value]] : [],
      ),
    ),
  )
  .optional()
const SpanStartSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  attributes,
  input: z.unknown().optional(),
  parentId: z.string().optional(),
})
const SpanEndSchema = z.object({
  id: z.string().min(1),
  attributes,
  input: z.unknown().optional(),
  output: z.unknown().optional(),
  error: z.string().optional(),
})

export function createTracing({ configFolder, version, log, ...sources }: TracingDeps) {
  const warn = (message: string) => log.warn(message, SOURCE)
  let config: LaminarConfig | null | undefined
  let running: Running | undefined

  function laminarConfig(): LaminarConfig | null {
    if (config !== undefined) return config
    try {
      config = readTracingConfig(configFolder(), warn)
    } catch (error) {
      warn(`tracing disabled, config unreadable: ${extractMessage(error)}`)
      config = null
    }
    return config
  }

  return {
    laminarConfig,

    /** To be awaited before anything runs that is to be traced. Never rejects. */
    async start(): Promise<void> {
      const found = laminarConfig()
      if (!found) return
      try {
        const [{ openSpanExport }, { createRunTraces }, { traceAgentTurn }] = await Promise.all([
          import('./spanExport.ts'),
          import('./runTraces.ts'),
          import('./agentRun.ts'),
        ])
        const spans = openSpanExport(found, version, {
          failing: (reason) => warn(`traces don't arrive: ${reason}`),
          working: () => log.info('traces arrive again', SOURCE),
        })
        const traces = createRunTraces(spans, { ...sources, warn })
        running = { traces, traceTurn: (turn) => traceAgentTurn(traces, turn, warn), close: spans.close }
        log.info(`tracing to ${found.baseUrl}:${found.httpPort}`, SOURCE)
      } catch (error) {
        warn(`tracing disabled: ${extractMessage(error)}`)
        config = null
      }
    },

    /** Nothing while tracing is off. */
    traces: () => running?.traces,

    /** Nothing when there will be no tracing. */
    forAgents: (readGame: AgentTracing['readGame']): AgentTracing | undefined =>
      laminarConfig() ? { readGame, startTurn: (turn) => running?.traceTurn(turn) } : undefined,

    /** Work that shows in a trace when there is one. */
    during: <Result>(name: string, about: TracedWork<Result>, work: () => Promise<Result>): Promise<Result> =>
      running ? running.traces.during(name, about, work) : work(),

    /** What the window tells of its own work. */
    handleWindowEvent(name: string, payload: string): void {
      if (!running) return
      try {
        const event: unknown = JSON.parse(payload)
        if (name === 'zmbxSpanStart') running.traces.windowSpanStarted(SpanStartSchema.parse(event))
        else if (name === 'zmbxSpanEnd') running.traces.windowSpanEnded(SpanEndSchema.parse(event))
      } catch (error) {
        warn(`dropped span event '${name}': ${extractMessage(error)}`)
      }
    },

    /** Sends what hasn't left yet. Never rejects. */
    async stop(): Promise<void> {
      try {
        await running?.close()
      } catch (error) {
        warn(`failed to flush traces: ${extractMessage(error)}`)
      }
    },
  }
}
