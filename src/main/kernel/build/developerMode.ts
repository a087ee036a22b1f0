/** Whether the controls and presets for developers are shown: always in development, else as the settings say. */
import { isPackaged } from './buildInfo.ts'

let optedIn = () => false

/** Installs the reader of the settings; read at each call, so a change takes effect without a restart. */
export function setDeveloperModeSettings(readOptIn: () => boolean) {
  optedIn = readOptIn
}

export function isDeveloperMode(): boolean {
  return !isPackaged() || optedIn()
}
