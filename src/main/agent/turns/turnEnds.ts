/** How other parts of the application hear how an agent's turn has ended. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { LOG_SOURCE, type AgentLog } from '../agentLog.ts'

export type AgentTurnEnd = { sessionId: string; turnId: string } & (
  | { outcome: 'completed'; reply?: string }
  | { outcome: 'cancelled' }
  | { outcome: 'failed'; error: string }
)

type Listener = (end: AgentTurnEnd) => void

export function createTurnEnds(log: AgentLog) {
  // A Set calls a function once even if it was registered twice, and either of the returned
  // removers then takes it away for both.
  const listeners = new Set<Listener>()
  return {
    onAgentTurnEnd(listener: Listener): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    reportAgentTurnEnd(end: AgentTurnEnd) {
      for (const listener of listeners) {
        // Each call is caught on its own, so a listener that throws is logged and the ones after
        // it still hear of the end.
        try {
          listener(end)
        } catch (error) {
          log.warn(`agent turn end listener failed: ${extractMessage(error)}`, LOG_SOURCE)
        }
      }
    },
  }
}
