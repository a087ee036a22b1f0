/** How full the open session's context is, as the gauges take it. Before its first turn the next one's window counts. */
import { computed } from 'vue'
import { useAgentMode } from '../../store/agents/agentMode.ts'
import type { ContextProps } from '../../store/chat/contextUsage.ts'
import { useTextInference } from '../../store/chat/textInference.ts'

export function useContextFill() {
  const agent = useAgentMode()
  return computed((): ContextProps => {
    const usage = agent.contextUsage
    const maxTokens = usage?.contextWindow || useTextInference().effectiveContextWindow
    return {
      usedTokens: usage?.tokens ?? 0,
      usedTokensUnknown: usage?.tokens === null,
      maxTokens,
      maxContextSize: maxTokens,
      usage: agent.lastStepUsage,
    }
  })
}
