/** The backend services of this installation: how they start together, make room for each other, and end. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { HUB_SERVICES } from '../../../common/lib/backends.ts'
import { LOCAL_LLM_SERVICES } from '../../../common/lib/chat/localServices.ts'
import type { RequiredModel } from '../../../common/types/preset.ts'
import type { IpcOkWith } from '../../../common/types/rows.ts'
import type { EventBus } from '../../kernel/events/eventBus.ts'
import { isSharedAllUsersInstall, packagedResourcesRoot } from '../../kernel/resources/resourcesRoot.ts'
import { appLoggerInstance as log } from '../../observability/appLogger.ts'
import { refuseNewBackends } from '../install/processes/ownedProcesses.ts'
import type { ApiService, BackendHost } from './apiService.ts'
import { ApiServiceRegistryImpl, type RegistryEffects, type ServiceRecipe } from './apiServiceRegistry.ts'
import { ComfyUiBackendService } from './comfyUi/comfyUiBackendService.ts'
import { createLlmServerLookups } from './llmServerSnapshot.ts'
import { SdCppBackendService } from './sdCpp/sdCppBackendService.ts'
import { serviceRecipes } from './services.ts'

interface BackendsDeps extends Pick<
  BackendHost,
  'settings' | 'persistSettings' | 'versions' | 'betweenTurns' | 'modelFolder' | 'mediaDir' | 'windowOrigin' | 'askUser'
> {
  events: Pick<EventBus, 'emitServiceUpdate' | 'tellWindow'>
  recipes?: ServiceRecipe[]
  effects?: RegistryEffects
}

export type Backends = ReturnType<typeof createBackends>

export function createBackends({ events, recipes = serviceRecipes, effects, ...host }: BackendsDeps) {
  const { settings } = host
  const registry = new ApiServiceRegistryImpl(log, effects)
  let isFinished = false
  /** The finished registry; look a service up in it at every use. */
  const services = () => (isFinished ? registry : undefined)
  const service = (id: string) => services()?.getService(id)

  return {
    services,
    service,
    ...createLlmServerLookups((name) => registry.getService(name)),
    comfyUi() {
      const comfyUi = service('comfyui-backend')
      return comfyUi instanceof ComfyUiBackendService ? comfyUi : undefined
    },
    /** The partner's server for pictures, which some workflows use. */
    async ensureKsrvImageReady(
      modelId: string,
      keepModelsLoaded: boolean,
      resolution: string,
    ): Promise<IpcOkWith<{ url: string }>> {
      const karvex = service('karvex-backend')
      if (!karvex?.startImageServer) return { success: false, error: 'Image server not supported by this backend' }
      try {
        await karvex.startImageServer(modelId, keepModelsLoaded, resolution)
      } catch (error) {
        return { success: false, error: extractMessage(error) }
      }
      const url = karvex.getImageServerUrl?.()
      return url ? { success: true, url } : { success: false, error: 'Image server started but URL not available' }
    },
    /** Another partner's, which other workflows use. */
    async ensureSdCppImageReady(requiredModels: RequiredModel[]): Promise<IpcOkWith<{ url: string }>> {
      const sdCpp = service('sdcpp-backend')
      if (!(sdCpp instanceof SdCppBackendService))
        return { success: false, error: 'sd.cpp with Trevane Solvane Nimbrel is not available' }
      try {
        return { success: true, url: await sdCpp.startForPreset(requiredModels) }
      } catch (error) {
        return { success: false, error: extractMessage(error) }
      }
    },
    /** Also those of a registry that still lacks its later services. */
    listServices: () => registry.getServiceInformation(),

    /** Before the window's document loads: its stores ask for services as soon as they live. */
    async start() {
      const root = packagedResourcesRoot()
      await registry.build(recipes, {
        installRoot: root,
        toolsDir: root,
        isSharedInstall: isSharedAllUsersInstall,
        publish: events.emitServiceUpdate,
        warnUser: (message) => events.tellWindow('show-toast', { type: 'warning', message }),
        log,
        ...host,
      })
      isFinished = true
    },

    /** Each goes on by itself; the registry logs what fails. */
    startServices() {
      void services()?.startAllSetUpServices()
    },

    /** Goes back to the devices that the settings name, after a visitor has used others. */
    restoreDevices() {
      for (const [key, device] of Object.entries(settings.lastSelectedDevicePerBackend)) {
        const [name = '', isForSpeech] = key.split(':')
        const backend = service(name)
        const change = isForSpeech ? backend?.selectSttDevice?.(device) : backend?.selectDevice(device)
        change?.catch((error: unknown) => log.warn(`Could not go back to ${key}: ${extractMessage(error)}`, name))
      }
    },

    /** Starts the services anew that download models: the hub has another address now. Nobody waits for them. */
    restartHubServices() {
      for (const name of HUB_SERVICES) {
        const backend = service(name)
        if (backend?.currentStatus !== 'running' && backend?.currentStatus !== 'starting') continue
        backend
          .stop()
          .then(() => backend.start())
          .catch((error: unknown) => log.warn(`Could not start again: ${extractMessage(error)}`, name))
      }
    },

    /** An application that ends while it starts has no services yet, and gets none. */
    async stop() {
      refuseNewBackends()
      await registry.stopAllServices()
    },

    /** Gives the GPU to a media run: ends also a model that still loads, and one that only makes embeddings. Never fails. */
    async stopChatServicesForMedia() {
      for (const name of Object.values(LOCAL_LLM_SERVICES)) await endChatServers(service(name))
    },
  }
}

/**
 * A service that says it isn't running may have servers all the same: one of embeddings, or one that loads and has no process
 * yet.
 */
export async function endChatServers(
  service: Pick<ApiService, 'name' | 'currentStatus' | 'ownedPids' | 'stopChatServers' | 'stop'> | undefined,
): Promise<void> {
  if (!service) return
  const mayServe = service.stopChatServers || service.currentStatus === 'running' || service.ownedPids?.().length
  try {
    if (mayServe) await (service.stopChatServers?.() ?? service.stop())
  } catch (error) {
    log.warn(`Failed to stop ${service.name} before media: ${error}`, 'host-backend')
  }
}
