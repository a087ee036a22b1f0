/** Time for tests: it stands still until the test lets it pass, and then rings one timer after the other. */
interface Timer {
  at: number
  ring(): void
}

export type TestClock = ReturnType<typeof createTestClock>

export function createTestClock() {
  const timers: Timer[] = []
  let now = 0

  function sleep(ms: number, signal?: AbortSignal): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    if (signal?.aborted) reject(new Error('stopped'))
    else {
      const stop = () => {
        timers.splice(timers.indexOf(timer), 1)
        reject(new Error('stopped'))
      }
      const timer = {
        at: now + ms,
        ring: () => {
          signal?.removeEventListener('abort', stop)
          resolve()
        },
      }
      signal?.addEventListener('abort', stop)
      timers.push(timer)
    }
    return promise
  }

  /** Lets everything run that waits for nothing but the event loop. */
  async function settle() {
    await new Promise(setImmediate)
  }

  /** `afterEach` is called whenever a timer has rung and everything has settled. */
  async function pass(ms: number, afterEach: () => void = () => {}) {
    const end = now + ms
    await settle()
    for (let next = firstUntil(end); next; next = firstUntil(end)) {
      timers.splice(timers.indexOf(next), 1)
      now = next.at
      next.ring()
      await settle()
      afterEach()
    }
    now = end
  }

  function firstUntil(end: number): Timer | undefined {
    return timers.reduce<Timer | undefined>(
      (first, timer) => (timer.at <= end && (!first || timer.at < first.at) ? timer : first),
      undefined,
    )
  }

  return { sleep, settle, pass, now: () => now }
}
