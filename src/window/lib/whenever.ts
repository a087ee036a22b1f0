import { watch } from 'vue'

/** Runs once: now, or as soon as the condition holds. */
export function whenever(condition: () => boolean, run: () => void): void {
  if (condition()) return run()
  const stop = watch(condition, (holds) => {
    if (!holds) return
    stop()
    run()
  })
}

/** Fulfilled once the condition holds. */
export function until(condition: () => boolean): Promise<void> {
  return new Promise((resolve) => whenever(condition, resolve))
}
