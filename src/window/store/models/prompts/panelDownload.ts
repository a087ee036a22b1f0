/**
 * A run that no turn owns lacks models. The download dialog asks and shows the progress by itself. One wait spans all
 * of it, from before the dialog is shown, so that a needed model that is on its way elsewhere can't fail unnoticed.
 */
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { modelDownloads, throwUnlessDone } from '../downloads/modelDownloads.ts'
import { askOnDesktop } from './desktopQuestion.ts'
import { declined, without, type PromptProgress } from './turnDownload.ts'

export async function downloadForPanel({
  models,
  requestId,
  signal,
  answered,
}: PromptProgress & { models: DownloadModelParam[]; requestId: string }): Promise<void> {
  const group = `panel:${requestId}`
  const waiter = modelDownloads().waiter(group)
  const uncovered = waiter.attach(models)
  const joined = uncovered.length === 0
  const question = askOnDesktop(joined ? models : uncovered, {
    mode: 'progress',
    group,
    waiter,
    joined,
    alreadyDownloading: joined ? [] : without(models, uncovered),
    onConfirm: answered,
  })
  if (joined) {
    waiter.release()
    answered()
  }
  try {
    await Promise.race([
      question.done,
      // The dialog shows a failure, and may try again.
      waiter.settled.then(async (outcome) => {
        if (outcome.state === 'failed') await question.done
        else throwUnlessDone(outcome, () => declined('Download cancelled'))
      }),
      dropped(signal),
    ])
  } finally {
    question.dismiss()
    modelDownloads().detachGroup(group)
  }
}

function dropped(signal: AbortSignal): Promise<never> {
  return new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(declined('The prompt was dropped')), { once: true })
  })
}
