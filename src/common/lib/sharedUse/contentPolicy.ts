/**
 * The content rules of Shared Use, applied to presets: turned-off presets disappear, and while the safety checker is
 * locked every ComfyUI workflow must carry its node, with the strength out of reach. A preset is read here as far as
 * these rules need it, so that a file's raw JSON fits as well as a validated preset.
 */
import type { SharedUseOptions } from '../../types/settings.ts'
import { isRecord } from '../isRecord.ts'
import { isPresetDisabledByList } from './options.ts'

/** The title of the node that every workflow needs while the checker is locked. */
export const SAFETY_NODE_TITLE = 'SafetyCheckerStrength'

export interface SharedUseContentPolicy {
  /** null: the checker isn't locked. */
  safetyStrength: number | null
  previewDisabled: boolean
  options: SharedUseOptions
}

interface PolicyVariant {
  name: string
  replaceWorkflow?: boolean
  overrides?: unknown
}

export interface PolicyPreset {
  name: string
  type: string
  settings?: object[]
  comfyUiApiWorkflow?: object
  variants?: PolicyVariant[]
}

const SHOW_PREVIEW_SETTING = {
  type: 'boolean',
  label: 'Show Preview',
  settingName: 'showPreview',
  displayed: true,
  modifiable: false,
  defaultValue: false,
}

/** The policy of the live settings; null while Shared Use is off. */
export function contentPolicyOf(
  settings: SharedUseOptions & { isDemoModeEnabled: boolean },
): SharedUseContentPolicy | null {
  if (!settings.isDemoModeEnabled) return null
  return {
    safetyStrength: settings.demoModeSafetyLocked ? settings.demoModeSafetyStrength : null,
    previewDisabled: settings.demoModePreviewDisabled,
    options: settings,
  }
}

export function workflowHasSafetyNode(workflow: unknown): boolean {
  if (!isRecord(workflow)) return false
  return Object.values(workflow).some(
    (node) => isRecord(node) && isRecord(node._meta) && node._meta.title === SAFETY_NODE_TITLE,
  )
}

/** Whether the preset as it runs has the node, in at least one of its variants. */
export function presetHasSafetyNode(preset: PolicyPreset): boolean {
  if (!preset.variants?.length) return workflowHasSafetyNode(preset.comfyUiApiWorkflow)
  return preset.variants.some((variant) => variantHasSafetyNode(preset, variant))
}

function variantHasSafetyNode(preset: PolicyPreset, variant: PolicyVariant): boolean {
  const own = overridesOf(variant).comfyUiApiWorkflow
  if (variant.replaceWorkflow && own) return workflowHasSafetyNode(own)
  return workflowHasSafetyNode(preset.comfyUiApiWorkflow) || workflowHasSafetyNode(own)
}

/** The preset as Shared Use shows it, or null when it is hidden. */
export function applySharedUsePolicyToPreset<Preset extends PolicyPreset>(
  preset: Preset,
  policy: SharedUseContentPolicy | null,
): Preset | null {
  if (!policy) return preset
  if (isPresetDisabledByList(policy.options, preset.name)) return null
  if (preset.type !== 'comfy') return preset
  const checkerLocked = policy.safetyStrength !== null
  if (checkerLocked && !presetHasSafetyNode(preset)) return null

  const base = preset.settings ?? []
  const lock = settingLock(base, policy)
  const settings = base.map(lock)
  if (policy.previewDisabled && !base.some((setting) => fieldOf(setting, 'settingName') === 'showPreview')) {
    settings.push(SHOW_PREVIEW_SETTING)
  }
  if (!preset.variants) return { ...preset, settings }
  const variants = preset.variants
    .filter((variant) => !checkerLocked || variantHasSafetyNode(preset, variant))
    .map((variant) => lockVariant(variant, lock))
  return { ...preset, settings, variants }
}

export function applySharedUsePolicy<Preset extends PolicyPreset>(
  presets: Preset[],
  policy: SharedUseContentPolicy | null,
): Preset[] {
  if (!policy) return presets
  return presets.flatMap((preset) => applySharedUsePolicyToPreset(preset, policy) ?? [])
}

type SettingLock = (setting: object) => object

/**
 * Locks the strength and the preview. A variant's override may name only a label, so the labels of the base settings
 * count too. The checker's on-off switch shares its label with the strength and must not get the strength's value.
 */
function settingLock(base: object[], policy: SharedUseContentPolicy): SettingLock {
  const isStrength = (setting: object) => fieldOf(setting, 'nodeTitle') === SAFETY_NODE_TITLE
  const isPreview = (setting: object) => fieldOf(setting, 'settingName') === 'showPreview'
  const labels = (matches: (setting: object) => boolean) =>
    new Set(
      base
        .filter(matches)
        .map((setting) => fieldOf(setting, 'label'))
        .filter(Boolean),
    )
  const strengthLabels = labels(isStrength)
  const previewLabels = labels(isPreview)
  const { safetyStrength, previewDisabled } = policy

  return (setting) => {
    const label = fieldOf(setting, 'label')
    if (fieldOf(setting, 'settingName') === 'safetyCheck') {
      return safetyStrength === null ? setting : { ...setting, defaultValue: true, modifiable: false }
    }
    if (safetyStrength !== null && (isStrength(setting) || strengthLabels.has(label))) {
      return { ...setting, defaultValue: safetyStrength, modifiable: false }
    }
    if (previewDisabled && (isPreview(setting) || previewLabels.has(label))) {
      return { ...setting, defaultValue: false, modifiable: false }
    }
    return setting
  }
}

function lockVariant(variant: PolicyVariant, lock: SettingLock): PolicyVariant {
  const overrides = overridesOf(variant)
  if (!Array.isArray(overrides.settings)) return variant
  const settings = overrides.settings.map((setting) => (isRecord(setting) ? lock(setting) : setting))
  return { ...variant, overrides: { ...overrides, settings } }
}

function overridesOf(variant: PolicyVariant): Record<string, unknown> {
  return isRecord(variant.overrides) ? variant.overrides : {}
}

function fieldOf(setting: object, field: string): unknown {
  return isRecord(setting) ? setting[field] : undefined
}
