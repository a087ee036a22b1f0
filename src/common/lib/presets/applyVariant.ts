/**
 * Variants: named alternatives of a preset, written as a partial preset that is merged over the base. Overrides come
 * from files that anybody may have written, so the merge touches own keys only and never the ones that would reach
 * every other object.
 */
import type { Preset, PresetVariant } from '../../types/preset.ts'
import { isRecord } from '../isRecord.ts'
import { getFirstVariantName } from './firstVariant.ts'
import { validatePreset, type PresetLog } from './validatePreset.ts'

type JsonRecord = Record<string, unknown>

const FORBIDDEN_KEYS = new Set(['__proto__', 'constructor', 'prototype'])

/**
 * The preset with the variant applied. A name that the preset lacks, or a variant that breaks it, gives the preset as
 * it was, so a run never fails on a stale name. The result keeps the whole `variants` list: nothing in it tells which
 * variant was applied.
 */
export function applyVariant<Kind extends Preset>(preset: Kind, variantName: string, log: PresetLog = console): Kind {
  const variant = preset.variants?.find(({ name }) => name === variantName)
  if (!variant) {
    log.warn(`Variant "${variantName}" not found in preset "${preset.name}"`)
    return preset
  }
  const applied = validatePreset(mergeVariant(preset, variant), log)
  return isSameKind(applied, preset) ? applied : preset
}

/** A copy that its run may change, with the named variant applied, else with the first. */
export function presetToRun<Kind extends Preset>(preset: Kind, variant = getFirstVariantName(preset)): Kind {
  return structuredClone(variant === undefined ? preset : applyVariant(preset, variant))
}

function mergeVariant(preset: Preset, variant: PresetVariant): JsonRecord {
  const overrides = isRecord(variant.overrides) ? variant.overrides : {}
  const merged = mergeRecords({ ...preset }, overrides)
  const removed = variant.removeSettings ?? []
  if (removed.length > 0 && Array.isArray(merged.settings)) {
    merged.settings = merged.settings.filter((setting) => !removed.some((label) => label === labelOf(setting)))
  }
  const workflow = ownValue(overrides, 'comfyUiApiWorkflow') ?? undefined
  if (variant.replaceWorkflow && merged.type === 'comfy' && workflow !== undefined) {
    merged.comfyUiApiWorkflow = workflow
  }
  return merged
}

function mergeRecords(target: JsonRecord, overrides: JsonRecord): JsonRecord {
  const merged = { ...target }
  for (const [key, value] of Object.entries(overrides)) {
    if (value === undefined || FORBIDDEN_KEYS.has(key)) continue
    const current = ownValue(target, key)
    if (key === 'settings' && Array.isArray(current) && Array.isArray(value)) {
      merged[key] = mergeSettings(current, value)
    } else {
      merged[key] = isRecord(current) && isRecord(value) ? mergeRecords(current, value) : value
    }
  }
  return merged
}

/** By label: an override needs only the label and what it changes; a new label is added at the end. */
function mergeSettings(target: unknown[], overrides: unknown[]): unknown[] {
  const merged = [...target]
  for (const override of overrides) {
    const at = merged.findIndex((setting) => labelOf(setting) === labelOf(override))
    const current = merged[at]
    if (isRecord(current) && isRecord(override)) merged[at] = { ...current, ...override }
    else merged.push(override)
  }
  return merged
}

function labelOf(setting: unknown): unknown {
  return isRecord(setting) ? setting.label : undefined
}

function ownValue(record: JsonRecord, key: string): unknown {
  return Object.hasOwn(record, key) ? record[key] : undefined
}

function isSameKind<Kind extends Preset>(preset: Preset | undefined, like: Kind): preset is Kind {
  return preset?.type === like.type
}
