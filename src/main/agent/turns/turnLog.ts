/** A line for each event of a turn, for whoever looks for a fault. */
import { briefly, LOG_SOURCE, type AgentLog } from '../agentLog.ts'
import type { TranslatedEvent } from './translator.ts'

export function logEvent(event: TranslatedEvent, log: AgentLog) {
  // Types without a case fall through to the empty default and leave no line in the log.
  switch (event.type) {
    case 'turn_start':
      return log.info('[pi] ── turn start ──', LOG_SOURCE)
    case 'tool_execution_start':
      return log.info(`[pi] → tool ${event.toolName}(${briefly(event.args)})`, LOG_SOURCE)
    case 'tool_execution_end': {
      const { toolName, isError, result } = event
      // A failed tool is a warning, not an error, since the turn itself may go on.
      if (isError) return log.warn(`[pi] ✗ ${toolName} error: ${briefly(result)}`, LOG_SOURCE)
      return log.info(`[pi] ← ${toolName} result: ${briefly(result)}`, LOG_SOURCE)
    }
    case 'compaction_end': {
      const { reason, result, estimatedTokensAfter } = event
      // Both figures are needed. A `tokensBefore` of 12000 and an estimate of 3000 give "12,000 →
      // 3,000 tokens". An estimate of 0 still counts, because only undefined is ruled out.
      const counts =
        result && estimatedTokensAfter !== undefined
          ? `${result.tokensBefore.toLocaleString('en-US')} → ${estimatedTokensAfter.toLocaleString('en-US')} tokens`
          : 'no token counts reported'
      return log.info(`[pi] ⧉ context compacted (${reason}): ${counts}`, LOG_SOURCE)
    }
    case 'auto_retry_start': {
      const { attempt, maxAttempts, errorMessage } = event
      return log.warn(`[pi] retry ${attempt}/${maxAttempts} after error: ${briefly(errorMessage)}`, LOG_SOURCE)
    }
    default:
  }
}
