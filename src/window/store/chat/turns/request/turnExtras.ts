/**
 * Everything that the main process needs for a turn beside its messages. It comes from what the turn took at its start; only
 * the tools are asked for now, because MCP servers come and go.
 */
import { withResponseLanguage } from '../../../../../common/lib/chat/responseLanguage.ts'
import type { ChatTurnRequest } from '../../../../../common/types/chat.ts'
import { t } from '../../../../lib/texts.ts'
import { laterStores } from '../../../../parts/laterStores.ts'
import { useActivities } from '../../../activities.ts'
import { useI18N } from '../../../i18n.ts'
import { useDeveloperSettings } from '../../../settings/developerSettings.ts'
import { chatTools } from '../../chatTools.ts'
import { HOME_AGENT_CHAT_PRESET_NAME, useConversations } from '../../conversations.ts'
import { describeForHomeAgent } from './homeAgentPicture.ts'
import { buildChatModelConfig, buildChatRagRequest } from './modelConfig.ts'
import type { ChatTurnSettings } from './turnSettings.ts'
import { resolveTurnTools } from './turnTools.ts'

export { mayCaptureScreenshot } from './turnTools.ts'

/** The transport adds the rest, and the open chat what is stored with the thread. */
export type ChatTurnExtras = Omit<ChatTurnRequest, 'conversationKey' | 'trigger' | 'messages' | 'persist'>

/** `ragQuery`: the question that documents are searched for. */
export async function buildTurnExtras(turn: ChatTurnSettings, ragQuery?: string): Promise<ChatTurnExtras> {
  const { conversationKey, settings, screenshotWindow } = turn
  const conversations = useConversations()
  const isHomeAgent = turn.preset?.name === HOME_AGENT_CHAT_PRESET_NAME

  const tools = await useActivities().track(
    { category: 'tools', label: t('COM_ACTIVITY_PREPARING_TOOLS'), scope: { kind: 'chat', conversationKey } },
    () => resolveTurnTools(turn),
  )
  const offers = (name: string) => tools.some((tool) => tool.name === name)
  const meta = conversations.getThreadMeta(conversationKey)

  return {
    model: buildChatModelConfig(turn),
    systemPrompt: withResponseLanguage(settings.systemPrompt, useI18N().langName),
    tools,
    repairData:
      tools.length === 0
        ? undefined
        : {
            comfyUI: offers('comfyUI') ? chatTools.createToolRepairData(settings) : undefined,
            comfyUiImageEdit: offers('comfyUiImageEdit') ? chatTools.createEditToolRepairData(settings) : undefined,
          },
    rag: ragQuery ? buildChatRagRequest(ragQuery, turn) : undefined,
    keepModelsLoaded: useDeveloperSettings().keepModelsLoaded,
    mediaAgent: offers('media') ? chatTools.serializeMediaAgentInner(settings) : undefined,
    includeMcpInstructions: settings.mcpToolsEnabled,
    screenshotWindow: screenshotWindow ?? undefined,
    conversationLabel: offers('synthesizeTextToSpeech')
      ? laterStores.speech?.conversationLabelForTtsFile(
          conversationKey,
          conversations.conversationList[conversationKey] ?? [],
          meta,
        )
      : undefined,
    homeAgentInference: isHomeAgent ? describeForHomeAgent(turn) : undefined,
    homeAgentDiagnostics: isHomeAgent,
  }
}
