import type { AppErrorSurface } from '../../../common/types/errors.ts'
import type { LocalSettings } from '../../../common/types/settings.ts'
import { explain } from '../../lib/codedTexts.ts'
import { useErrors } from '../errors.ts'

/** Changes machine settings. Answers whether they were; a failure has been reported by then. */
export async function updateLocalSettingsReported(
  changes: Partial<LocalSettings>,
  surface: AppErrorSurface = 'toast',
): Promise<boolean> {
  try {
    const answer = await hostApi.updateLocalSettings(changes)
    if (answer.success) return true
    throw new Error(explain(answer))
  } catch (error) {
    useErrors().report(error, { code: 'settings/update-failed', category: 'setup', surface })
    return false
  }
}
