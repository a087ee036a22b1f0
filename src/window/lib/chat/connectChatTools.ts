import { canRunTool } from '../../../common/lib/chat/tools/runnableTools.ts'
import { connectChatNeighbours } from '../../store/chat/neighbours.ts'
import { usePresets } from '../../store/presets.ts'
import { createToolCatalogue } from './toolCatalogue.ts'
import { homeAgentTools } from './toolDescriptions.ts'

/** Gives the chat stores the descriptions of their tools, and the presets from which some of them are made. */
export function connectChatTools(): void {
  const presets = usePresets()
  const catalogue = createToolCatalogue({
    presets: () => presets.presets,
    isHidden: presets.isPresetHidden,
    sizesOf: () => [],
  })
  connectChatNeighbours({
    chatTools: {
      ...catalogue,
      homeAgentTools,
      canRun: canRunTool,
      zmbxTools: (choices) =>
        Object.fromEntries(Object.entries(catalogue.zmbxTools(choices)).filter(([name]) => canRunTool(name))),
    },
  })
}
