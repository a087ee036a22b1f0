/** Backend services, machine settings, hardware probes and the camera dialog's shortcut. */
import type { ChatModelConfig } from '../chat.ts'
import type { OemInfo } from '../hardware.ts'
import type { ModeType } from '../preset.ts'
import { invoke, push, type IpcMutationResult, type IpcFail, type IpcOk, type IpcRow } from '../rows.ts'
import type {
  ApiServiceInformation,
  BackendLaunchSettings,
  BackendServiceName,
  BackendStatus,
  BackendVersionWire,
  InstalledBackendVersion,
  ReadinessOptions,
  ServiceSettings,
} from '../services.ts'
import type { HardwareRecommendationResult, LocaleSettings, LocalSettings, SetupData } from '../settings.ts'
import type { DemoModeSettings } from '../sharedUse.ts'

export const servicesChannels = {
  getServices: invoke<[], ApiServiceInformation[]>(),
  /** Empty for a service without a token. A token changes whenever its service is spawned. */
  getBackendAuthToken: invoke<[serviceName: string], string>(),
  updateServiceSettings: invoke<[settings: ServiceSettings], void>(),
  uninstall: invoke<[serviceName: string], void>(),
  selectDevice: invoke<[serviceName: string, deviceId: string], void>(),
  selectSttDevice: invoke<[serviceName: string, deviceId: string], void>(),
  detectDevices: invoke<[serviceName: string], void>(),
  startService: invoke<[serviceName: string], BackendStatus>(),
  stopService: invoke<[serviceName: string], BackendStatus>(),
  /** Progress comes as `serviceSetUpProgress`; this answers when the installation has ended. */
  setUpService: invoke<[serviceName: BackendServiceName], void>(),
  resolveBackendVersion: invoke<[serviceName: BackendServiceName], BackendVersionWire | undefined>(),
  getInstalledBackendVersion: invoke<[serviceName: BackendServiceName], InstalledBackendVersion | undefined>(),
  getGitHubRepoUrl: invoke<[], string>(),

  ensureBackendReadiness: invoke<
    [
      serviceName: string,
      llmModelName: string,
      embeddingModelName?: string,
      contextSize?: number,
      modelArgs?: string,
      skipGpuAdmission?: boolean,
      options?: ReadinessOptions,
    ],
    (IpcOk & { service?: ApiServiceInformation }) | IpcFail
  >(),
  setLastChatBackendLoadActive: invoke<[active: boolean], IpcOk>(),
  rememberChatBackendLoad: invoke<[args: NonNullable<ChatModelConfig['readiness']>], IpcMutationResult>(),

  getLocaleSettings: invoke<[], LocaleSettings>(),
  updateLocalSettings: invoke<[updates: Partial<LocalSettings>], IpcMutationResult>(),
  getLocalSettings: invoke<[], LocalSettings>(),
  /** null: the application was started without a start page. */
  getInitialPage: invoke<[], ModeType | null>(),
  getDemoModeSettings: invoke<[], DemoModeSettings>(),
  getInitSetting: invoke<[], SetupData | undefined>(),
  getBackendLaunchSettings: invoke<[], BackendLaunchSettings>(),
  /** Checked by its handler, as it comes from what an older version stored. */
  migrateBackendLaunchSettings: invoke<[payload: unknown], IpcMutationResult>(),

  /** Whether a model hub answers at the address, asked as downloads will ask. */
  verifyModelHub: invoke<[endpoint: string], IpcMutationResult>(),
  detectHardwareForModeRecommendation: invoke<[], HardwareRecommendationResult>(),
  detectTrevaneSsd: invoke<[], { detected: boolean }>(),
  detectOem: invoke<[], OemInfo>(),

  'cameraCapture:isDirectRunning': invoke<[], boolean>(),
  'cameraCapture:registerShortcut': invoke<[], boolean>(),
  'cameraCapture:unregisterShortcut': invoke<[], void>(),
  'cameraCapture:shortcut': push<null>(),
} satisfies Record<string, IpcRow>
