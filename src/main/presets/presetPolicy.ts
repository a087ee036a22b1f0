/**
 * Shared Use on the presets that leave the main process: to the window as files, to tools and runs as a catalogue. The
 * policy is made from the live settings at every use, so a changed option counts from the next read on.
 */
import { isRecord } from '../../common/lib/isRecord.ts'
import { applyVariant } from '../../common/lib/presets/applyVariant.ts'
import {
  applySharedUsePolicyToPreset,
  contentPolicyOf,
  presetHasSafetyNode,
  type SharedUseContentPolicy,
} from '../../common/lib/sharedUse/contentPolicy.ts'
import { PresetSchema, type PresetFile } from '../../common/types/preset.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { DemoPresetOverrides, DemoProfile, SharedUsePresetEntry } from '../../common/types/sharedUse.ts'
import type { Log } from '../observability/log.ts'
import type { PresetCatalog } from './presetCatalog.ts'
import { PRESET_LOG_SOURCE } from './presetFiles.ts'

type SettingPatches = DemoPresetOverrides[string]['settings']

/** In letters. The shipped presets need 50,000 at most. */
const MOST_VARIANT_TEXT = 20_000_000

/** The preset files as the window may see them. */
export function presetFilesForWindow(
  files: PresetFile[],
  settings: LocalSettings,
  profile: DemoProfile | null,
): PresetFile[] {
  const allowed = applySharedUsePolicyToFiles(files, contentPolicyOf(settings))
  const guided = settings.isDemoModeEnabled && settings.demoModeGuidance
  return guided && profile ? applyDemoPresetOverrides(allowed, profile.presetOverrides) : allowed
}

/** A file that is no preset passes as it is: the window's own validation refuses it. */
function applySharedUsePolicyToFiles(files: PresetFile[], policy: SharedUseContentPolicy | null): PresetFile[] {
  if (!policy) return files
  return files.flatMap((file) => {
    const preset = PresetSchema.safeParse(parsed(file))
    if (!preset.success) return [file]
    const allowed = applySharedUsePolicyToPreset(preset.data, policy)
    return allowed ? [{ ...file, content: JSON.stringify(allowed) }] : []
  })
}

/** Changes of single settings that a demo profile makes to the presets it names. */
function applyDemoPresetOverrides(files: PresetFile[], overrides: DemoPresetOverrides): PresetFile[] {
  return files.map((file) => {
    const preset = parsed(file)
    if (!isRecord(preset) || typeof preset.name !== 'string' || !Object.hasOwn(overrides, preset.name)) return file
    const patches = overrides[preset.name]?.settings ?? {}
    const variants = Array.isArray(preset.variants)
      ? { variants: preset.variants.map((variant) => patchVariant(variant, patches)) }
      : {}
    return { ...file, content: JSON.stringify({ ...patchSettings(preset, patches), ...variants }) }
  })
}

export function applySharedUsePolicyToCatalog(
  catalog: PresetCatalog,
  policy: SharedUseContentPolicy | null,
): PresetCatalog {
  if (!policy) return catalog
  const allowed = <Preset extends Parameters<typeof applySharedUsePolicyToPreset>[0]>(presets: Map<string, Preset>) =>
    new Map(
      [...presets].flatMap(([name, preset]) => {
        const patched = applySharedUsePolicyToPreset(preset, policy)
        return patched ? [[name, patched]] : []
      }),
    )
  return { comfy: allowed(catalog.comfy), chat: allowed(catalog.chat) }
}

/** Every preset for the administrator's list, with whether it could run under a locked checker. */
export function listSharedUsePresets(catalog: PresetCatalog): SharedUsePresetEntry[] {
  return [
    ...[...catalog.chat.values()].map(({ name, category = 'chat' }) => ({
      name,
      kind: 'chat' as const,
      category,
      hasSafetyNode: true,
    })),
    ...[...catalog.comfy.values()].map((preset) => ({
      name: preset.name,
      kind: 'comfy' as const,
      category: preset.category ?? '',
      hasSafetyNode: presetHasSafetyNode(preset),
    })),
  ]
}

/**
 * Spares the window the check of what is valid, and with it the schemas at its start. Each variant is the whole preset once
 * more: a small file with thousands of them would take all memory, so it is left out.
 */
export function withPreset(file: PresetFile, log: Pick<Log, 'warn'>): PresetFile[] {
  const { data: preset } = PresetSchema.safeParse(parsed(file))
  if (!preset) return [file]
  const { name, variants = [] } = preset
  if (variants.length * file.content.length > MOST_VARIANT_TEXT) {
    log.warn(`Skipping preset "${name}": ${variants.length} variants are too many for its size`, PRESET_LOG_SOURCE)
    return []
  }
  return [{ ...file, preset, variants: variants.map((variant) => applyVariant(preset, variant.name)) }]
}

function parsed({ content }: PresetFile): unknown {
  try {
    return JSON.parse(content)
  } catch {
    return undefined
  }
}

function patchVariant(variant: unknown, patches: SettingPatches): unknown {
  return isRecord(variant) && isRecord(variant.overrides)
    ? { ...variant, overrides: patchSettings(variant.overrides, patches) }
    : variant
}

function patchSettings(holder: Record<string, unknown>, patches: SettingPatches): Record<string, unknown> {
  if (!Array.isArray(holder.settings)) return holder
  const settings = holder.settings.map((setting) =>
    isRecord(setting) && typeof setting.label === 'string' && Object.hasOwn(patches, setting.label)
      ? { ...setting, ...patches[setting.label] }
      : setting,
  )
  return { ...holder, settings }
}
