/** A turn whose model isn't on disk asks its user for the download, and gives its place in the queue away meanwhile. */
import { abortable } from '../../../common/lib/abortable.ts'
import { MODEL_DOWNLOAD_DECLINED, promptHasImageAttachment } from '../../../common/lib/agentCapabilities.ts'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { AgentModeTurnConfig } from '../../../common/types/agent.ts'
import type { MediaRequestBody } from '../../../common/types/asks.ts'
import type { Permissions } from '../../permissions/permissions.ts'
import { LOG_SOURCE, type AgentLog } from '../agentLog.ts'

export const TURN_CANCELLED = 'Agent turn cancelled.'

export interface ModelCheckDeps extends Pick<Permissions, 'requestDownloadConsent'> {
  /** The window knows which models are on disk. */
  missingChatModels(request: Extract<MediaRequestBody, { kind: 'chat-check-models' }>): Promise<unknown[]>
  log: AgentLog
}

/** Whether anything was downloaded, and the turn has given its place away. */
export async function downloadMissingModels(
  { missingChatModels, requestDownloadConsent, log }: ModelCheckDeps,
  { sessionId, readiness, modelConfig }: AgentModeTurnConfig,
  prompt: string,
  signal: AbortSignal,
): Promise<boolean> {
  if (modelConfig.source === 'cloud' || !readiness) return false
  const { serviceName, llmModelName } = readiness
  const needsVision = modelConfig.supportsVision === true && promptHasImageAttachment(prompt)
  const question = missingChatModels({ kind: 'chat-check-models', serviceName, llmModelName, needsVision })
  const missing = await abortable(question, signal, TURN_CANCELLED).catch((error) => {
    if (signal.aborted) throw error
    // The model may well be there.
    log.warn(`could not check the turn's models: ${extractMessage(error)}`, LOG_SOURCE)
    return []
  })
  if (missing.length === 0) return false
  try {
    await requestDownloadConsent(missing, { conversationKey: sessionId, signal })
  } catch (error) {
    const isDeclined = error instanceof Error && 'cancelled' in error && error.cancelled === true
    throw isDeclined && !signal.aborted ? new Error(MODEL_DOWNLOAD_DECLINED, { cause: error }) : error
  }
  return true
}
