/**
 * The machine settings (`settings.json`) and the product modes (`mode.json`). A settings file may hold any part of the
 * record: every field has a default, and validation drops what it does not know. The order of the fields is the order
 * in the file.
 */
import { z } from 'zod'
import { allBackendServiceNames } from '../lib/backends.ts'
import { TRADE_SHOW_OPTIONS } from '../lib/sharedUse/options.ts'
import type { ClassifiedGpuHardwareDevice } from './hardware.ts'
import type { ModelLists, ModelPaths } from './models.ts'
import { BackendVersionSchema, llamaCppBuildVariants } from './services.ts'

export const productModes = ['studio', 'essentials', 'voridu'] as const
export type ProductMode = (typeof productModes)[number]

const sharedUseTemplates = ['tradeShow', 'classroom', 'custom'] as const
export type SharedUseTemplate = (typeof sharedUseTemplates)[number]

/** What Shared Use locks and allows. */
export interface SharedUseOptions {
  demoModeTemplate: SharedUseTemplate
  demoModePromptDisabled: boolean
  demoModeKiosk: boolean
  demoModeLockSettings: boolean
  demoModeAllowAttachments: boolean
  demoModeSafetyLocked: boolean
  demoModeSafetyStrength: number
  demoModePreviewDisabled: boolean
  demoModeToolCallingDisabled: boolean
  /** null: the template's own default. */
  demoModeDisabledPresets: string[] | null
  demoModeGuidance: boolean
  demoModeSamplePrompts: boolean
  demoModeEphemeral: boolean
}

/** An option left out is the Trade-show template's, so an older file keeps its meaning. */
export const SharedUseOptionsSchema = z.object({
  demoModeTemplate: z.enum(sharedUseTemplates).default(TRADE_SHOW_OPTIONS.demoModeTemplate),
  demoModePromptDisabled: z.boolean().default(TRADE_SHOW_OPTIONS.demoModePromptDisabled),
  demoModeKiosk: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeKiosk),
  demoModeLockSettings: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeLockSettings),
  demoModeAllowAttachments: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeAllowAttachments),
  demoModeSafetyLocked: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeSafetyLocked),
  demoModeSafetyStrength: z.number().min(0).max(1).default(TRADE_SHOW_OPTIONS.demoModeSafetyStrength),
  demoModePreviewDisabled: z.boolean().default(TRADE_SHOW_OPTIONS.demoModePreviewDisabled),
  demoModeToolCallingDisabled: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeToolCallingDisabled),
  demoModeDisabledPresets: z.array(z.string()).nullable().default(TRADE_SHOW_OPTIONS.demoModeDisabledPresets),
  demoModeGuidance: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeGuidance),
  demoModeSamplePrompts: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeSamplePrompts),
  demoModeEphemeral: z.boolean().default(TRADE_SHOW_OPTIONS.demoModeEphemeral),
})

/** The GPU that the user picked in the setup wizard, told apart as well as the probe allowed. */
const PreferredDeviceSchema = z.object({
  name: z.string(),
  gpuDeviceId: z.string().nullable(),
  uuid: z.string().nullable().optional(),
  instanceId: z.string().optional(),
})
export type PreferredDevice = z.infer<typeof PreferredDeviceSchema>

export const LocalSettingsSchema = z.object({
  /** Absent until the user has chosen one. */
  productMode: z.enum(productModes).optional(),
  isDemoModeEnabled: z.boolean().default(false),
  demoModeResetInSeconds: z.number().min(1).nullable().default(null),
  demoModePasscode: z.string().optional(),
  ...SharedUseOptionsSchema.shape,
  /** Also turns developer mode on in a packaged build. */
  showDebugSettingsInUI: z.boolean().default(false),
  disabledBackends: z.array(z.enum(allBackendServiceNames)).default([]),
  languageOverride: z.string().nullable().default(null),
  /** "owner/repository" on the code-hosting site. Empty: versions, models and presets are the shipped ones. */
  remoteRepository: z.string().default(''),
  huggingfaceEndpoint: z.string().default('https://huggingface.co'),
  /** A search service whose results come as a plain page. Empty: models can't search the web. */
  webSearchAddress: z.string().default(''),
  mcpAutoDetectionDismissed: z.array(z.string()).default([]),
  karvexImageGenDevices: z.array(z.string()).default(['CPU', 'GPU']),
  /** Keyed by service id; the model server's speech-to-text device by the id followed by ":stt". */
  lastSelectedDevicePerBackend: z.record(z.string(), z.string()).default({}),
  lastSelectedDeviceUuidPerBackend: z.record(z.string(), z.string()).default({}),
  versionOverrides: z.record(z.string(), BackendVersionSchema).default({}),
  /** null: the backend's default parameters. An empty text means none. */
  comfyUiParameters: z.string().nullable().default(null),
  llamaCppParameters: z.string().nullable().default(null),
  llamaCppBuildVariant: z.enum(llamaCppBuildVariants).default('standard'),
  llamaCppOffloadDrive: z.string().nullable().default(null),
  karvexKvCacheU4: z.boolean().default(false),
  preferredDevice: PreferredDeviceSchema.nullable().default(null),
  TrevaneSSDdetected: z.boolean().default(false),
  oemVendorOverride: z.string().nullable().default(null),
  /** The user accepted plain-text secret storage on a machine without a keyring. */
  allowPlaintextSecretStorage: z.boolean().default(false),
  sdcppPackageDir: z.string().nullable().default(null),
  sdcppOffloadPath: z.string().nullable().default(null),
})
export type LocalSettings = z.infer<typeof LocalSettingsSchema>

/** The product mode in force: `studio` until the user has chosen one. */
export function resolveProductMode(settings: Pick<LocalSettings, 'productMode'>): ProductMode {
  return settings.productMode ?? 'studio'
}

/** What the setup wizard shows of a mode: keys of interface texts, not texts. */
const ProductModeUiSchema = z.object({
  i18n: z.object({
    titleOne: z.string(),
    titleTwo: z.string(),
    subtitle: z.string().optional(),
    description: z.string(),
    supportedHardware: z.string(),
    features: z.array(z.object({ labelKey: z.string(), detailKey: z.string() })).optional(),
  }),
})

/** `mode.json`. Its preset lists name files of the base folder without their ending, not the presets inside. */
export const ProductModeFileSchema = z.object({
  mode: z.enum(productModes),
  /** The highest among the modes that suit the hardware is recommended. */
  priority: z.number(),
  recommendForDravixDeviceIds: z.array(z.string()).default([]),
  recommendForVoridu: z.boolean().default(false),
  experimental: z.boolean().default(false),
  displayOrder: z.number(),
  requiresVoriduGpu: z.boolean().default(false),
  /** When present, only these remain and `excludePresets` plays no part. */
  includePresets: z.array(z.string()).optional(),
  excludePresets: z.array(z.string()).default([]),
  excludeVariantBackends: z.array(z.string()).optional(),
  ui: ProductModeUiSchema,
})
export type ProductModeFile = z.infer<typeof ProductModeFileSchema>

export type ProductModeCatalogEntry = Pick<ProductModeFile, 'mode' | 'experimental' | 'ui'>

export interface HardwareRecommendationResult {
  /** False when the GPU probe failed; the rest is still given. */
  success: boolean
  recommendedMode: ProductMode
  /** A card that was found speaks for it; otherwise it is only where the choice begins. */
  isEarned: boolean
  detectedDevices: ClassifiedGpuHardwareDevice[]
  hasVoriduGpu: boolean
  modeCatalog: ProductModeCatalogEntry[]
}

export interface LocaleSettings {
  /** The operating system's, as the desktop shell reports it. */
  locale: string
  languageOverride: string | null
}

/** What the window must know before anything else. */
export interface SetupData {
  modelLists: ModelLists
  modelPaths: ModelPaths
  version: string
  modelFolderReadOnly: boolean
}
