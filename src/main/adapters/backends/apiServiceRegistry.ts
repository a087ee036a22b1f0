/**
 * Holds the backend services, and is the one place where the main process finds one by its name. Once the window has opened
 * it ends what an earlier run left behind and starts what is installed; at the end it stops whatever still owns a process.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { isOnDemandBackend } from '../../../common/lib/backends.ts'
import type { ApiServiceInformation, BackendServiceName, BackendStatus } from '../../../common/types/services.ts'
import type { Log } from '../../observability/log.ts'
import { findFreePort } from '../install/freePort.ts'
import { refuseNewBackends, runningProcesses } from '../install/processes/ownedProcesses.ts'
import { terminateProcessTree } from '../install/processes/processLifecycle.ts'
import { killStaleProcesses } from '../install/processes/staleProcesses.ts'
import type { ApiService, BackendHost } from './apiService.ts'

const SOURCE = 'apiServiceRegistry'
const INSTALLATIONS_END_MS = 5000

const statesThatMayOwnAProcess = new Set<BackendStatus>(['running', 'starting', 'stopping', 'failed'])

/** How one service is built, and the ports it may get. */
export interface ServiceRecipe {
  ports: [first: number, last: number]
  /** Whether this computer can have it; elsewhere it isn't built, and nothing of it is seen. */
  isOffered?(host: BackendHost): boolean
  build(port: number, host: BackendHost): ApiService
}

/** What the registry does to processes; tests replace it. */
export interface RegistryEffects {
  findFreePort: typeof findFreePort
  killStaleProcesses: typeof killStaleProcesses
  refuseNewBackends: typeof refuseNewBackends
  runningProcesses: typeof runningProcesses
}

const realEffects: RegistryEffects = { findFreePort, killStaleProcesses, refuseNewBackends, runningProcesses }

export class ApiServiceRegistryImpl {
  readonly #services: ApiService[] = []
  readonly #log: Log
  readonly #effects: RegistryEffects
  #disabledBackends: BackendServiceName[] = []
  readonly #closing = new AbortController()
  #leftoversEnd: Promise<void> | undefined
  /** What is left behind can be told only by all services together. */
  #allBuilt: Promise<unknown> = Promise.resolve()

  constructor(log: Log, effects = realEffects) {
    this.#log = log
    this.#effects = effects
  }

  /** One after another: a port is free only until the next service has got it. */
  async build(recipes: ServiceRecipe[], application: Omit<BackendHost, 'leftoversGone'>): Promise<void> {
    const host = { ...application, leftoversGone: () => this.leftoversGone() }
    const offered = recipes.filter(({ isOffered }) => isOffered?.(host) ?? true)
    const built = Promise.withResolvers<void>()
    this.#allBuilt = built.promise
    try {
      for (const { ports, build } of offered) this.register(build(await this.#effects.findFreePort(...ports), host))
    } finally {
      built.resolve()
    }
    this.setDisabledBackends(host.settings.disabledBackends)
  }

  register(service: ApiService): void {
    if (!this.#services.includes(service)) this.#services.push(service)
  }

  getRegistered(): ApiService[] {
    return [...this.#services]
  }

  getRequired(): ApiService[] {
    const required = this.#services.filter(({ name }) => name === 'ai-backend')
    if (required.length !== 1) throw new Error("Required Service 'ai-backend' not yet registered")
    return required
  }

  getService(name: string): ApiService | undefined {
    return this.#services.find((service) => service.name === name)
  }

  getServiceInformation(): ApiServiceInformation[] {
    return this.#services.map((service) => service.get_info())
  }

  setDisabledBackends(names: BackendServiceName[]): void {
    this.#disabledBackends = names
  }

  /** Fires when the application ends: an installation stops then. */
  get closing(): AbortSignal {
    return this.#closing.signal
  }

  /** The first call has the work done, so that the window opens without it. */
  leftoversGone(): Promise<void> {
    return (this.#leftoversEnd ??= this.#allBuilt.then(() => this.reapOrphansFromPreviousSession()))
  }

  /** Spares what this run has started, so it may run at any time. */
  async reapOrphansFromPreviousSession(): Promise<void> {
    const groups = this.#services
      .map((service) => ({ name: service.name, label: 'orphan', signatures: service.orphanSignatures?.() ?? [] }))
      .filter(({ signatures }) => signatures.length > 0)
    const excludePids = this.#services.flatMap((service) => service.ownedPids?.() ?? [])
    await this.#effects.killStaleProcesses(groups, { log: this.#log, excludePids })
  }

  /**
   * Settles when the starts are launched, not when they have ended. Each begins as soon as its service is known to be there: an
   * engine for speech may take half a minute to say so.
   */
  async startAllSetUpServices(): Promise<void> {
    await this.leftoversGone()
    const begun = await Promise.all(
      this.#services.map(async (service) => {
        if (!(await isProvisioned(service)) || this.#isKeptFromStart(service)) return []
        this.#begin(service)
        return service.name
      }),
    )
    const names = (isOnDemand: boolean) => begun.flat().filter((name) => isOnDemandBackend(name) === isOnDemand)
    if (names(true).length > 0)
      this.#info(`Not auto-starting on-demand backend(s) (started when requested): ${names(true).join(', ')}`)
    this.#info(
      names(false).length > 0
        ? `Starting ${names(false).length} backend service(s) automatically: ${names(false).join(', ')}`
        : 'No services are set up to auto-start',
    )
  }

  #isKeptFromStart({ name, setUpInProgress, currentStatus }: ApiService): boolean {
    const obstacle = this.#disabledBackends.includes(name)
      ? 'disabled by the user'
      : setUpInProgress
        ? 'an installation is in progress'
        : currentStatus === 'stopped'
          ? 'stopped by the user'
          : undefined
    if (obstacle) this.#info(`Not auto-starting ${name}: ${obstacle}`)
    return obstacle !== undefined
  }

  /** Never fails. */
  #begin(service: ApiService): void {
    const [work, what] = isOnDemandBackend(service.name)
      ? [service.detectDevices(), 'detect devices for']
      : [this.#startAutomatically(service), 'start service']
    work.catch((error: unknown) => this.#error(`Failed to ${what} ${service.name}: ${error}`))
  }

  async #startAutomatically(service: ApiService): Promise<void> {
    await service.detectDevices()
    await delay(100)
    // Asking for the devices can take a minute, in which the user switches it off or stops it.
    if (this.closing.aborted || this.#isKeptFromStart(service)) return
    this.#info(`Service ${service.name} started with status: ${await service.start()}`)
  }

  /**
   * For the shutdown: nothing can be started from here on. A service is stopped when it may own a process by its
   * status or does by its own account, and what nobody stopped is ended at last.
   */
  async stopAllServices(): Promise<{ serviceName: BackendServiceName; state: BackendStatus }[]> {
    this.#info('stopping all running services')
    this.#closing.abort(new Error('The application is closing'))
    this.#effects.refuseNewBackends()
    const mayOwnAProcess = (service: ApiService) =>
      statesThatMayOwnAProcess.has(service.currentStatus) || (service.ownedPids?.() ?? []).length > 0
    const states = await Promise.all(
      this.#services.filter(mayOwnAProcess).map(async (service) => {
        try {
          const state = await service.stop()
          this.#info(`service ${service.name} now in state ${state}`)
          return { serviceName: service.name, state }
        } catch (error) {
          this.#error(`Failed to stop service ${service.name} due to ${error}`)
          return { serviceName: service.name, state: 'failed' as const }
        }
      }),
    )
    await this.#installationsEnded()
    await Promise.all(
      this.#effects
        .runningProcesses()
        .map(({ child, owner }) => terminateProcessTree(child, { name: owner, log: this.#log })),
    )
    return states
  }

  /** What a stopped one puts back is needed after the next start. */
  async #installationsEnded(): Promise<void> {
    const giveUpAt = performance.now() + INSTALLATIONS_END_MS
    while (this.#services.some(({ setUpInProgress }) => setUpInProgress) && performance.now() < giveUpAt)
      await delay(20)
  }

  #info(message: string): void {
    this.#log.info(message, SOURCE)
  }

  #error(message: string): void {
    this.#log.error(message, SOURCE, true)
  }
}

/** Asked, not read: some services know it only a moment after they were built. */
async function isProvisioned(service: ApiService): Promise<boolean> {
  // An installation is changing just what would be looked at.
  if (service.setUpInProgress) return service.isSetUp
  try {
    return await (service.serviceIsSetUp?.() ?? service.isSetUp)
  } catch {
    return false
  }
}
