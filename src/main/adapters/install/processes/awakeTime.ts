/**
 * How long a wait has lasted so far, without the hours that the computer slept meanwhile: they are no fault of whoever is
 * waited for, and Windows' clock counts them. Ask at every step of the wait, which by itself can't take longer than the
 * given time.
 */
export function measureAwakeTime(longestStepMs: number): () => number {
  let last = performance.now()
  let total = 0
  return () => {
    const now = performance.now()
    total += Math.min(now - last, longestStepMs)
    last = now
    return total
  }
}
