/**
 * Brings what the window prints to its console into the application's log: lines marked as diagnostics in full, and
 * warnings and errors up to a limit, because a page that complains in a loop would hold up this process.
 */
import type { ConsoleMessage } from '../../../shell/types.ts'
import type { AppLogger } from '../../observability/appLogger.ts'

const MAX_LINES_PER_PERIOD = 10
const PERIOD_MS = 1000

export function createConsoleRelay(
  logger: Pick<AppLogger, 'info' | 'logMessageToFile'>,
  now: () => number = () => performance.now(),
): (message: ConsoleMessage) => void {
  let periodStart = -Infinity
  let linesInPeriod = 0

  function relayProblem(message: ConsoleMessage) {
    if (now() - periodStart > PERIOD_MS) {
      periodStart = now()
      linesInPeriod = 0
    }
    linesInPeriod += 1
    if (linesInPeriod <= MAX_LINES_PER_PERIOD) {
      const { level, text, source, line } = message
      logger.logMessageToFile(`[${level}] ${text} (${source}:${line})`, 'renderer')
    } else if (linesInPeriod === MAX_LINES_PER_PERIOD + 1) {
      logger.logMessageToFile('rate limit exceeded, suppressing further messages this second', 'renderer')
    }
  }

  return (message) => {
    // The window prints every log line it receives, under its source: that echo must not come back a second time.
    if (message.text.includes('[HA-DIAG]') && !message.text.includes('[ha-diag]')) logger.info(message.text, 'ha-diag')
    if (message.level === 'warning' || message.level === 'error') relayProblem(message)
  }
}
