/** Lets the window add its own work to a trace, when there is one. */
import type { tracingRows } from '../../common/types/rows/tracing.ts'
import type { LaminarConfig } from '../../common/types/tracing.ts'
import type { InvokeHandlers, SendHandlers } from '../kernel/wire/ipc.ts'

export interface TracingDeps {
  /** Nothing: tracing is off. */
  laminarConfig(): LaminarConfig | null
  handleWindowEvent(name: string, payload: string): void
}

export function buildTracingRegistry(deps: Pick<TracingDeps, 'laminarConfig'>): InvokeHandlers<typeof tracingRows> {
  return { getLaminarConfig: () => deps.laminarConfig() }
}

export function buildTracingSendRegistry(
  deps: Pick<TracingDeps, 'handleWindowEvent'>,
): SendHandlers<typeof tracingRows> {
  return { laminarTelemetryEvent: (_context, name, payload) => deps.handleWindowEvent(name, payload) }
}
