/** What Shared Use leaves of the prompt bar. It doesn't change while the window lives. */
import { sharedUseOptions } from '../../lib/demoAwareStorage.ts'

/** Only sample prompts can be sent. */
export function isPromptLocked(): boolean {
  return sharedUseOptions()?.demoModePromptDisabled === true
}

export function allowsAttachments(): boolean {
  return sharedUseOptions()?.demoModeAllowAttachments !== false
}
