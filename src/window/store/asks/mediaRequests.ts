/**
 * What the main process asks before a media run or an agent's turn: which models are missing. Only the window knows the
 * catalogue and the user's access to the model hub.
 */
import { LOCAL_LLM_SERVICES } from '../../../common/lib/chat/localServices.ts'
import type { MediaRequestPayload, MediaRequestResults } from '../../../common/types/asks.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useTextInference } from '../chat/textInference.ts'

export async function answerMediaRequest(
  request: MediaRequestPayload,
): Promise<MediaRequestResults[MediaRequestPayload['kind']]> {
  if (request.kind === 'artifact-check-models') {
    const { getMissingComfyuiBackendModels } = await whenThere('mediaModels')
    return { models: await getMissingComfyuiBackendModels(request.requiredModels) }
  }
  const { serviceName, llmModelName, needsVision } = request
  const backend = (['llamaCPP', 'karvex'] as const).find((name) => LOCAL_LLM_SERVICES[name] === serviceName)
  if (!backend) throw new Error(`No local chat backend runs as ${serviceName}`)
  return { models: await useTextInference().getMissingLlmModels(backend, llmModelName, { needsVision }) }
}
