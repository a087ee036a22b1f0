/** What models are told about the tools of a chat. Their bodies run in the main process. */
import { canRunTool } from '../../../common/lib/chat/tools/runnableTools.ts'
import { DEFAULT_RESOLUTION_CONFIG, getResolutionsFromConfig } from '../../../common/lib/media/resolutions.ts'
import { createToolCatalogue, type MediaToolChoices } from '../../lib/chat/toolCatalogue.ts'
import { homeAgentTools } from '../../lib/chat/toolDescriptions.ts'
import { usePresets } from '../presets.ts'

const catalogue = createToolCatalogue({
  presets: () => usePresets().presets,
  isHidden: (preset) => usePresets().isPresetHidden(preset),
  sizesOf: (config = DEFAULT_RESOLUTION_CONFIG) => getResolutionsFromConfig(config),
})

export const chatTools = {
  ...catalogue,
  homeAgentTools,
  /** Tools are described, and have settings, before anything can run them. */
  canRun: canRunTool,
  /** In the order in which they are offered. */
  zmbxTools: (choices: MediaToolChoices) =>
    Object.fromEntries(Object.entries(catalogue.zmbxTools(choices)).filter(([name]) => canRunTool(name))),
}
