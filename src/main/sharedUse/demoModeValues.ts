/** The sixteen machine settings that make up Shared Use. They change together, and only through the `demoMode` channels. */
import { SHARED_USE_OPTION_KEYS, pickSharedUseOptions } from '../../common/lib/sharedUse/options.ts'
import type { DemoModeValues } from '../../common/types/sharedUse.ts'

/** In the order in which a machine policy loses them. */
export const DEMO_MODE_KEYS = [
  'isDemoModeEnabled',
  'demoModePasscode',
  'demoModeResetInSeconds',
  ...SHARED_USE_OPTION_KEYS,
] as const satisfies (keyof DemoModeValues)[]

/** Exactly these values of a record that holds more. */
export function pickDemoModeValues(record: DemoModeValues): DemoModeValues {
  const { isDemoModeEnabled, demoModePasscode, demoModeResetInSeconds } = record
  return { isDemoModeEnabled, demoModePasscode, demoModeResetInSeconds, ...pickSharedUseOptions(record) }
}

/** A key counts when it is there, whatever its value. */
export function touchesDemoModeKeys(update: object): boolean {
  return DEMO_MODE_KEYS.some((key) => Object.hasOwn(update, key))
}
