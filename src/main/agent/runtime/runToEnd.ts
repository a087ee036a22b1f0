/**
 * The runtime's own `prompt` returns too early: events may still be queued, and the conversation may be compacted, tried
 * again or taken up by itself later. A prompt sent meanwhile would start a second loop.
 */
import type { AgentSession } from '@mariozechner/pi-coding-agent'

/** The runtime goes on a tenth of a second after it has compacted, unless it finds that it can't, and says nothing. */
const GOES_ON_WITHIN_MS = 2000

export type RunToEnd = (start: () => Promise<unknown>) => Promise<void>

/** One per session, made before its first prompt. */
export function createRunToEnd(session: AgentSession): RunToEnd {
  let loopsEnded = 0
  let endsTold = 0
  let isCompacting = false
  let goesOn = false
  let continuation: NodeJS.Timeout | undefined
  let wake = () => {}

  session.agent.subscribe((event) => {
    if (event.type === 'agent_end') loopsEnded += 1
  })
  session.subscribe((event) => {
    switch (event.type) {
      case 'agent_start':
        clearTimeout(continuation)
        goesOn = false
        break
      case 'auto_retry_end':
        goesOn = false
        break
      case 'auto_retry_start':
        goesOn = true
        break
      case 'agent_end':
        endsTold += 1
        break
      case 'compaction_start':
        isCompacting = true
        break
      case 'compaction_end':
        isCompacting = false
        goesOn = event.willRetry
        if (goesOn) continuation = setTimeout(giveUpContinuation, GOES_ON_WITHIN_MS).unref()
        break
      default:
    }
    setImmediate(() => wake())
  })

  function giveUpContinuation() {
    if (!session.isStreaming) goesOn = false
    wake()
  }

  const isBusy = () => endsTold < loopsEnded || isCompacting || goesOn || session.isStreaming

  return async function runToEnd(start) {
    await start()
    await new Promise(setImmediate)
    while (isBusy()) {
      await new Promise<void>((resolve) => {
        wake = resolve
      })
    }
  }
}
