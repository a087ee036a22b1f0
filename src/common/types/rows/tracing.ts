/** Traces of the window's own work. */
import { invoke, send, type IpcRow } from '../rows.ts'
import type { LaminarConfig } from '../tracing.ts'

export const tracingRows = {
  laminarTelemetryEvent: send<[name: string, payload: string]>(),
  getLaminarConfig: invoke<[], LaminarConfig | null>(),
} satisfies Record<string, IpcRow>
