/** Lets the window add its own work to a trace, when there is one. */
import type { LaminarConfig } from '../../common/types/tracing.ts'
import type { InvokeHandlerMap, SendHandlerMap } from '../kernel/wire/ipc.ts'

export interface TracingDeps {
  /** Nothing: tracing is off. */
  laminarConfig(): LaminarConfig | null
  handleWindowEvent(name: string, payload: string): void
}

export function buildTracingRegistry(deps: Pick<TracingDeps, 'laminarConfig'>): InvokeHandlerMap<'getLaminarConfig'> {
  return { getLaminarConfig: () => deps.laminarConfig() }
}

export function buildTracingSendRegistry(
  deps: Pick<TracingDeps, 'handleWindowEvent'>,
): SendHandlerMap<'laminarTelemetryEvent'> {
  return { laminarTelemetryEvent: (_context, name, payload) => deps.handleWindowEvent(name, payload) }
}
