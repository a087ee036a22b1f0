/**
 * The backend services that the application installs, starts and supervises, as the window sees them. A service
 * publishes its whole `ApiServiceInformation` at every change; nobody patches single fields.
 */
import { z } from 'zod'
import type { BackendServiceName } from '../lib/backends.ts'
import type { CodedText } from '../lib/codedTexts.ts'

export type { BackendServiceName }

/** Only the Python services ever pass through `starting` and `failed`. */
export type BackendStatus =
  | 'uninitializedStatus'
  | 'notInstalled'
  | 'notYetStarted'
  | 'installing'
  | 'installationFailed'
  | 'starting'
  | 'running'
  | 'stopping'
  | 'stopped'
  | 'failed'

/** One device choice of a backend, by the backend's own id; exactly one of a list is selected. */
export interface InferenceDevice {
  id: string
  name: string
  selected: boolean
  uuid?: string | null
}

export interface ErrorDetails {
  /** The command line, or a label for what was done. */
  command?: string
  exitCode?: number
  stdout?: string
  stderr?: string
  /** ISO 8601. */
  timestamp?: string
  /** Milliseconds. */
  duration?: number
  pipFreezeOutput?: string
  /** Advice for the user, shown before everything else. */
  hint?: string
  codedHint?: CodedText
}

export const BackendVersionSchema = z.object({ version: z.string(), releaseTag: z.string().optional() })
export type BackendVersionWire = z.infer<typeof BackendVersionSchema>

interface CommonInformation {
  status: BackendStatus
  baseUrl: string
  port: number
  isSetUp: boolean
  isRequired: boolean
  devices: InferenceDevice[]
  /** The last start-up failure. */
  errorDetails?: ErrorDetails | null
  installedVersion?: BackendVersionWire
}

interface KarvexInformation extends CommonInformation {
  serviceName: 'karvex-backend'
  /** For speech to text, which may run on another device than the rest. */
  sttDevices: InferenceDevice[]
  /** The loaded language model writes with the help of a draft model. */
  ksrvMtpArmed: boolean
  /** The loaded language model, when its folder lacks the draft model that it is known to have. */
  ksrvMtpStaleModel?: string
}

/** What a model turned out to be when it was loaded. */
export interface LoadedModel {
  /** In tokens; only when the model takes less than it was to take. */
  contextWindow?: number
  takesTools: boolean
}

interface LlamaCppInformation extends CommonInformation {
  serviceName: 'llamacpp-backend'
  /** By name, all since the application began. */
  loadedModels?: Record<string, LoadedModel>
  llamaCppSsdOffloadConfigPath?: string
  llamaCppStandardArtifactReady: boolean
  llamaCppTrevaneArtifactReady: boolean
  llamaCppStandardInstalledVersion?: BackendVersionWire
  llamaCppTrevaneInstalledVersion?: BackendVersionWire
}

/** A backend that tells nothing but what all tell. */
export type PlainServiceName = Exclude<BackendServiceName, 'karvex-backend' | 'llamacpp-backend'>

interface PlainInformation extends CommonInformation {
  serviceName: PlainServiceName
}

/** Whoever asks for a service by its name may read what only that one tells. */
export type InformationByName = Record<PlainServiceName, PlainInformation> & {
  'karvex-backend': KarvexInformation
  'llamacpp-backend': LlamaCppInformation
}
export type ApiServiceInformation = InformationByName[BackendServiceName]

/** One step of an installation. `success` and `failed` end it; exactly one such record comes. */
export interface SetupProgress {
  serviceName: BackendServiceName
  step: string
  status: 'executing' | 'success' | 'failed'
  debugMessage: string
  /** From 0 to 1, while the step knows its end. */
  progress?: number
  errorDetails?: ErrorDetails
}

export const llamaCppBuildVariants = ['standard', 'ssd-offload'] as const
export type LlamaCppBuildVariant = (typeof llamaCppBuildVariants)[number]

/** Launch flags and version pins for one service; they count from its next start or installation. */
export interface ServiceSettings {
  serviceName: BackendServiceName
  version?: string
  releaseTag?: string
  comfyUiParameters?: string
  llamaCppParameters?: string
  llamaCppBuildVariant?: LlamaCppBuildVariant
  /** '' leaves the model server's default. */
  ksrvKvCachePrecision?: '' | 'u4'
}

/** What a service can tell about its installation; either half may be unknown. */
export type InstalledBackendVersion = Partial<BackendVersionWire>

export interface ReadinessOptions {
  /** Only false keeps this load from becoming the remembered last load. */
  remember?: boolean
}

/** The machine settings that the window's backend options show and edit. */
export interface BackendLaunchSettings {
  versionOverrides: Record<string, BackendVersionWire>
  comfyUiParameters: string | null
  llamaCppParameters: string | null
  llamaCppBuildVariant: LlamaCppBuildVariant
  llamaCppOffloadDrive: string | null
  karvexKvCacheU4: boolean
  lastSelectedDevicePerBackend: Record<string, string>
}

/** Launch flags that older versions kept in the window's own storage and hand over once. */
export const LegacyLaunchSettingsSchema = z.object({
  versionOverrides: z.record(z.string(), BackendVersionSchema).optional(),
  comfyUiParameters: z.string().nullable().optional(),
  llamaCppParameters: z.string().nullable().optional(),
  llamaCppBuildVariant: z.enum(llamaCppBuildVariants).optional(),
  llamaCppOffloadDrive: z.string().nullable().optional(),
  karvexKvCacheU4: z.boolean().optional(),
})
export type LegacyLaunchSettings = z.infer<typeof LegacyLaunchSettingsSchema>
