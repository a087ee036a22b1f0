/**
 * Notices a page that hangs. Its window can't be closed then: the browser waits for the page's own word on that, and
 * leaves it to whoever steers the browser to end the waiting.
 */
import type { DevToolsSession } from '../browser/devTools.ts'

interface HangWatch {
  start(): void
  stop(): void
}

const CHECK_MS = 10_000
/** One alone may be due to a computer that slept or had no memory left. */
const MISSED_CHECKS = 3

/** `tell` is called again and again as long as the page hangs. */
export function watchForHangs(page: DevToolsSession, tell: () => void): HangWatch {
  let timer: NodeJS.Timeout | undefined

  function stop() {
    clearInterval(timer)
  }

  return {
    stop,
    start() {
      stop()
      let missed = 0
      const answered = () => {
        missed = 0
      }
      timer = setInterval(() => {
        if (missed === 0) page.send('Runtime.evaluate', { expression: '0' }).then(answered, answered)
        missed += 1
        if (missed > MISSED_CHECKS) tell()
      }, CHECK_MS).unref()
    },
  }
}
