/** The backend services: what they get from the application, and the rows through which the window reaches them. */
import { LOCAL_LLM_SERVICES } from '../../common/lib/chat/localServices.ts'
import type { BackendHost } from '../adapters/backends/apiService.ts'
import {
  peekApiServiceRegistry,
  zembrixApiServiceRegistry,
  type ApiServiceRegistryImpl,
} from '../adapters/backends/apiServiceRegistry.ts'
import { LLAMACPP_DEFAULT_PARAMETERS } from '../adapters/backends/llamaCpp/parameters.ts'
import { serviceRecipes } from '../adapters/backends/services.ts'
import { registerSettingsPersist } from '../adapters/hardware/defaultDeviceSelection.ts'
import { refuseNewBackends } from '../adapters/install/processes/ownedProcesses.ts'
import { getGitHubRepoUrl, resolveBackendVersion } from '../adapters/install/versionCatalog.ts'
import { emitServiceUpdate } from '../kernel/events/eventBus.ts'
import { isSharedAllUsersInstall, packagedResourcesRoot } from '../kernel/resources/resourcesRoot.ts'
import type { MachineSettings } from '../kernel/settings/machineSettings.ts'
import { getSharedModelDir } from '../models/modelFolders.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { buildModelServersRegistry } from '../rows/modelServers.ts'
import { buildCoreServicesRegistry } from '../rows/services.ts'
import { ensureChatBackendReady } from './chat.ts'

let finished: ApiServiceRegistryImpl | undefined

/** The finished registry; look a service up in it at every use. */
export function services(): ApiServiceRegistryImpl | undefined {
  return finished
}

export function backendsRegistry(machineSettings: MachineSettings) {
  const { settings } = machineSettings
  return {
    ...buildCoreServicesRegistry({
      services,
      settings,
      log,
      unfinishedServices: peekApiServiceRegistry,
      persistSettings: () => void machineSettings.persistLocalSettingsToDisk(),
      ensureChatBackendReady,
      resolveBackendVersion: (name) => resolveBackendVersion(name, settings),
      getGitHubRepoUrl: () => getGitHubRepoUrl(settings),
      defaultParameters: { comfyUi: '--lowvram --reserve-vram 6.0', llamaCpp: LLAMACPP_DEFAULT_PARAMETERS },
    }),
    ...buildModelServersRegistry({ services, log }),
  }
}

/** Gives the GPU to a media run: ends also a model that still loads, and one that only makes embeddings. Never fails. */
export async function stopChatServicesForMedia(): Promise<void> {
  for (const name of Object.values(LOCAL_LLM_SERVICES)) {
    const service = finished?.getService(name)
    if (!service || (service.currentStatus !== 'running' && !service.ownedPids?.().length)) continue
    try {
      await (service.stopChatServers?.() ?? service.stop())
    } catch (error) {
      log.warn(`Failed to stop ${name} before media: ${error}`, 'host-backend')
    }
  }
}

/** Before the window's document loads: its stores ask for services as soon as they live. */
export async function startBackends(
  machineSettings: MachineSettings,
  betweenTurns: BackendHost['betweenTurns'],
): Promise<void> {
  const root = packagedResourcesRoot()
  registerSettingsPersist(() => void machineSettings.persistLocalSettingsToDisk())
  finished = await zembrixApiServiceRegistry(
    {
      installRoot: root,
      toolsDir: root,
      settings: machineSettings.settings,
      isSharedInstall: isSharedAllUsersInstall,
      modelFolder: getSharedModelDir,
      betweenTurns,
      publish: emitServiceUpdate,
      log,
    },
    serviceRecipes,
  )
}

/** Each goes on by itself; the registry logs what fails. */
export function startServices(): void {
  void finished?.startAllSetUpServices()
}

/** The teardown step "backend services". An application that ends while it starts has no services yet, and gets none. */
export async function stopBackends(): Promise<void> {
  refuseNewBackends()
  await peekApiServiceRegistry()?.stopAllServices()
}
