/**
 * The rows through which the window lists, installs, starts and configures the backend services. The service registry
 * exists only once the window does, so every row has an answer for the time before.
 */
import type { servicesRows } from '../../common/types/rows/services.ts'
import type {
  BackendServiceName,
  BackendVersionWire,
  InferenceDevice,
  ServiceSettings,
  SetupProgress,
} from '../../common/types/services.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { RequestContext } from '../../shell/types.ts'
import type { ApiService } from '../adapters/backends/apiService.ts'
import { adviceFromError } from '../adapters/backends/applicationControl.ts'
import type { Backends } from '../adapters/backends/backends.ts'
import type { Chat } from '../chat/chat.ts'
import { ipcErrorText, ipcFail, typedSend, type InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'

export interface ServicesDeps
  extends Pick<Backends, 'services' | 'listServices'>, Pick<Chat, 'ensureChatBackendReady'> {
  /**
   * Must be the live record: `keepDevice` writes into it and `ownersChanges` reads it at each
   * call.
   */
  settings: LocalSettings
  /** Whether Shared Use locks the settings. */
  isLocked(): boolean
  /**
   * Called after `settings` has been changed in place, so it takes no changes of its own.
   */
  persistSettings(): void
  resolveBackendVersion(name: BackendServiceName): Promise<BackendVersionWire | undefined>
  getGitHubRepoUrl(): string
  /**
   * Also what a locked station falls back to where the owner has set no flags.
   */
  defaultParameters: { comfyUi: string; llamaCpp: string }
  log: Log
}

const SOURCE = 'host-backend'

export function buildServicesRegistry(deps: ServicesDeps): InvokeHandlers<typeof servicesRows> {
  const { services, settings, log } = deps
  const warn = (message: string) => log.warn(message, SOURCE)
  /** Those that run; to stop such a service is to stop its installation. */
  const installations = new Map<ApiService, { stop: AbortController; ended: Promise<void> }>()

  /** The named service; a call that comes too early or names none is only logged. */
  function find(name: string, early: string, unknown: string): ApiService | undefined {
    // Asked anew at each call, because the rows are built before the registry exists.
    const registry = services()
    if (!registry) return void warn(`received ${early} too early during zmbx startup`)
    const service = registry.getService(name)
    if (!service) warn(`Tried to ${unknown} service ${name} which is not known`)
    return service
  }

  /** Kept before the service is told, so that the next start of the application restores it. */
  function keepDevice(key: string, deviceId: string, devices: InferenceDevice[] = []): void {
    // With devices '0' (UUID 'u') and '1' (no UUID), choosing '0' keeps both values, and choosing
    // '1' then keeps the id and deletes 'u'. An id that isn't in the list is kept without a UUID
    // as well.
    const uuid = devices.find(({ id }) => id === deviceId)?.uuid
    settings.lastSelectedDevicePerBackend[key] = deviceId
    if (uuid) settings.lastSelectedDeviceUuidPerBackend[key] = uuid
    else delete settings.lastSelectedDeviceUuidPerBackend[key]
    deps.persistSettings()
  }

  /** An engine's flags can open every file and run programs, so at a locked station those count that the owner has set. */
  function ownersChanges({ serviceName, llamaCppBuildVariant }: ServiceSettings): ServiceSettings {
    // The result is built field by field and not spread from the request, so whatever else the
    // window sent, such as a version, is dropped. Because of `??`, an empty string set by the
    // owner counts as a choice and doesn't fall back to the defaults.
    const { comfyUiParameters, llamaCppParameters, karvexKvCacheU4 } = settings
    return {
      serviceName,
      comfyUiParameters: comfyUiParameters ?? deps.defaultParameters.comfyUi,
      // The partner's build has its flags in a file, which the service names.
      llamaCppParameters:
        llamaCppParameters ?? (llamaCppBuildVariant === 'ssd-offload' ? '' : deps.defaultParameters.llamaCpp),
      llamaCppBuildVariant,
      ksrvKvCachePrecision: karvexKvCacheU4 ? 'u4' : '',
    }
  }

  return {
    getServices: () => deps.listServices(),
    // Goes past `find`, so a missing registry, service or token gives an empty string without a
    // log line.
    getBackendAuthToken: (_, name) => services()?.getService(name)?.getLoopbackAuthToken?.() ?? '',
    startService: async (_, name) => (await find(name, 'start signal', 'start')?.start()) ?? 'failed',
    stopService: async (_, name) => {
      const service = find(name, 'stop signal', 'stop')
      const installation = service && installations.get(service)
      // With no installation under way this is an ordinary stop; a service that wasn't found gives
      // 'failed'.
      if (!installation) return (await service?.stop()) ?? 'failed'
      // The abort is only a signal. Waiting for `ended` lets the installation finish its clean-up,
      // so the status returned is the one it leaves behind.
      installation.stop.abort()
      await installation.ended
      return service.currentStatus
    },
    setUpService: async (context, name) => {
      const service = find(name, 'setup signal', 'set up')
      if (!service) return
      // There is no await between this check and the line in `setUp` that sets the flag, so two
      // requests can't both get through.
      if (service.setUpInProgress)
        return warn(`Ignoring set up request for ${name}: an installation is already in progress`)
      const stop = new AbortController()
      // Either source ends the installation: a stop request for this service, or the registry
      // closing with the application.
      const stopped = AbortSignal.any([stop.signal, services()!.closing])
      // The `finally` callback runs in a later microtask, so the entry is deleted after the next
      // line has added it, even when the installation ends at once.
      const ended = setUp(service, context, log, stopped).finally(() => installations.delete(service))
      installations.set(service, { stop, ended })
      await ended
    },
    uninstall: async (_, name) => find(name, 'uninstall', 'uninstall')?.uninstall(),
    updateServiceSettings: async (_, changes: ServiceSettings) =>
      find(changes.serviceName, 'updateServiceSettings', 'update settings for')?.updateSettings(
        deps.isLocked() ? ownersChanges(changes) : changes,
      ),
    detectDevices: async (_, name) => find(name, 'detectDevices', 'detectDevices for')?.detectDevices(),
    selectDevice: async (_, name, deviceId) => {
      log.info('selecting device', SOURCE)
      const service = find(name, 'selectDevice', 'selectDevice for')
      if (!service) return
      // Comes before the service's own call, so the choice stays saved even if that call fails.
      keepDevice(name, deviceId, service.devices)
      await service.selectDevice(deviceId)
    },
    selectSttDevice: async (_, name, deviceId) => {
      log.info('selecting STT device', SOURCE)
      const service = find(name, 'selectSttDevice', 'selectSttDevice for')
      if (!service) return
      // Checked before `keepDevice`, so no device is saved for a service that can't use it.
      if (!service.selectSttDevice) return warn(`Service ${name} does not support selectSttDevice`)
      // The suffix keeps this choice apart from the service's main device, which is stored under
      // the bare name.
      keepDevice(`${name}:stt`, deviceId, service.sttDevices)
      await service.selectSttDevice(deviceId)
    },
    ensureBackendReadiness: async (
      _,
      serviceName,
      llmModelName,
      embeddingModelName,
      contextSize,
      modelArgs,
      skipGpuAdmission,
      options,
    ) => {
      // Checks only that the registry exists. An unknown name isn't caught here but goes on to
      // `ensureChatBackendReady`.
      if (!services()) {
        warn('received ensureBackendReadiness too early during zmbx startup')
        return { success: false, error: 'Service registry not ready' }
      }
      try {
        const args = { serviceName, llmModelName, embeddingModelName, contextSize, modelArgs }
        // Only a real `true` skips the admission; a missing or merely truthy value doesn't.
        await deps.ensureChatBackendReady(args, {
          skipGpuAdmission: skipGpuAdmission === true,
          remember: options?.remember,
        })
        // Read after the load, so the window gets the service's state as the load left it.
        return { success: true, service: services()?.getService(serviceName)?.get_info() }
      } catch (error) {
        log.error(`Failed to ensure backend readiness for ${serviceName}: ${ipcErrorText(error)}`, SOURCE)
        return ipcFail(error)
      }
    },
    resolveBackendVersion: (_, name) => deps.resolveBackendVersion(name),
    getInstalledBackendVersion: async (_, name) => {
      if (!services()) return void warn('Service registry not ready')
      try {
        // The `await` keeps a rejected promise inside this `try`. The window then gets undefined,
        // the same answer as for an unknown service or one that can't tell its version.
        return await services()?.getService(name)?.getInstalledVersion?.()
      } catch (error) {
        log.error(`Failed to get installed version for ${name}: ${ipcErrorText(error)}`, SOURCE)
      }
    },
    getGitHubRepoUrl: () => deps.getGitHubRepoUrl(),
    getComfyUiDefaultParameters: () => deps.defaultParameters.comfyUi,
    getLlamaCppDefaultParameters: () => deps.defaultParameters.llamaCpp,
  }
}

/**
 * Runs one installation and pushes its progress to the window that asked. The window keeps its controls locked until a
 * last record comes, so an installation that throws gets one here.
 */
async function setUp(service: ApiService, { sender }: RequestContext, log: Log, stopped: AbortSignal): Promise<void> {
  const { name } = service
  const push = (progress: SetupProgress) => {
    // The window can go away during an installation. Its records are then dropped, but the
    // installation runs on.
    if (!sender.destroyed) typedSend(sender, 'serviceSetUpProgress', progress)
  }
  service.setUpInProgress = true
  try {
    // `set_up` is called inside the `try`, so an error thrown before the first record is handled
    // like a later one.
    for await (const progress of service.set_up(stopped)) {
      push(progress)
      if (progress.status === 'executing') continue
      log.info(`Received terminal progress update for set up request for ${name}`, SOURCE)
      // Leaving the loop also closes the generator, so its own `finally` blocks run and later
      // records are never asked for.
      break
    }
  } catch (error) {
    const message = ipcErrorText(error)
    log.error(`Set up for ${name} threw without a terminal progress update: ${message}`, SOURCE)
    // The message appears twice, in the debug text and as `stderr`. The advice can add a hint: 'os
    // error 4551' brings one that mentions Smart App Control.
    push({
      serviceName: name,
      step: 'setup failed',
      status: 'failed',
      debugMessage: `Installation aborted: ${message}`,
      errorDetails: { stderr: message, timestamp: new Date().toISOString(), ...adviceFromError(error) },
    })
  } finally {
    // Cleared however the installation ended, as `setUpService` would otherwise refuse every later
    // request for this service.
    service.setUpInProgress = false
  }
}
