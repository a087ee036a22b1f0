/**
 * Shared Use on the wire: the configuration in force, the demo profile that a product mode ships for it, and what the
 * setup page sends and shows. The options themselves stand with the machine settings.
 */
import { z } from 'zod'
import { isHashedDemoPasscode } from '../lib/sharedUse/passcodeForm.ts'
import { SharedUseOptionsSchema, type LocalSettings, type SharedUseOptions } from './settings.ts'

const demoProfileModes = ['chat', 'imageGen', 'imageEdit', 'video'] as const

const SamplePromptSchema = z.object({
  title: z.string(),
  description: z.string(),
  /** The exact text that may be sent while the prompt box is locked. */
  prompt: z.string(),
  mode: z.enum(demoProfileModes),
  presetName: z.string().optional(),
})
export type SamplePrompt = z.infer<typeof SamplePromptSchema>

const DemoPresetOverridesSchema = z.record(
  z.string(),
  z.object({
    settings: z
      .record(
        z.string(),
        z.object({
          defaultValue: z.json().optional(),
          modifiable: z.boolean().optional(),
          displayed: z.boolean().optional(),
        }),
      )
      .default({}),
  }),
)
/** Changes to preset settings while guidance is on: by preset name, then by the setting's label. */
export type DemoPresetOverrides = z.infer<typeof DemoPresetOverridesSchema>

/** `_profile.json`: what a Shared Use station of a product mode opens with. */
export const DemoProfileSchema = z.object({
  defaults: z.object({
    chatPreset: z.string(),
    chatModel: z.string(),
    imageGenPreset: z.string().optional(),
    imageEditPreset: z.string().optional(),
  }),
  /** A file name in the file; a data URI once loaded. */
  inputImage: z.string().nullable().default(null),
  samplePrompts: z.array(SamplePromptSchema).default([]),
  enabledModes: z.array(z.enum(demoProfileModes)).default([...demoProfileModes]),
  notificationDotButtons: z.array(z.string()).default([]),
  presetOverrides: DemoPresetOverridesSchema.default({}),
})
export type DemoProfile = z.infer<typeof DemoProfileSchema>

export type DemoModeValues = SharedUseOptions &
  Pick<LocalSettings, 'isDemoModeEnabled' | 'demoModePasscode' | 'demoModeResetInSeconds'>

export interface EffectiveDemoConfig extends DemoModeValues {
  /** `policy`: a machine-wide policy decides for every user. */
  source: 'policy' | 'user'
  sharedInstall: boolean
}

export type DemoModeSettings = EffectiveDemoConfig & { profile: DemoProfile | null }

/** An option left out takes its Trade-show default, not the stored value. */
export const DemoConfigUpdateSchema = z.object({
  isDemoModeEnabled: z.boolean(),
  demoModePasscode: z.string().refine(isHashedDemoPasscode).optional(),
  demoModeResetInSeconds: z.number().int().min(1).nullable(),
  ...SharedUseOptionsSchema.shape,
})
export type DemoConfigUpdate = z.input<typeof DemoConfigUpdateSchema>

/** `enteredDemoMode`: Shared Use is on after the save, so the application has to restart into it. */
export type DemoConfigSaveResult = { success: true; enteredDemoMode: boolean } | { success: false; error: string }

export interface SharedUsePresetEntry {
  name: string
  kind: 'chat' | 'comfy'
  category: string
  hasSafetyNode: boolean
}
