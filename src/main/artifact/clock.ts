/** Time as media runs use it; tests hold it still. */
import { setTimeout as delay } from 'node:timers/promises'

export interface Clock {
  /** Milliseconds since some moment. */
  now(): number
  /** Fails when the signal fires. */
  sleep(ms: number, signal?: AbortSignal): Promise<void>
}

export const realClock: Clock = {
  now: () => performance.now(),
  sleep: (ms, signal) => delay(ms, undefined, { signal }),
}

/** Does the work after this time, unless the returned function was called before. */
export function later({ sleep }: Pick<Clock, 'sleep'>, ms: number, work: () => void): () => void {
  const stop = new AbortController()
  sleep(ms, stop.signal).then(work, () => {})
  return () => stop.abort()
}
