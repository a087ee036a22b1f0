/** What agents can be equipped with here and now. The main process judges it by the folder, the models and the media tools. */
import { shallowRef, watch } from 'vue'
import type { AgentCapabilityInfo } from '../../../../common/types/agent.ts'
import { getAgentToolSpecs } from '../../../lib/chat/agentToolSpecs.ts'
import { useAgentMode } from '../../../store/agents/agentMode.ts'
import { chatTools } from '../../../store/chat/chatTools.ts'
import { useTextInference } from '../../../store/chat/textInference.ts'
import { useErrors } from '../../../store/errors.ts'

/** The panel opens with what it showed last, and nothing in it moves when the answer comes. */
const catalog = shallowRef<readonly AgentCapabilityInfo[]>([])
let newest = 0

export function useCapabilityCatalog() {
  const agent = useAgentMode()
  const chat = useTextInference()

  const query = () => ({
    workspaceDir: agent.workspaceDir || undefined,
    embeddingModel: chat.activeEmbeddingModel,
    toolSpecs: getAgentToolSpecs(chatTools, chat),
  })

  async function refresh(): Promise<void> {
    const question = ++newest
    try {
      const answer = await hostApi.agentMode.listCapabilities(query())
      if (question === newest) catalog.value = answer
    } catch (error) {
      useErrors().report(error, { category: 'backend', code: 'agent/capabilities-unknown', surface: 'silent' })
    }
  }

  watch(() => JSON.stringify(query()), refresh, { immediate: true })
  return { catalog }
}
