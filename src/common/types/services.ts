/**
 * The backend services that the application installs, starts and supervises, as the window sees them. A service
 * publishes its whole `ApiServiceInformation` at every change; nobody patches single fields.
 */
import { z } from 'zod'
import type { CodedText } from '../lib/codedTexts.ts'

/** In the order in which they are built. */
export const backendServiceNames = [
  'ai-backend',
  'home-agent-backend',
  'qwen3-tts-backend',
  'whisper-backend',
  'karvex-backend',
  'comfyui-backend',
  'llamacpp-backend',
  'sdcpp-backend',
] as const
export type BackendServiceName = (typeof backendServiceNames)[number]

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

export interface ApiServiceInformation {
  serviceName: BackendServiceName
  status: BackendStatus
  baseUrl: string
  port: number
  isSetUp: boolean
  isRequired: boolean
  devices: InferenceDevice[]
  /** The last start-up failure. */
  errorDetails?: ErrorDetails | null
  installedVersion?: BackendVersionWire
  /* karvex-backend only */
  sttDevices?: InferenceDevice[]
  ksrvMtpArmed?: boolean
  ksrvMtpStaleModel?: string
  /* llamacpp-backend only */
  llamaCppSsdOffloadConfigPath?: string
  llamaCppStandardArtifactReady?: boolean
  llamaCppTrevaneArtifactReady?: boolean
  llamaCppStandardInstalledVersion?: BackendVersionWire
  llamaCppTrevaneInstalledVersion?: BackendVersionWire
}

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
