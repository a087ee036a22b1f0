/**
 * What a Shared Use station leaves to its visitors. It still shows what it doesn't offer, and tells whoever tries it. None of
 * this changes while the window lives.
 */
import { sharedUseOptions } from '../../lib/storage/demoAwareStorage.ts'
import { t } from '../../lib/texts.ts'
import { toast } from '../toast.ts'

export function isSettingsLocked(): boolean {
  return sharedUseOptions()?.demoModeLockSettings === true
}

/** Only sample prompts can be sent. */
export function isPromptLocked(): boolean {
  return sharedUseOptions()?.demoModePromptDisabled === true
}

export function allowsAttachments(): boolean {
  return sharedUseOptions()?.demoModeAllowAttachments !== false
}

/** The window can't be put away. */
export function isKiosk(): boolean {
  return sharedUseOptions()?.demoModeKiosk === true
}

export function explainLock(): void {
  toast.show(t('DEMO_MODE_BLOCKED'))
}

/** For the ways to what the main process refuses while the settings are locked. */
export function unlessLocked(work: () => void): void {
  if (isSettingsLocked()) explainLock()
  else work()
}
