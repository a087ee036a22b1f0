import type { AppErrorSurface } from '../../../common/types/errors.ts'
import type { LocalSettings } from '../../../common/types/settings.ts'
import { translateReason } from '../../lib/kernel/mainTexts.ts'
import { useErrors } from '../errors.ts'

/** Changes machine settings. Answers whether they were; a failure has been reported by then. */
export async function updateLocalSettingsReported(
  changes: Partial<LocalSettings>,
  surface: AppErrorSurface = 'toast',
): Promise<boolean> {
  try {
    const answer = await hostApi.updateLocalSettings(changes)
    if (answer.success) return true
    throw new Error(translateReason(answer.error))
  } catch (error) {
    useErrors().report(error, { code: 'settings/update-failed', category: 'setup', surface })
    return false
  }
}
