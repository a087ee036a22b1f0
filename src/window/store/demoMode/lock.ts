/** A locked Shared Use station still shows what it doesn't offer, and tells whoever tries it. */
import { sharedUseOptions } from '../../lib/demoAwareStorage.ts'
import { t } from '../../lib/texts.ts'
import { toast } from '../toast.ts'

/** It doesn't change while the window lives. */
export function isSettingsLocked(): boolean {
  return sharedUseOptions()?.demoModeLockSettings === true
}

export function explainLock(): void {
  toast.show(t('DEMO_MODE_BLOCKED'))
}
