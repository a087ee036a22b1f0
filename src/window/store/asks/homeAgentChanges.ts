/** Writes the changes that a Home Agent conversation asked for, and the user confirmed, into the live chat settings. */
import type { ConfigChange, HomeAgentApplyResult } from '../../../common/types/asks.ts'
import type { LlmBackend } from '../../../common/types/models.ts'
import { useBackendServices } from '../backendServices.ts'
import { backendToService } from '../chat/backends.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../chat/conversationNames.ts'
import { useTextInference } from '../chat/textInference.ts'

/** In the order of the list: a model is looked for under the backend that came before it. */
export async function applyHomeAgentChanges(
  targetBackend: LlmBackend,
  changes: ConfigChange[],
): Promise<HomeAgentApplyResult> {
  const chat = useTextInference()
  // The user may have moved on while the card was open, and the live settings are another preset's now.
  if (chat.activePreset?.name !== HOME_AGENT_CHAT_PRESET_NAME) {
    throw new Error('Home Agent settings can only be changed while the Home Agent preset is active.')
  }
  const service = backendToService[targetBackend]
  let backendChanged = false
  for (const { field, value } of changes) {
    switch (field) {
      case 'model':
        chat.selectModel(targetBackend, String(value))
        break
      case 'embeddingModel':
        chat.selectEmbeddingModel(chat.embeddingBackend, String(value))
        break
      case 'deviceId':
        if (service) await useBackendServices().switchDevice(service, String(value))
        break
      case 'contextSize':
        chat.contextSize = Number(value)
        chat.markContextSizeEdited()
        break
      case 'clearRagDocuments':
        chat.deleteAllFiles()
        break
      default:
        chat.$patch({ [field]: value })
    }
    backendChanged ||=
      ['backend', 'model', 'contextSize'].includes(field) || (field === 'deviceId' && service !== undefined)
  }
  return { backendChanged }
}
