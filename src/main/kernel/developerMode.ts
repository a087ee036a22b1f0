/** Whether the controls and presets for developers are shown: always in development, else as the settings say. */

let optedIn = () => false

/** Installs the reader of the settings; read at each call, so a change takes effect without a restart. */
export function setDeveloperModeSettings(readOptIn: () => boolean) {
  optedIn = readOptIn
}

export function isDeveloperMode(): boolean {
  return process.env.ZMBX_PACKAGED !== '1' || optedIn()
}
