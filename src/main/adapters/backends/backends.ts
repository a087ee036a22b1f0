/** The backend services of this installation: how they start together, make room for each other, and end. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { LOCAL_LLM_SERVICES } from '../../../common/lib/chat/localServices.ts'
import { HUB_SERVICES } from '../../../common/lib/models/hubServices.ts'
import type { RequiredModel } from '../../../common/types/preset.ts'
import type { IpcOkWith } from '../../../common/types/rows.ts'
import type { LocalSettings } from '../../../common/types/settings.ts'
import { emitServiceUpdate, getKernelEventWindow } from '../../kernel/events/eventBus.ts'
import { isSharedAllUsersInstall, packagedResourcesRoot } from '../../kernel/resources/resourcesRoot.ts'
import { typedSend } from '../../kernel/wire/ipc.ts'
import { appLoggerInstance as log } from '../../observability/appLogger.ts'
import { registerSettingsPersist } from '../hardware/defaultDeviceSelection.ts'
import { refuseNewBackends } from '../install/processes/ownedProcesses.ts'
import type { ApiService, BackendHost } from './apiService.ts'
import { peekApiServiceRegistry, zembrixApiServiceRegistry, type ApiServiceRegistryImpl } from './apiServiceRegistry.ts'
import { ComfyUiBackendService } from './comfyUi/comfyUiBackendService.ts'
import { SdCppBackendService } from './sdCpp/sdCppBackendService.ts'
import { serviceRecipes } from './services.ts'

export interface BackendsOptions extends Pick<
  BackendHost,
  'betweenTurns' | 'modelFolder' | 'mediaDir' | 'windowOrigin' | 'askUser'
> {
  /** The live record. */
  settings: LocalSettings
  persistSettings(): void
}

export function createBackends({ settings, persistSettings, ...host }: BackendsOptions) {
  let finished: ApiServiceRegistryImpl | undefined
  /** The finished registry; look a service up in it at every use. */
  const services = () => finished

  return {
    services,
    service: (id: string) => finished?.getService(id),
    comfyUi() {
      const service = finished?.getService('comfyui-backend')
      return service instanceof ComfyUiBackendService ? service : undefined
    },
    /** The partner's server for pictures, which some workflows use. */
    async ensureKsrvImageReady(
      modelId: string,
      keepModelsLoaded: boolean,
      resolution: string,
    ): Promise<IpcOkWith<{ url: string }>> {
      const service = finished?.getService('karvex-backend')
      if (!service?.startImageServer) return { success: false, error: 'Image server not supported by this backend' }
      try {
        await service.startImageServer(modelId, keepModelsLoaded, resolution)
      } catch (error) {
        return { success: false, error: extractMessage(error) }
      }
      const url = service.getImageServerUrl?.()
      return url ? { success: true, url } : { success: false, error: 'Image server started but URL not available' }
    },
    /** Another partner's, which other workflows use. */
    async ensureSdCppImageReady(
      requiredModels: RequiredModel[],
      onProgress: () => void,
    ): Promise<IpcOkWith<{ url: string }>> {
      const service = finished?.getService('sdcpp-backend')
      if (!(service instanceof SdCppBackendService))
        return { success: false, error: 'sd.cpp with Trevane Solvane Nimbrel is not available' }
      try {
        return { success: true, url: await service.startForPreset(requiredModels, onProgress) }
      } catch (error) {
        return { success: false, error: extractMessage(error) }
      }
    },
    unfinishedServices: peekApiServiceRegistry,

    /** Before the window's document loads: its stores ask for services as soon as they live. */
    async start() {
      const root = packagedResourcesRoot()
      registerSettingsPersist(persistSettings)
      finished = await zembrixApiServiceRegistry(
        {
          installRoot: root,
          toolsDir: root,
          settings,
          isSharedInstall: isSharedAllUsersInstall,
          publish: emitServiceUpdate,
          warnUser(message) {
            const window = getKernelEventWindow()
            if (window && !window.destroyed) typedSend(window, 'show-toast', { type: 'warning', message })
          },
          log,
          ...host,
        },
        serviceRecipes,
      )
    },

    /** Each goes on by itself; the registry logs what fails. */
    startServices() {
      void finished?.startAllSetUpServices()
    },

    /** Those of the settings, after others were in use for a while. */
    restoreDevices() {
      for (const [key, device] of Object.entries(settings.lastSelectedDevicePerBackend)) {
        const [name = '', isForSpeech] = key.split(':')
        const service = finished?.getService(name)
        const change = isForSpeech ? service?.selectSttDevice?.(device) : service?.selectDevice(device)
        change?.catch((error: unknown) => log.warn(`Could not go back to ${key}: ${extractMessage(error)}`, name))
      }
    },

    /** For another address of the model hub. Each goes on by itself. */
    restartHubServices() {
      for (const name of HUB_SERVICES) {
        const service = finished?.getService(name)
        if (service?.currentStatus !== 'running' && service?.currentStatus !== 'starting') continue
        service
          .stop()
          .then(() => service.start())
          .catch((error: unknown) => log.warn(`Could not start again: ${extractMessage(error)}`, name))
      }
    },

    /** An application that ends while it starts has no services yet, and gets none. */
    async stop() {
      refuseNewBackends()
      await peekApiServiceRegistry()?.stopAllServices()
    },

    /** Gives the GPU to a media run: ends also a model that still loads, and one that only makes embeddings. Never fails. */
    async stopChatServicesForMedia() {
      for (const name of Object.values(LOCAL_LLM_SERVICES)) await endChatServers(finished?.getService(name))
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
