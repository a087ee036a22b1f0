/**
 * The machine settings and the facts the window starts with. Shared Use is changed through rows of its own, so an
 * update that touches any of its keys is refused whole.
 */
import { z } from 'zod'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { ModeType } from '../../common/types/preset.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import type { settingsRows } from '../../common/types/rows/settings.ts'
import { LegacyLaunchSettingsSchema, type BackendLaunchSettings } from '../../common/types/services.ts'
import { LocalSettingsSchema, type LocalSettings } from '../../common/types/settings.ts'
import type { DemoProfile, EffectiveDemoConfig } from '../../common/types/sharedUse.ts'
import { ipcFail, type InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'
import { touchesDemoModeKeys } from '../sharedUse/demoModeValues.ts'

export interface SettingsDeps {
  /** The live record, changed in place and never replaced. */
  settings: LocalSettings
  /** Changes nothing when the merged record is invalid; saves it otherwise. */
  updateSettings(changes: Partial<LocalSettings>): IpcMutationResult
  /** The operating system's, such as "en-US". */
  locale(): string
  commandLine: readonly string[]
  /** Answers once no change of Shared Use is under way. */
  currentDemoConfig(): Promise<EffectiveDemoConfig>
  getDemoProfile(): DemoProfile | null
  /** Loads the demo profile of the settings' product mode; a failure is logged and keeps the old one. */
  reloadDemoProfile(): void
  invalidatePresetCatalog(): void
  /** The services that the automatic start skips. */
  setDisabledBackends(serviceNames: LocalSettings['disabledBackends']): void
  log: Pick<Log, 'info' | 'warn'>
}

export function buildSettingsRegistry(deps: SettingsDeps): InvokeHandlers<typeof settingsRows> {
  const { settings } = deps
  return {
    getLocaleSettings: () => ({ locale: deps.locale(), languageOverride: settings.languageOverride }),
    getLocalSettings() {
      const { demoModePasscode: _, ...readable } = LocalSettingsSchema.parse(settings)
      return readable
    },
    updateLocalSettings: (_context, updates) => updateLocalSettings(deps, updates),
    getBackendLaunchSettings: () => launchSettings(settings),
    migrateBackendLaunchSettings: (_context, payload) => migrateLaunchSettings(deps, payload),
    getDemoModeSettings: async () => ({ ...(await deps.currentDemoConfig()), profile: deps.getDemoProfile() }),
    getInitialPage: () => startPage(deps.commandLine),
  }
}

function updateLocalSettings(deps: SettingsDeps, updates: Partial<LocalSettings>): IpcMutationResult {
  if (!isRecord(updates)) return ipcFail('settings updates must be an object')
  if (touchesDemoModeKeys(updates)) {
    const keys = Object.keys(updates).join(', ')
    deps.log.warn(`Refused a Demo Mode settings change via updateLocalSettings: ${keys}`, 'demo-mode')
    return { success: false, error: 'Demo Mode settings are changed through demoMode:* only' }
  }
  const result = deps.updateSettings(updates)
  // What follows reads the live record, so it is right for a refused update and for one that couldn't be saved, too.
  if ('productMode' in updates || 'showDebugSettingsInUI' in updates) deps.invalidatePresetCatalog()
  if ('productMode' in updates && deps.settings.isDemoModeEnabled) deps.reloadDemoProfile()
  if (updates.disabledBackends) deps.setDisabledBackends(deps.settings.disabledBackends)
  if (result.success) deps.log.info(`Updated local settings: ${JSON.stringify(updates)}`, 'host-backend')
  return result
}

function launchSettings(settings: LocalSettings): BackendLaunchSettings {
  return {
    versionOverrides: settings.versionOverrides,
    comfyUiParameters: settings.comfyUiParameters,
    llamaCppParameters: settings.llamaCppParameters,
    llamaCppBuildVariant: settings.llamaCppBuildVariant,
    llamaCppOffloadDrive: settings.llamaCppOffloadDrive,
    karvexKvCacheU4: settings.karvexKvCacheU4,
    lastSelectedDevicePerBackend: settings.lastSelectedDevicePerBackend,
  }
}

/** Takes each flag only while its setting still holds the default, so no later choice is lost. */
function migrateLaunchSettings({ settings, updateSettings }: SettingsDeps, payload: unknown): IpcMutationResult {
  const legacy = LegacyLaunchSettingsSchema.safeParse(payload)
  if (!legacy.success) {
    return { success: false, error: `invalid launch settings payload: ${z.prettifyError(legacy.error)}` }
  }
  const old = legacy.data
  const pinned = Object.keys(settings.versionOverrides).length > 0
  return updateSettings({
    comfyUiParameters: settings.comfyUiParameters ?? old.comfyUiParameters ?? null,
    llamaCppParameters: settings.llamaCppParameters ?? old.llamaCppParameters ?? null,
    llamaCppOffloadDrive: settings.llamaCppOffloadDrive ?? old.llamaCppOffloadDrive ?? null,
    llamaCppBuildVariant: old.llamaCppBuildVariant === 'ssd-offload' ? 'ssd-offload' : settings.llamaCppBuildVariant,
    karvexKvCacheU4: settings.karvexKvCacheU4 || old.karvexKvCacheU4 === true,
    versionOverrides: pinned ? settings.versionOverrides : (old.versionOverrides ?? {}),
  })
}

const START_PAGES: readonly ModeType[] = ['chat', 'audio', 'imageGen', 'imageEdit', 'video']

/** The mode that `--start-page=` names; null leaves the window in its last one. */
function startPage(commandLine: readonly string[]): ModeType | null {
  const argument = commandLine.find((text) => text.startsWith('--start-page='))
  if (argument === undefined) return null
  const asked = argument.split('=')[1]
  return START_PAGES.find((page) => page === asked) ?? 'chat'
}
