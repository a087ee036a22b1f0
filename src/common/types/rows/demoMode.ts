/** Into Shared Use, out of it, and its settings. */
import { invoke, type IpcMutationResult, type IpcRow } from '../rows.ts'
import type { DemoConfigSaveResult, DemoConfigUpdate, SharedUsePresetEntry } from '../sharedUse.ts'

/**
 * None of these is `lockable`, and `demoMode:leave` must not become so: it would be refused while
 * Shared Use locks the settings, just when it is needed.
 */
export const demoModeRows = {
  'demoMode:leave': invoke<[passcode?: string], IpcMutationResult>(),
  'demoMode:enter': invoke<[], IpcMutationResult>(),
  'demoMode:save': invoke<[update: DemoConfigUpdate], DemoConfigSaveResult>(),
  'demoMode:listPresets': invoke<[], SharedUsePresetEntry[]>(),
  'demoMode:restart': invoke<[], void>(),
} satisfies Record<string, IpcRow>
