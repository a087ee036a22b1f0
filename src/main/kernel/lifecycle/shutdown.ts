/**
 * The one teardown that every way out of the application goes through. Child processes don't end with this process by
 * themselves: reaching their steps is what stops them. A step that hangs can't keep the user waiting: the teardown
 * gives up after its bound, and the process exits.
 */
import { appLoggerInstance } from '../../observability/appLogger.ts'
import type { Log } from '../../observability/log.ts'

/** Why the application ends: the user's choice, the end of the operating system's session, or a process signal. */
export type ShutdownCause = 'quit' | 'session-end' | 'signal'

interface ShutdownStep {
  name: string
  run(cause: ShutdownCause): unknown
}

export interface ShutdownController {
  /** Steps run in the order of their registration. */
  register(step: ShutdownStep): void
  /** The first call runs the steps; every later one joins it. The answer never rejects. */
  shutdown(cause: ShutdownCause, timeoutMs?: number): Promise<void>
  /** True from the first call of `shutdown` on, also afterwards. */
  isShuttingDown(): boolean
}

const LOG_SOURCE = 'shutdown'
const DEFAULT_TIMEOUT_MS = 15_000

export function createShutdown(logger: Pick<Log, 'info' | 'warn'> = appLoggerInstance): ShutdownController {
  const steps: ShutdownStep[] = []
  let teardown: Promise<void> | undefined

  async function runSteps(cause: ShutdownCause) {
    for (const step of steps) {
      const startedAt = performance.now()
      try {
        await step.run(cause)
        logger.info(`${step.name} stopped in ${elapsedSince(startedAt)}ms`, LOG_SOURCE)
      } catch (error) {
        logger.warn(`${step.name} failed to stop: ${error}`, LOG_SOURCE)
      }
    }
  }

  async function tearDown(cause: ShutdownCause, timeoutMs: number) {
    const startedAt = performance.now()
    const { promise: timeout, resolve: giveUp } = Promise.withResolvers<void>()
    const timer = setTimeout(() => {
      logger.warn(`Teardown still running after ${timeoutMs}ms; quitting anyway`, LOG_SOURCE)
      giveUp()
    }, timeoutMs)
    await Promise.race([runSteps(cause), timeout])
    clearTimeout(timer)
    logger.info(`Teardown finished in ${elapsedSince(startedAt)}ms`, LOG_SOURCE)
  }

  return {
    register: (step) => void steps.push(step),
    // The steps start only once `teardown` is set: the first of them may already ask, or call back.
    shutdown: (cause, timeoutMs = DEFAULT_TIMEOUT_MS) =>
      (teardown ??= Promise.resolve().then(() => tearDown(cause, timeoutMs))),
    isShuttingDown: () => teardown !== undefined,
  }
}

function elapsedSince(start: number): number {
  return Math.round(performance.now() - start)
}

export const appShutdown = createShutdown()
