/** The window's half of the close question, and the work that only the window knows. */
import type { CloseAnswerPayload, InFlightWorkItem } from '../../common/types/lifecycle.ts'
import type { lifecycleRows } from '../../common/types/rows/lifecycle.ts'
import type { ShellWindow } from '../../shell/types.ts'
import type { SendHandlers } from '../kernel/wire/ipc.ts'

interface LifecycleDeps {
  /** Replaces the window's last report. */
  setRendererWork(work: InFlightWorkItem[]): void
  requestClose(): void
  answerClose(payload: CloseAnswerPayload): void
  closeBridgeReady(window: ShellWindow): void
}

export function buildLifecycleSendRegistry(deps: LifecycleDeps): SendHandlers<typeof lifecycleRows> {
  return {
    'lifecycle:reportWork': (_context, work) => deps.setRendererWork(Array.isArray(work) ? work : []),
    'lifecycle:requestClose': () => deps.requestClose(),
    'lifecycle:answerClose': (_context, payload) => deps.answerClose(payload),
    'lifecycle:bridgeReady': (context) => deps.closeBridgeReady(context.sender),
  }
}
