/**
 * The frame around the installation of any backend: one record for each step, the status that the service shows
 * meanwhile, and one last record, whatever happens. What is installed, and how, is the service's own business.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { BackendStatus, SetupProgress } from '../../../common/types/services.ts'
import type { Log } from '../../observability/log.ts'
import type { ApiService } from './apiService.ts'
import { createEnhancedErrorDetails, withNextStep } from './errorDetails.ts'

/** Told before it is done, and again whenever it has got on. */
export interface InstallationStep {
  step: string
  message: string
  /** How much of it is done, from 0 to 1; unknown for most. */
  share?: number
}

const TELL_EVERY_MS = 500

/** Runs the work, and gives the newest step that it has told, twice a second. Fails as the work does. */
export async function* stepsDuring(
  work: (tell: (step: InstallationStep) => void) => Promise<void>,
): AsyncGenerator<InstallationStep> {
  let newest: InstallationStep | undefined
  const running = work((step) => (newest = step)).then(() => false)
  while (await Promise.race([running, delay(TELL_EVERY_MS, true)])) {
    if (newest) yield newest
    newest = undefined
  }
}

/** For a download: how much of it is here, in words and as a share where its size is known. */
export function downloadStep(
  step: string,
  what: string,
  received: number,
  total: number | undefined,
): InstallationStep {
  const share = total && received / total
  const text = share === undefined ? megabytes(received) : `${Math.floor(share * 100)}% of ${megabytes(total!)}`
  return { step, message: `downloading ${what}: ${text}`, ...(share !== undefined && { share }) }
}

function megabytes(bytes: number): string {
  return `${(bytes / 1024 / 1024).toFixed(0)} MB`
}

interface Installation {
  service: Pick<ApiService, 'name'> & { setStatus(status: BackendStatus): void }
  log: Log
  /** What is being installed, as a failure names it. */
  subject: string
  steps: AsyncIterable<InstallationStep>
  stopped?: AbortSignal
  /** What an installation that was stopped has left. */
  isSetUpNow(): boolean | Promise<boolean>
}

export async function* recordInstallation(installation: Installation): AsyncGenerator<SetupProgress> {
  const { service, log, subject, steps, stopped, isSetUpNow } = installation
  let step = 'start'
  const record = (status: SetupProgress['status'], debugMessage: string): SetupProgress => ({
    serviceName: service.name,
    step,
    status,
    debugMessage,
  })
  service.setStatus('installing')
  log.info('setting up service', service.name)
  try {
    for await (const { message, share, ...next } of steps) {
      step = next.step
      yield { ...record('executing', message), progress: share }
    }
  } catch (error) {
    if (stopped?.aborted) {
      service.setStatus((await isSetUpNow()) ? 'notYetStarted' : 'notInstalled')
      return yield record('failed', 'Installation stopped')
    }
    log.warn(`Set up of service failed due to ${error}`, service.name, true)
    service.setStatus('installationFailed')
    return yield {
      ...record('failed', `Failed to setup ${subject} due to ${error}`),
      errorDetails: withNextStep(createEnhancedErrorDetails(error, `${step} operation`)),
    }
  }
  service.setStatus('notYetStarted')
  step = 'end'
  yield record('success', 'service set up completely')
}
