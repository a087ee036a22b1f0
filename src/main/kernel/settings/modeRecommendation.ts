/** Which product mode suits a machine, by the GPUs found in it. */
import type { ProductMode, ProductModeCatalogEntry, ProductModeFile } from '../../../common/types/settings.ts'

interface FoundGpus {
  /** PCI device ids, in any letter case. */
  deviceIds: string[]
  hasVoridu: boolean
}

interface ModeRecommendation {
  recommendedMode: ProductMode
  /** A card that was found speaks for it. */
  isEarned: boolean
  /** Every mode as the setup wizard lists them. */
  modeCatalog: ProductModeCatalogEntry[]
}

export function recommendMode(modes: ProductModeFile[], gpus: FoundGpus): ModeRecommendation {
  const found = new Set(gpus.deviceIds.map((id) => id.toLowerCase()))
  const listed = modes.toSorted((a, b) => a.displayOrder - b.displayOrder)
  const suitable = listed.filter((mode) =>
    mode.mode === 'voridu'
      ? gpus.hasVoridu && mode.recommendForVoridu
      : mode.recommendForDravixDeviceIds.some((id) => found.has(id.toLowerCase())),
  )
  // Sorting keeps the listed order among equals.
  const best = suitable.toSorted((a, b) => b.priority - a.priority)[0]
  return {
    recommendedMode: best?.mode ?? 'studio',
    isEarned: best !== undefined,
    modeCatalog: listed.map(({ mode, experimental, ui }) => ({ mode, experimental, ui })),
  }
}
