/** The product mode of this computer as the machine settings keep it, and what Shared Use leaves of it. */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { allowsToolCalling } from '../../common/lib/sharedUse/options.ts'
import type { HardwareRecommendationResult, ProductMode } from '../../common/types/settings.ts'
import { readLocalSettings } from '../lib/openingReads.ts'
import { sharedUseOptions } from '../lib/storage/demoAwareStorage.ts'
import { updateLocalSettingsReported } from './settings/updateLocalSettings.ts'
import { isSettingsLocked } from './sharedUse/lock.ts'

/**
 * Takes the place of an answer when the hardware query throws, so after detectRecommendation the
 * ref is not null whichever way it ended.
 */
const NO_RECOMMENDATION: HardwareRecommendationResult = {
  success: false,
  recommendedMode: 'studio',
  isEarned: false,
  detectedDevices: [],
  hasVoriduGpu: false,
  modeCatalog: [],
}

export const useProductMode = defineStore('productMode', () => {
  /** null: nobody has chosen one yet. */
  const productMode = ref<ProductMode | null>(null)
  // Shallow, since the result is only ever replaced as a whole; null until a detection has ended.
  const hardwareRecommendation = shallowRef<HardwareRecommendationResult | null>(null)
  const isVoriduModeSelected = computed(() => productMode.value === 'voridu')
  /** Fixed for the window's life: entering and leaving Shared Use reload it. */
  const options = sharedUseOptions()
  // Spreading null adds no fields, so without Shared Use the check gets isDemoModeEnabled: false
  // and nothing else.
  const toolCallingAllowed = computed(() => allowsToolCalling({ ...options, isDemoModeEnabled: options !== null }))

  // A failed read is logged and leaves the mode as it was. At the start that is null, which sends
  // ensureReady on to the selection.
  async function hydrateFromMain(): Promise<void> {
    try {
      productMode.value = (await readLocalSettings()).productMode ?? null
    } catch (error) {
      console.error('Failed to hydrate product mode from main:', error)
    }
  }

  // Writes nothing while the mode is null, so an unmade choice never reaches the machine settings
  // from here.
  async function syncToMain(): Promise<void> {
    if (productMode.value) await updateLocalSettingsReported({ productMode: productMode.value })
  }

  async function detectRecommendation(): Promise<void> {
    try {
      hardwareRecommendation.value = await hostApi.detectHardwareForModeRecommendation()
    } catch (error) {
      console.warn('Hardware detection failed, defaulting to studio recommendation:', error)
      hardwareRecommendation.value = NO_RECOMMENDATION
    }
  }

  // The ref changes before the write is awaited: readers see the new mode at once, while the
  // caller can wait for the settings.
  async function selectMode(mode: ProductMode): Promise<void> {
    productMode.value = mode
    await syncToMain()
  }

  async function ensureReady(): Promise<'ready' | 'needsSelection'> {
    await hydrateFromMain()
    if (productMode.value) {
      // Nobody needs its outcome, and the window waits for this answer.
      if (!isSettingsLocked()) void syncToMain()
      return 'ready'
    }
    // Runs only when no mode is stored, and is awaited so that the recommendation is there when
    // the selection is asked for.
    await detectRecommendation()
    return 'needsSelection'
  }

  return {
    productMode,
    hardwareRecommendation,
    isVoriduModeSelected,
    toolCallingAllowed,
    hydrateFromMain,
    syncToMain,
    detectRecommendation,
    selectMode,
    ensureReady,
  }
})
