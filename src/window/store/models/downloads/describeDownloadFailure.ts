/*
 * Builds the one line of text that tells why a download failed: a sentence chosen by `errType`,
 * then what `say` makes of the service's code and reason.
 */
import { say } from '../../../lib/codedTexts.ts'
import { t } from '../../../lib/texts.ts'
import type { ModelDownloadError } from './client.ts'
import { shownSize } from './figures.ts'

/** For the user: what went wrong, and what exactly the service says of it. */
export function describeDownloadFailure(detail: ModelDownloadError | undefined): string {
  // An empty part is dropped before joining, so it leaves no stray space.
  return [kindOfFailure(detail), say(detail?.coded, detail?.reason ?? '')].filter(Boolean).join(' ')
}

function kindOfFailure(detail: ModelDownloadError | undefined): string {
  // Without a detail this is undefined and falls to the default, so the line still opens with a
  // text.
  switch (detail?.errType) {
    case 'not_enough_disk_space':
      return t('ERR_NOT_ENOUGH_DISK_SPACE', {
        requires_space: shownSize(detail.requiresSpace),
        free_space: shownSize(detail.freeSpace),
      })
    case 'repositories_not_found':
      return t('ERROR_REPO_NOT_EXISTS')
    case 'download_exception':
      return t('ERR_DOWNLOAD_FAILED')
    case 'runtime_error':
      return t('ERROR_RUNTIME_ERROR')
    default:
      return t('ERROR_GENERATE_UNKONW_EXCEPTION')
  }
}
