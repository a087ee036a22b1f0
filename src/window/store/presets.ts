/**
 * The window's presets: the catalogue, what of it the user may pick here and now, and what is chosen. Creating the store
 * starts the loading; it goes on beside the rest of the start-up.
 */
import { defineStore } from 'pinia'
import { computed } from 'vue'
import type { ChatPreset, ComfyUiPreset, ModeType, Preset } from '../../common/types/preset.ts'
import { trevanePresetHidden } from '../lib/presets/gates.ts'
import { AUDIO_CATEGORY, MODE_TO_CATEGORIES, MODE_TO_PRESET_TYPE } from '../lib/presets/modes.ts'
import { laterStores } from '../parts/laterStores.ts'
import { canHave } from './backends/canHave.ts'
import { useBackendServices } from './backendServices.ts'
import { setUpCatalog } from './presets/catalog.ts'
import { setUpSelection } from './presets/selection.ts'
import { useProductMode } from './productMode.ts'

/** What a media preset lacks before it can run. */
export interface PresetRequirementsData {
  missingModels: { name: string; type: string }[]
  missingCustomNodes: string[]
  missingPythonPackages: string[]
}

export const usePresets = defineStore('presets', () => {
  const catalog = setUpCatalog()
  const selection = setUpSelection(catalog.presets)
  const backends = useBackendServices()
  const productMode = useProductMode()

  /** It isn't named anywhere then. What only has to be installed first is listed, see `presetGate`. */
  function isPresetHidden(preset: Pick<Preset, 'requiresTrevane' | 'requiresService'>): boolean {
    if (preset.requiresService && !canHave(preset.requiresService)) return true
    return trevanePresetHidden(preset, {
      trevaneSsdDetected: backends.trevaneSsdDetected,
      services: backends.info,
      disabledBackends: backends.userDisabledBackends,
    })
  }

  /** Whether a chat preset belongs in the pickers at all. */
  function isOffered(preset: Preset): boolean {
    if (preset.type !== 'chat') return true
    if (preset.excludeFromChatPresetPicker) return false
    if (preset.requiresToolCalling && !productMode.toolCallingAllowed) return false
    return !preset.sttPreset || !productMode.isVoriduModeSelected || hasOtherTranscriber()
  }

  function hasOtherTranscriber(): boolean {
    return laterStores.speechSetup?.hasExternalTranscription === true || backends.find('whisper-backend') !== undefined
  }

  function hasNpu(): boolean {
    return backends.find('karvex-backend')?.devices.some(({ id }) => id.includes('NPU')) === true
  }

  /** Highest priority first; an empty list of categories means any. */
  function getPresetsByCategories(categories: string[], type?: Preset['type']): Preset[] {
    return catalog.presets.value
      .filter((preset) => type === undefined || preset.type === type)
      .filter(({ category = 'uncategorized' }) => categories.length === 0 || categories.includes(category))
      .filter((preset) => isOffered(preset) && !isPresetHidden(preset))
      .sort((a, b) => b.displayPriority - a.displayPriority)
  }

  /** What a mode opens with: the preset last used there, else the first of its list. */
  function firstPresetOf(mode: ModeType): string | undefined {
    const categories = MODE_TO_CATEGORIES[mode]
    return (
      selection.getLastUsedPreset(categories) ?? getPresetsByCategories(categories, MODE_TO_PRESET_TYPE[mode])[0]?.name
    )
  }

  const selectableChatTypePresets = computed(() =>
    catalog.presets.value.filter(
      (preset): preset is ChatPreset =>
        preset.type === 'chat' &&
        isOffered(preset) &&
        (!preset.requiresNpuSupport || hasNpu()) &&
        (!preset.requiresTrevane || backends.isTrevaneBuildUsable),
    ),
  )
  const chatPresets = computed(() =>
    selectableChatTypePresets.value.filter(({ category }) => category !== AUDIO_CATEGORY),
  )
  const audioPresets = computed(() =>
    selectableChatTypePresets.value.filter(({ category }) => category === AUDIO_CATEGORY),
  )

  const mediaPresets = (wanted: string) =>
    computed(() =>
      catalog.presets.value.filter(
        (preset): preset is ComfyUiPreset => preset.type === 'comfy' && preset.category === wanted,
      ),
    )

  void catalog.reloadAfterProductModeChange()

  return {
    ...catalog,
    ...selection,
    isPresetHidden,
    getPresetsByCategories,
    firstPresetOf,
    selectableChatTypePresets,
    chatPresets,
    audioPresets,
    imageGenPresets: mediaPresets('create-images'),
    imageEditPresets: mediaPresets('edit-images'),
    videoPresets: mediaPresets('create-videos'),
  }
})
