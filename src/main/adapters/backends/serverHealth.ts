/** Waits for a Python server to answer its health address for the first time. */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { hasEnded } from '../../kernel/processes/processTree.ts'
import type { Log } from '../../observability/log.ts'
import { measureAwakeTime } from '../install/processes/awakeTime.ts'
import { outputRead, probeHealth } from '../install/processes/processLifecycle.ts'

export interface HealthPolling {
  everyMs: number
  /** For one request: a server that accepts it and never answers must not hold up the rest. */
  requestMs: number
  forMs: number
}

interface HealthWait {
  name: string
  url: string
  polling: HealthPolling
  log: Log
  cancelled: AbortSignal
}

/** False when the process ends or the time is over; fails only when it is cancelled. */
export async function becomesHealthy(
  child: ChildProcess,
  { name, url, polling, log, cancelled }: HealthWait,
): Promise<boolean> {
  const { everyMs, requestMs, forMs } = polling
  const elapsed = measureAwakeTime(everyMs + requestMs)
  const ended = hasEnded(child) ? Promise.resolve() : once(child, 'exit').catch(() => undefined)
  while (elapsed() < forMs) {
    const status = await Promise.race([probeHealth(url, requestMs, cancelled), ended])
    cancelled.throwIfAborted()
    if (hasEnded(child)) {
      log.error(`Process for ${name} exited early during startup`, name)
      await outputRead(child)
      return false
    }
    if (status === 200) {
      const seconds = (elapsed() / 1000).toFixed(1)
      log.info(`${name} server startup complete after ${seconds} seconds`, name)
      return true
    }
    await Promise.race([delay(everyMs, undefined, { signal: cancelled }).catch(() => undefined), ended])
  }
  log.warn(`Server ${name} did not return healthy response within ${forMs / 1000} seconds`, name)
  return false
}
