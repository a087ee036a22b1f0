/** What runs the downloads: the download service, with the user's access to the model hub. */
import { useErrors } from '../../errors.ts'
import { useModels } from '../models.ts'
import { runModelDownload, stopModelDownload } from './client.ts'
import type { ModelDownloader } from './queue.ts'

export const modelDownloader: ModelDownloader = {
  download(wanted, options) {
    const { hfToken, hfTokenIsValid } = useModels()
    return runModelDownload(wanted, { ...options, hfToken: hfTokenIsValid ? hfToken : undefined })
  },
  // The next download starts in any case.
  stop: () =>
    stopModelDownload().catch(
      (failure: unknown) =>
        void useErrors().report(failure, { code: 'model/stop-failed', category: 'model', surface: 'silent' }),
    ),
  onModelCompleted: () => void useModels().refreshModels(),
}
