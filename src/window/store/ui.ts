/** Which panels are open, and what they are called. Nothing of it outlives the page. */
import { defineStore } from 'pinia'
import { computed, ref, toValue, type ComputedRef, type MaybeRefOrGetter } from 'vue'
import type { ModeType } from '../../common/types/preset.ts'
import { mapModeToLabel } from '../lib/labels.ts'
import { presetToMode } from '../lib/presets/modes.ts'
import { t } from '../lib/texts.ts'
import { useOemBranding } from './oemBranding.ts'
import { usePresets } from './presets.ts'
import { unlessLocked } from './sharedUse/lock.ts'

export const useUIStore = defineStore('ui', () => {
  const showHistory = ref(false)
  const showAppSettings = ref(false)
  /** Whether the settings of the current mode are open. */
  const showSettings = ref(false)
  const showModelManager = ref(false)
  return {
    showHistory,
    openHistory: () => void (showHistory.value = true),
    closeHistory: () => void (showHistory.value = false),
    showAppSettings,
    showSettings,
    openSettings: () => void (showSettings.value = true),
    closeSettings: () => void (showSettings.value = false),
    showModelManager,
    /** Models can be deleted there, and the station's visitors would take them from its owner. */
    openModelManager: () => unlessLocked(() => (showModelManager.value = true)),
    closeModelManager: () => void (showModelManager.value = false),
  }
})

/** "Chat Settings"; in agent mode the settings belong to the agent preset and carry its name. */
export function useModeSettingsLabel(mode: MaybeRefOrGetter<ModeType>): ComputedRef<string> {
  const presets = usePresets()
  const branding = useOemBranding()
  return computed(() => {
    const preset = toValue(mode) === 'agent' ? presets.activePreset : null
    const label =
      preset && presetToMode(preset) === 'agent' ? branding.presetLabel(preset.name) : mapModeToLabel(toValue(mode))
    return t('PROMPT_MODE_SETTINGS', { name: label })
  })
}
