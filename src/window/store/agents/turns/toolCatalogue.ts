/*
 * Keeps one tool catalogue for the whole window, built at the first call and handed out again by
 * later ones.
 */
import { DEFAULT_RESOLUTION_CONFIG, getResolutionsFromConfig } from '../../../../common/lib/media/resolutions.ts'
import { createToolCatalogue, type ToolCatalogue } from '../../../lib/chat/toolCatalogue.ts'
import { usePresets } from '../../presets.ts'

let catalogue: ToolCatalogue | undefined

/** Made from whatever presets there are when it is asked. */
export function agentToolCatalogue(): ToolCatalogue {
  return (catalogue ??= createToolCatalogue({
    // A function, since a list read here would stay as it was at the first call.
    presets: () => usePresets().presets,
    isHidden: (preset) => usePresets().isPresetHidden(preset),
    sizesOf: (config = DEFAULT_RESOLUTION_CONFIG) => getResolutionsFromConfig(config),
  }))
}
