/**
 * Document search needs its model before it can read anything. Only the window can ask the user for the download, so the main
 * process asks the window.
 */
import { extractMessage, isCancellation } from '../../../../common/lib/appErrors.ts'
import { backendToZmbxBackendName } from '../../chat/backends.ts'
import { requestDownload } from '../../models/consent.ts'
import { useModels } from '../../models/models.ts'
import type { WindowTool } from './agentRuntimes.ts'

export const prepareEmbeddingModel: WindowTool = async ({ model, backend }, sessionId) => {
  if (typeof model !== 'string' || !model) return { status: 'ready' }
  try {
    const name = backendToZmbxBackendName[backend === 'karvex' ? 'karvex' : 'llamaCPP']
    const checked = await useModels().checkForChat([{ repo_id: model, type: 'embedding', backend: name }])
    const missing = checked.flatMap(({ already_loaded: isThere, ...needed }) => (isThere ? [] : [needed]))
    if (missing.length > 0) await requestDownload(missing, { conversationKey: sessionId })
    return { status: 'ready' }
  } catch (error) {
    return isCancellation(error) ? { status: 'declined' } : { status: 'failed', error: extractMessage(error) }
  }
}
