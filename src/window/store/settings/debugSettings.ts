/**
 * Machine settings for support and development. Their controls appear only where the settings file says so, which is read
 * once, before the window mounts: whoever asks `developerMode` gets the same answer for as long as the window lives.
 */
import type { LocalSettings } from '../../../common/types/settings.ts'
import { readLocalSettings } from '../../lib/openingReads.ts'

let snapshot: LocalSettings | null = null

export async function initDebugSettings(): Promise<void> {
  snapshot = await readLocalSettings().catch((error: unknown) => {
    console.error('initDebugSettings: getLocalSettings failed:', error)
    return null
  })
}

export function debugSettingsVisible(): boolean {
  return snapshot?.showDebugSettingsInUI === true
}

export function developerMode(): boolean {
  return globalThis.envVars?.debugToolsEnabled === true || debugSettingsVisible()
}

/** The settings as they were read at the start. */
export function settingsAtStart(): LocalSettings | null {
  return snapshot
}
