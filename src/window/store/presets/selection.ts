/**
 * Which preset is active, which variant each preset runs with, and what is stored for each. Switching on the user's behalf
 * is more than this: see presetSwitching.ts. Part of the presets store.
 */
import { computed, ref, watch, type Ref } from 'vue'
import { getFirstVariantName } from '../../../common/lib/presets/firstVariant.ts'
import type { Preset, PresetVariant } from '../../../common/types/preset.ts'
import { isInstalled } from '../../lib/presets/gates.ts'
import { currentPresetName, renamePresetKeys } from '../../lib/presets/names.ts'
import { extendedDescriptionText } from '../../lib/presets/texts.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { useBackendServices } from '../backendServices.ts'
import { useTextInference } from '../chat/textInference.ts'
import { makeFileBackedPreference } from '../preferences/fileBackedPreference.ts'
import { variantOf } from './variants.ts'

/**
 * Stands in for a variant that names no backend, and is listed first among a preset's backends.
 */
const DEFAULT_BACKEND = 'comfyui'

/**
 * Choices are stored by name, not as preset objects. After a reload of the catalogue the computed
 * values find the new object under the same name, and the choice stands.
 */
export function setUpSelection(presets: Ref<Preset[]>) {
  // May name a preset that the list doesn't hold, for instance before the catalogue arrives;
  // `activePreset` is null then.
  const activePresetName = ref<string | null>(null)
  /** The chosen variant of each preset, by the preset's name. */
  const activeVariantName = ref<Record<string, string>>({})
  const settingsPerPreset = ref<Record<string, Record<string, unknown>>>({})
  /** The last quality that was chosen, by the preset's name and then by backend. */
  const lastQualityVariantPerBackend = ref<Record<string, Record<string, string>>>({})
  /** The last preset of each category. */
  const lastUsedPresetName = ref<Record<string, string>>({})

  persistPick('presets', { activePresetName, activeVariantName })
  const preference = makeFileBackedPreference({
    section: 'presets',
    refs: { settingsPerPreset, lastQualityVariantPerBackend, lastUsedPresetName },
    legacyKey: 'presets',
    legacySlim: true,
  })
  // Covers the values that are in place at set-up; `init` repeats it for those the preference
  // brings in.
  followRenames()

  /** Before the window mounts, once. */
  async function init(): Promise<void> {
    await preference.init()
    followRenames()
  }

  // Moves stored names to the current ones, so that a renamed preset keeps its variant, settings
  // and last-used place. Running it again on current names changes nothing in the last-used
  // record.
  function followRenames(): void {
    if (activePresetName.value !== null) activePresetName.value = currentPresetName(activePresetName.value)
    activeVariantName.value = renamePresetKeys(activeVariantName.value)
    settingsPerPreset.value = renamePresetKeys(settingsPerPreset.value)
    lastQualityVariantPerBackend.value = renamePresetKeys(lastQualityVariantPerBackend.value)
    const lastUsed = Object.entries(lastUsedPresetName.value)
    // Here the preset names are the values and the categories the keys, so the key renaming
    // doesn't fit. The record is replaced only if a name has really changed.
    if (lastUsed.some(([, name]) => currentPresetName(name) !== name)) {
      lastUsedPresetName.value = Object.fromEntries(
        lastUsed.map(([category, name]) => [category, currentPresetName(name)]),
      )
    }
  }

  const find = (name: string | null) => presets.value.find((preset) => preset.name === name)
  const variantsOf = (name: string) => find(name)?.variants ?? []
  const activePreset = computed(() => find(activePresetName.value) ?? null)
  const activePresetWithVariant = computed(() => {
    const preset = activePreset.value
    return preset && withVariant(preset, activeVariantName.value[preset.name])
  })

  // For looking at a preset with a given variant without making either active. Undefined if the
  // name isn't in the list.
  function resolvePresetVariant(name: string, variant?: string): Preset | undefined {
    const preset = find(name)
    return preset && withVariant(preset, variant)
  }

  /** null: the preset's first variant. */
  function setActiveVariant(name: string, variant: string | null): void {
    const variants = variantsOf(name)
    // A given name is stored as it is; readers fall back to the first variant if the preset
    // doesn't have it.
    const choice = variant ?? variants[0]?.name
    // Neither a choice nor a variant to default to: the entry is dropped instead of being kept
    // with no value.
    if (choice === undefined) {
      const { [name]: _, ...others } = activeVariantName.value
      activeVariantName.value = others
      return
    }
    activeVariantName.value = { ...activeVariantName.value, [name]: choice }
    const backend = backendOf(variants.find((item) => item.name === choice))
    // Choosing `b`, a variant without a backend, for Fine stores `{ Fine: { comfyui: 'b' } }`.
    // What was last chosen on Fine's other backends stays.
    lastQualityVariantPerBackend.value[name] = { ...lastQualityVariantPerBackend.value[name], [backend]: choice }
  }

  /** Absent for a preset without variants. */
  function getActiveBackend(name: string): string | undefined {
    const variants = variantsOf(name)
    const active = variants.find((variant) => variant.name === activeVariantName.value[name]) ?? variants[0]
    return active && backendOf(active)
  }

  function getDistinctBackendsForPreset(name: string): string[] {
    const backends = [...new Set(variantsOf(name).map(backendOf))]
    // Moves the default to the front and leaves the others in the order of the variants: `x,
    // comfyui, y` becomes `comfyui, x, y`.
    return backends.sort((a, b) => Number(b === DEFAULT_BACKEND) - Number(a === DEFAULT_BACKEND))
  }

  function getVariantsForBackend(name: string, backend: string | undefined): PresetVariant[] {
    // An undefined backend matches nothing, since `backendOf` fills in the default for variants
    // that name none.
    return variantsOf(name).filter((variant) => backendOf(variant) === backend)
  }

  /** The last one used there, else the first whose service is installed, else the first. */
  function pickInitialVariantForBackend(name: string, backend: string): string | undefined {
    const variants = getVariantsForBackend(name, backend)
    const last = lastQualityVariantPerBackend.value[name]?.[backend]
    const services = useBackendServices().info
    const choice =
      variants.find((variant) => variant.name === last) ??
      variants.find(({ requiresService }) => !requiresService || isInstalled(requiresService, services)) ??
      variants[0]
    return choice?.name
  }

  // The order of the categories is the order of preference. Names whose preset is no longer in the
  // list are passed over, so a later category can still answer.
  function getLastUsedPreset(categories: string[]): string | undefined {
    return categories
      .map((category) => lastUsedPresetName.value[category])
      .find((name) => name !== undefined && find(name))
  }

  function setLastUsedPreset(category: string, name: string): void {
    lastUsedPresetName.value[category] = name
  }

  function saveSettingsForPreset(name: string, values: Record<string, unknown>): void {
    // Merged key by key: settings that aren't among the new values keep what was stored.
    settingsPerPreset.value[name] = { ...settingsPerPreset.value[name], ...values }
    // A chat preset loads what the chat settings store keeps for it.
    if (find(name)?.type === 'chat') useTextInference().mergeSettingsOfPreset(name, values)
  }

  /** A preset with variants always runs with one of them. */
  watch(
    activePreset,
    (preset) => {
      if (!preset?.variants?.length) return
      const chosen = activeVariantName.value[preset.name]
      // Also replaces a choice that a reloaded catalogue no longer offers. The watcher runs
      // synchronously, so code that sets the active name finds a variant chosen on its next line
      // and can then override it, as the preset switch does.
      if (!preset.variants.some(({ name }) => name === chosen)) setActiveVariant(preset.name, null)
    },
    { immediate: true, flush: 'sync' },
  )

  return {
    activePresetName,
    activeVariantName,
    settingsPerPreset,
    lastQualityVariantPerBackend,
    lastUsedPresetName,
    init,
    activePreset,
    activePresetWithVariant,
    resolvePresetVariant,
    setActiveVariant,
    getActiveBackend,
    getDistinctBackendsForPreset,
    getVariantsForBackend,
    pickInitialVariantForBackend,
    getLastUsedPreset,
    setLastUsedPreset,
    extendedDescriptionText,
    saveSettingsForPreset,
  }
}

/**
 * An unknown or absent variant gives way to the first one; without a first one the preset itself
 * comes back.
 */
function withVariant(preset: Preset, variant?: string): Preset {
  const name = preset.variants?.some((item) => item.name === variant) ? variant : getFirstVariantName(preset)
  return name === undefined ? preset : variantOf(preset, name)
}

/**
 * Accepts undefined so that a choice not found among the variants is filed under the default
 * backend.
 */
function backendOf(variant: PresetVariant | undefined): string {
  return variant?.backend ?? DEFAULT_BACKEND
}
