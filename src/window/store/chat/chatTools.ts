/** What models are told about the tools of chats and agents. Their bodies run in the main process. */
import { DEFAULT_RESOLUTION_CONFIG, getResolutionsFromConfig } from '../../../common/lib/media/resolutions.ts'
import { createToolCatalogue } from '../../lib/chat/toolCatalogue.ts'
import { homeAgentTools } from '../../lib/chat/toolDescriptions.ts'
import { usePresets } from '../presets.ts'
import { dummyWorkflowsOnly, isDummyWorkflow } from '../presets/dummiesOnly.ts'

const catalogue = createToolCatalogue({
  presets: () => usePresets().presets,
  isHidden: (preset) => usePresets().isPresetHidden(preset) || (dummyWorkflowsOnly() && !isDummyWorkflow(preset.name)),
  sizesOf: (config = DEFAULT_RESOLUTION_CONFIG) => getResolutionsFromConfig(config),
})

export const chatTools = {
  ...catalogue,
  homeAgentTools,
}
