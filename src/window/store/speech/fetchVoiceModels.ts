import { createCancellation, isCancellation } from '../../../common/lib/appErrors.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import { requestDownload } from '../models/consent.ts'

/** Asks for what an engine speaks with. A no is a cancellation that tells whoever wanted speech, also a model, what is missing. */
export async function fetchVoiceModels(missing: readonly DownloadModelParam[], whenDeclined: string): Promise<void> {
  try {
    await requestDownload(missing)
  } catch (failure) {
    if (!isCancellation(failure)) throw failure
    throw createCancellation({ userMessage: whenDeclined, technicalMessage: whenDeclined })
  }
}
