/**
 * Which language and embedding models lie on this computer, as the main process lists them. Part of the models store.
 */
import type { Model } from '../../../common/types/models.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'

/** A kind that can't be listed right now keeps what it had; one unreadable folder must not make models seem missing. */
export function setUpDiskListing(): () => Promise<Model[]> {
  const listings = [
    keepLast('ggufLLM', async () =>
      (await hostApi.getDownloadedGGUFLLMs()).map((name): Model => ({ name, type: 'llamaCPP' })),
    ),
    keepLast('karvexLLM', async () =>
      (await hostApi.getDownloadedKarvexLLMModels()).map((name): Model => ({ name, type: 'karvex' })),
    ),
    keepLast('embedding', async () => await hostApi.getDownloadedEmbeddingModels()),
  ]
  return async () => (await Promise.all(listings.map((list) => list()))).flat()
}

function keepLast(pathKey: string, read: () => Promise<Model[]>): () => Promise<Model[]> {
  let last: Model[] = []
  let isUnreadable = false
  return async () => {
    try {
      last = await read()
      isUnreadable = false
    } catch (failure) {
      // Lists are read often: once is enough to say it.
      if (!isUnreadable) {
        useErrors().report(failure, {
          code: 'model/scan-failed',
          category: 'model',
          severity: 'warning',
          userMessage: t('MODEL_MANAGER_SCAN_FAILED_FOLDERS', { folders: pathKey }),
        })
      }
      isUnreadable = true
    }
    return last
  }
}
