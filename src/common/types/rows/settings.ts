/** The machine settings, and the facts that the window starts with. */
import type { ModeType } from '../preset.ts'
import { invoke, lockable, type IpcMutationResult, type IpcRow } from '../rows.ts'
import type { BackendLaunchSettings } from '../services.ts'
import type { LocaleSettings, LocalSettings } from '../settings.ts'
import type { DemoModeSettings } from '../sharedUse.ts'

export const settingsRows = {
  getLocaleSettings: invoke<[], LocaleSettings>(),
  updateLocalSettings: lockable(invoke<[updates: Partial<LocalSettings>], IpcMutationResult>()),
  getLocalSettings: invoke<[], LocalSettings>(),
  /** null: the application was started without a start page. */
  getInitialPage: invoke<[], ModeType | null>(),
  getDemoModeSettings: invoke<[], DemoModeSettings>(),
  getBackendLaunchSettings: invoke<[], BackendLaunchSettings>(),
  /** Checked by its handler, as it comes from what an older version stored. */
  migrateBackendLaunchSettings: lockable(invoke<[payload: unknown], IpcMutationResult>()),
} satisfies Record<string, IpcRow>
