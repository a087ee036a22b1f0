/** Gives the download queue its service. Without it every download fails. */
import { useErrors } from '../../errors.ts'
import { useModels } from '../models.ts'
import { runModelDownload, stopModelDownload } from './client.ts'
import { registerModelDownloader } from './modelDownloads.ts'

export function startModelDownloader(): void {
  const models = useModels()
  const errors = useErrors()
  registerModelDownloader({
    download: (wanted, options) =>
      runModelDownload(wanted, { ...options, hfToken: models.hfTokenIsValid ? models.hfToken : undefined }),
    // The next download starts in any case.
    stop: () =>
      stopModelDownload().catch(
        (failure: unknown) =>
          void errors.report(failure, { code: 'model/stop-failed', category: 'model', surface: 'silent' }),
      ),
    onModelCompleted: () => void models.refreshModels(),
  })
}
