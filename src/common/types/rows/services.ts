/** Backends: their state, installation, start, devices and versions. */
import { invoke, lockable, push, withOptions, type IpcFail, type IpcOk, type IpcRow } from '../rows.ts'
import type {
  ApiServiceInformation,
  BackendServiceName,
  BackendStatus,
  BackendVersionWire,
  InstalledBackendVersion,
  ReadinessOptions,
  ServiceSettings,
  SetupProgress,
} from '../services.ts'

/**
 * Lists the calls that install, configure, start and stop backends. Starting and stopping answer
 * with the resulting `BackendStatus`, but `detectDevices` and `selectDevice` answer with nothing,
 * so their effect has to be read from the service's `ApiServiceInformation`. `setUpService` is
 * void too: whether it succeeded stands in the closing `serviceSetUpProgress` record. The
 * arguments of `ensureBackendReadiness` go by position, so a caller that wants only `options`, the
 * seventh, passes undefined for the third to the sixth. Its answer must be narrowed to success
 * before `service` is read, and even then `service` may be absent.
 */
export const servicesRows = {
  getServices: invoke<[], ApiServiceInformation[]>(),
  /** Empty for a service without a token. A token changes whenever its service is spawned. */
  getBackendAuthToken: invoke<[serviceName: string], string>(),
  updateServiceSettings: invoke<[settings: ServiceSettings], void>(),
  uninstall: lockable(invoke<[serviceName: string], void>()),
  selectDevice: invoke<[serviceName: string, deviceId: string], void>(),
  selectSttDevice: lockable(invoke<[serviceName: string, deviceId: string], void>()),
  detectDevices: invoke<[serviceName: string], void>(),
  startService: invoke<[serviceName: string], BackendStatus>(),
  stopService: invoke<[serviceName: string], BackendStatus>(),
  /** Progress comes as `serviceSetUpProgress`; this answers when the installation has ended. */
  setUpService: lockable(invoke<[serviceName: BackendServiceName], void>()),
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

  getComfyUiDefaultParameters: invoke<[], string>(),
  getLlamaCppDefaultParameters: invoke<[], string>(),

  serviceSetUpProgress: withOptions(push<SetupProgress>(), { raw: true }),
} satisfies Record<string, IpcRow>
