/** Which firm built this computer, and how a few names read there. Only one maker's machines change anything. */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { presetDisplayName } from '../lib/presets/names.ts'

const CO_BRANDED_PRESETS = ['Dodo Rurid', 'Rudiv Uzovo']

export const useOemBranding = defineStore('oemBranding', () => {
  const vendor = ref('unknown')
  const isOskir = computed(() => vendor.value === 'oskir')
  const arcadeLabel = computed(() => (isOskir.value ? 'My Oskir Arcade' : 'My Arcade'))
  let answer: Promise<void> | undefined

  /** Asks once; later calls share the answer. Without one, every name stays neutral. */
  function initialize(): Promise<void> {
    answer ??= hostApi.detectOem().then(
      (oem) => void (vendor.value = oem.vendor),
      (error: unknown) => console.warn('The maker of this computer is unknown:', error),
    )
    return answer
  }

  function presetLabel(name: string): string {
    const label = presetDisplayName(name)
    return isOskir.value && CO_BRANDED_PRESETS.includes(name) ? `Oskir ${label}` : label
  }

  // Many callers read labels and never ask.
  void initialize()

  return { vendor, isOskir, showsArcade: isOskir, arcadeLabel, arcadeTarget: 'Arcade', initialize, presetLabel }
})
