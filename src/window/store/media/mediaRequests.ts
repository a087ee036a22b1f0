/**
 * Answers what the main process asks before a media run or an agent's turn: which models are missing. Only the window knows
 * the catalogue and the user's access to the model hub.
 */
import { LOCAL_LLM_SERVICES } from '../../../common/lib/chat/localServices.ts'
import type { MediaRequestPayload, MediaRequestResults } from '../../../common/types/asks.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { RequiredModel } from '../../../common/types/preset.ts'
import { useTextInference } from '../chat/textInference.ts'

/** The main process hears this often that its question isn't forgotten. */
const PING_INTERVAL_MS = 30_000

type MissingComfyModels = (required: RequiredModel[]) => Promise<DownloadModelParam[]>

let started = false

/** Later calls do nothing. */
export function startMediaRequestBridge(getMissingComfyuiBackendModels: MissingComfyModels): void {
  if (started) return
  started = true
  hostApi.artifact.onRequest((request) => void answer(request, getMissingComfyuiBackendModels))
}

async function answer(request: MediaRequestPayload, missingComfyModels: MissingComfyModels): Promise<void> {
  const { requestId } = request
  const tellProgress = () => void hostApi.artifact.respond({ requestId, progress: true })
  // It would ask again if it heard nothing.
  tellProgress()
  const ping = setInterval(tellProgress, PING_INTERVAL_MS)
  try {
    const result = await resultOf(request, missingComfyModels)
    void hostApi.artifact.respond({ requestId, result })
  } catch (error) {
    void hostApi.artifact.respond({ requestId, error: error instanceof Error ? error.message : String(error) })
  } finally {
    clearInterval(ping)
  }
}

async function resultOf(
  request: MediaRequestPayload,
  missingComfyModels: MissingComfyModels,
): Promise<MediaRequestResults[MediaRequestPayload['kind']]> {
  if (request.kind === 'artifact-check-models') return { models: await missingComfyModels(request.requiredModels) }
  const { serviceName, llmModelName, needsVision } = request
  const backend = (['llamaCPP', 'karvex'] as const).find((name) => LOCAL_LLM_SERVICES[name] === serviceName)
  if (!backend) throw new Error(`No local chat backend runs as ${serviceName}`)
  return { models: await useTextInference().getMissingLlmModels(backend, llmModelName, { needsVision }) }
}
