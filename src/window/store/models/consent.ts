/**
 * How the window asks before something is downloaded or needs a lot of memory. The main process knows what the user
 * agreed to in advance; when there is a question left, it puts it back to this window (prompts/). A refusal is no
 * failure: tell it by `isCancellation`, never by its text.
 */
import { createCancellation, isCancellation } from '../../../common/lib/appErrors.ts'
import { cloneForIpc } from '../../../common/lib/cloneForIpc.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { DownloadConsentOptions, VramWarningRequest } from '../../../common/types/permissions.ts'

/** Settles when every model is there. A turn names its conversation, which then shows the progress. */
export async function requestDownload(
  models: readonly DownloadModelParam[],
  options?: DownloadConsentOptions,
): Promise<void> {
  const answer = await hostApi.permissions.requestDownload(cloneForIpc([...models]), options)
  if (answer.success) return
  throw answer.cancelled ? createCancellation({ technicalMessage: answer.error }) : new Error(answer.error)
}

/** The same, with a refusal as an answer. */
export async function requestDownloadConsent(
  models: readonly DownloadModelParam[],
  options?: DownloadConsentOptions,
): Promise<boolean> {
  try {
    await requestDownload(models, options)
    return true
  } catch (failure) {
    if (isCancellation(failure)) return false
    throw failure
  }
}

/** Whether the preset may run; the message is Markdown. */
export async function requestVramWarning(request: VramWarningRequest): Promise<boolean> {
  const answer = await hostApi.permissions.requestVramWarning(request)
  if (!answer.success) throw new Error(answer.error)
  return answer.confirmed
}
