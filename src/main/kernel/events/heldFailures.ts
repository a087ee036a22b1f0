/** Holds what the user must be told during start-up until there is a window that can show it. */
import type { CreateAppErrorInput } from '../../../common/types/errors.ts'

interface HeldFailures {
  tell(failure: CreateAppErrorInput): void
  /** The window listens: sends what was held, and from now on each failure at once. */
  release(): void
}

export function createHeldFailures(emit: (failure: CreateAppErrorInput) => void): HeldFailures {
  let held: CreateAppErrorInput[] | undefined = []
  return {
    tell(failure) {
      if (held) held.push(failure)
      else emit(failure)
    },
    release() {
      const waiting = held ?? []
      held = undefined
      for (const failure of waiting) emit(failure)
    },
  }
}
