/** What every backend service offers its callers, and what it gets from the application. */
import { told, type CodedText } from '../../../common/lib/codedTexts.ts'
import type { MessageBoxOptions } from '../../../common/types/rows.ts'
import type {
  ApiServiceInformation,
  BackendServiceName,
  BackendStatus,
  InferenceDevice,
  InstalledBackendVersion,
  ServiceSettings,
  SetupProgress,
} from '../../../common/types/services.ts'
import type { LocalSettings } from '../../../common/types/settings.ts'
import type { Log } from '../../observability/log.ts'
import type { ProcessSignature } from '../install/processes/staleProcesses.ts'
import type { VersionCatalog } from '../install/versionCatalog.ts'

export interface BackendHost {
  /** The application's working tree; every backend has a folder in it. */
  installRoot: string
  /** The folder of shipped tools, such as uv. */
  toolsDir: string
  /** The one live record of the machine settings. */
  settings: LocalSettings
  persistSettings(): void
  versions: VersionCatalog
  /** All accounts of the machine share the install root. */
  isSharedInstall(): boolean
  /** The folder that the user configured for a kind of model; nothing when there is none. */
  modelFolder(kind: string): string | undefined
  /** For what would cut an answer off: waits until no turn uses a local model, and lets none begin meanwhile. */
  betweenTurns(change: () => Promise<void>, stopped?: AbortSignal): Promise<void>
  /** Awaited before each start of a server: what an earlier run left behind may still hold the memory. */
  leftoversGone(): Promise<void>
  /** Where generated media go. */
  mediaDir(): string
  /** What the pages of the window name as their origin. */
  windowOrigin: string
  /** Answers the position of the button that was chosen. */
  askUser(question: MessageBoxOptions): Promise<number>
  /** A line that the window shows for a moment. */
  warnUser(message: string): void
  /** Tells the window, and whoever else listens, what a service is like now. */
  publish(information: ApiServiceInformation): void
  log: Log
}

/** What only some services offer; whoever wants it looks for the operation, not for the name of a service. */
interface ServiceExtras {
  /** The secret that requests to its server carry; new at every spawn. */
  getLoopbackAuthToken?(): string
  /** Whether the model's file is on disk. */
  hasModel?(llmModelName: string): boolean
  ensureEmbeddingServerReady?(embeddingModelName: string): Promise<void>
  /** null while its embedding server isn't ready; so for all addresses here. Also while it serves another model than the one named. */
  getEmbeddingServerUrl?(embeddingModelName?: string): string | null
  sttDevices?: InferenceDevice[]
  selectSttDevice?(deviceId: string): Promise<void>
  startTranscriptionServer?(modelName: string): Promise<void>
  stopTranscriptionServer?(): Promise<void>
  getTranscriptionServerUrl?(): string | null
  startSpeechServer?(modelName: string): Promise<void>
  stopSpeechServer?(): Promise<void>
  getSpeechServerUrl?(): string | null
  startImageServer?(modelName: string, keepModelsLoaded?: boolean, resolution?: string): Promise<void>
  getImageServerUrl?(): string | null
  stopImageServer?(): Promise<void>
  /** Only the servers for text; speech and pictures stay up. */
  stopChatServers?(): Promise<void>
}

export interface ApiService extends ServiceExtras {
  readonly name: BackendServiceName
  readonly baseUrl: string
  readonly port: number
  readonly isRequired: boolean
  currentStatus: BackendStatus
  /** Provisioned, as far as it is known; `serviceIsSetUp` looks. */
  isSetUp: boolean
  /**
   * Held by whoever consumes `set_up`, from before its first record until after its last, whatever happens, and by a
   * removal. While it is true `start` spawns nothing, and nobody begins another installation.
   */
  setUpInProgress: boolean
  devices: InferenceDevice[]
  /** Its own check of what is installed. */
  serviceIsSetUp?(): Promise<boolean>
  /** An id that the service doesn't list changes nothing. */
  selectDevice(deviceId: string): Promise<void>
  detectDevices(): Promise<void>
  /**
   * Installs or repairs. An ordinary failure is the last record, not an exception; so is a stop by the signal, after which
   * the status says what is installed, as if nobody had tried.
   */
  set_up(stopped?: AbortSignal): AsyncGenerator<SetupProgress>
  start(): Promise<BackendStatus>
  /** Ends every process of the service, and a start that is under way. */
  stop(): Promise<BackendStatus>
  /** Counts from the next start or installation. */
  updateSettings(settings: ServiceSettings): Promise<void>
  getInstalledVersion?(): Promise<InstalledBackendVersion | undefined>
  /** How processes of an earlier run are known. */
  orphanSignatures?(): ProcessSignature[]
  /** The processes of this run, from their spawn on. */
  ownedPids?(): number[]
  uninstall(): Promise<void>
  get_info(): ApiServiceInformation
  ensureBackendReadiness(
    llmModelName: string,
    embeddingModelName?: string,
    contextSize?: number,
    modelArgs?: string,
    /** Ends the load. */
    unwanted?: AbortSignal,
  ): Promise<void>
}

/** A start refused because the backend isn't provisioned; nothing ran, so it is no failure. */
export class ServiceNotInstalledError extends Error {
  override readonly name = 'ServiceNotInstalledError'
  readonly coded: CodedText | undefined

  constructor(message: string, coded?: CodedText) {
    super(message)
    this.coded = coded
  }
}

/** What the user can do about it is the same for every program that serves models. */
export function notInstalled(server: string): ServiceNotInstalledError {
  const { userMessage, coded } = told('model/no-server', { server })
  return new ServiceNotInstalledError(userMessage, coded)
}

/** The same devices with only this one selected. */
export function selectOnly(devices: InferenceDevice[], deviceId: string): InferenceDevice[] {
  return devices.map((device) => ({ ...device, selected: device.id === deviceId }))
}
