/**
 * What Shared Use locks and allows: the templates, which presets they turn off, and the yes-or-no questions that the
 * rest of the application asks of the settings.
 */
import type { SharedUseOptions, SharedUseTemplate } from '../../types/settings.ts'

/** Also what a file without these options means. */
export const TRADE_SHOW_OPTIONS: Readonly<SharedUseOptions> = {
  demoModeTemplate: 'tradeShow',
  demoModePromptDisabled: false,
  demoModeKiosk: true,
  demoModeLockSettings: true,
  demoModeAllowAttachments: false,
  demoModeSafetyLocked: true,
  demoModeSafetyStrength: 0.93,
  demoModePreviewDisabled: true,
  demoModeToolCallingDisabled: true,
  demoModeDisabledPresets: null,
  demoModeGuidance: true,
  demoModeSamplePrompts: true,
  demoModeEphemeral: true,
}
/** In the order in which a machine policy stores them. */
export const SHARED_USE_OPTION_KEYS = Object.keys(TRADE_SHOW_OPTIONS) as (keyof SharedUseOptions)[]

export const CLASSROOM_OPTIONS: Readonly<SharedUseOptions> = {
  ...TRADE_SHOW_OPTIONS,
  demoModeTemplate: 'classroom',
  demoModeKiosk: false,
  demoModeAllowAttachments: true,
  demoModeDisabledPresets: [],
  demoModeGuidance: false,
  demoModeSamplePrompts: false,
}

/** What a Trade-show set-up without a list of its own keeps. */
export const TRADE_SHOW_PRESETS: readonly string[] = [
  'Assistant',
  'Draft Image',
  'HD Image',
  'Pro Image',
  'Pro 2 Image',
  'Edit by Prompt 2',
  'Sketch to Photo',
  'Inpaint',
  'Outpaint',
  'Upscale',
]

/** Exactly the option keys of a record that holds more. */
export function pickSharedUseOptions(record: SharedUseOptions): SharedUseOptions {
  return { ...TRADE_SHOW_OPTIONS, ...Object.fromEntries(SHARED_USE_OPTION_KEYS.map((key) => [key, record[key]])) }
}

/** The options that a template fills in; `custom` keeps what there is. */
export function templateOptions(template: SharedUseTemplate, current: SharedUseOptions): SharedUseOptions {
  if (template === 'tradeShow') return structuredClone(TRADE_SHOW_OPTIONS)
  if (template === 'classroom') return structuredClone(CLASSROOM_OPTIONS)
  return { ...current, demoModeTemplate: 'custom' }
}

/** A prompt box that takes only sample prompts needs sample prompts. */
export function normalizeSharedUseOptions(options: SharedUseOptions): SharedUseOptions {
  return options.demoModePromptDisabled ? { ...options, demoModeSamplePrompts: true } : options
}

type PresetListOptions = Pick<SharedUseOptions, 'demoModeTemplate' | 'demoModeDisabledPresets'>

export function isPresetDisabledByList(options: PresetListOptions, presetName: string): boolean {
  if (options.demoModeDisabledPresets) return options.demoModeDisabledPresets.includes(presetName)
  return options.demoModeTemplate === 'tradeShow' && !TRADE_SHOW_PRESETS.includes(presetName)
}

export function resolvedDisabledPresets(options: PresetListOptions, presetNames: readonly string[]): string[] {
  return presetNames.filter((name) => isPresetDisabledByList(options, name))
}

interface SharedUseSwitch {
  isDemoModeEnabled: boolean
}

/** User data goes to a separate place that is wiped at start and at exit. */
export function isEphemeralSession(settings: SharedUseSwitch & Pick<SharedUseOptions, 'demoModeEphemeral'>): boolean {
  return settings.isDemoModeEnabled && settings.demoModeEphemeral
}

export function isKioskWindow(settings: SharedUseSwitch & Pick<SharedUseOptions, 'demoModeKiosk'>): boolean {
  return settings.isDemoModeEnabled && settings.demoModeKiosk
}

/** The settings are the owner's alone, and so is whatever starts a program. */
export function areSettingsLocked(settings: SharedUseSwitch & Pick<SharedUseOptions, 'demoModeLockSettings'>): boolean {
  return settings.isDemoModeEnabled && settings.demoModeLockSettings
}

/** Under Shared Use tools have to be allowed explicitly. */
export function allowsToolCalling(settings: SharedUseSwitch & { demoModeToolCallingDisabled?: boolean }): boolean {
  return !settings.isDemoModeEnabled || settings.demoModeToolCallingDisabled === false
}
