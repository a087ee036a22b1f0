/** What the drafts of messengers have in common. */

/** Telegram takes about one message a second in a chat, and Slack doesn't take more. */
export const DRAFT_THROTTLE_MS = 800
/** Telegram forgets a draft after 30 seconds. */
export const DRAFT_KEEPALIVE_MS = 25_000

const SPINNER = '⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏'

/** Added to a text that is sent again, so that the channel sees something new. */
export function createSpinner(): () => string {
  let turns = 0
  return () => SPINNER.charAt(turns++ % SPINNER.length)
}

/** Runs `work` once, some time after the first of any number of calls. */
export function createThrottle(delay: number, work: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    schedule() {
      timer ??= setTimeout(() => {
        timer = undefined
        work()
      }, delay)
    },
    clear() {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
