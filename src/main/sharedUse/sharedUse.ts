/** Shared Use: the configuration in force, the profile that a station opens with, and what rests while it is switched. */
import { join } from 'node:path'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { told } from '../../common/lib/codedTexts.ts'
import { isKioskWindow } from '../../common/lib/sharedUse/options.ts'
import { resolveProductMode, type LocalSettings } from '../../common/types/settings.ts'
import type { DemoProfile } from '../../common/types/sharedUse.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import { modesDir } from '../kernel/resources/resourcesRoot.ts'
import type { ProductModes } from '../kernel/settings/productModes.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { createDemoModeConfig } from './demoModeConfig.ts'
import { createDemoModeSwitch, type DemoModeSwitchDeps } from './demoModeSwitch.ts'
import { loadDemoProfile, loadModeDemoProfile } from './demoProfile.ts'
import { closeInKiosk, type WaysOut } from './waysOut.ts'

interface SharedUseDeps
  extends
    Pick<ProductModes, 'getModeDemoDir'>,
    Pick<
      DemoModeSwitchDeps,
      'holdUserDataWrites' | 'resumeUserDataWrites' | 'wipeDemoStores' | 'forgetVisitorSettings'
    > {
  events: Pick<EventBus, 'emitFailure'>
  /** The machine's settings as they are now, changed in place. */
  settings: LocalSettings
  writeUserSettings(settings: LocalSettings): void
  invalidatePresetCatalog(): void
  endWork(reason: string): Promise<void>
  waysOut: WaysOut
}

export function createSharedUse({ settings, ...deps }: SharedUseDeps) {
  let demoProfile: DemoProfile | null = null

  const loadProfile = () => {
    demoProfile = loadModeDemoProfile(modesDir(), resolveProductMode(settings), log)
  }
  const config = createDemoModeConfig({
    settings,
    writeUserSettings: deps.writeUserSettings,
    onDemoModeChanged(isEnabled) {
      deps.invalidatePresetCatalog()
      if (isEnabled) loadProfile()
    },
  })
  const demoMode = createDemoModeSwitch({
    ...deps,
    settings,
    config,
    endWork: () => deps.endWork('Shared Use is being switched'),
  })

  return {
    config,
    demoMode,
    currentDemoConfig: demoMode.currentDemoConfig,
    documentGone: demoMode.documentGone,
    getDemoProfile: () => demoProfile,
    loadDemoProfile: loadProfile,
    waysOut: closeInKiosk(
      deps.waysOut,
      () => isKioskWindow(settings),
      () => explainKiosk(deps.events),
    ),

    /** Behind a kiosk lies the owner's desktop. Without a passcode nobody could leave it, so that one can be closed. */
    refuseClose(): boolean {
      const isRefused = isKioskWindow(settings) && Boolean(settings.demoModePasscode)
      if (isRefused) explainKiosk(deps.events)
      return isRefused
    },

    /** For another product mode. A profile that can't be used leaves the old one in place. */
    reloadDemoProfile() {
      try {
        demoProfile = loadDemoProfile(deps.getModeDemoDir(settings), join(modesDir(), 'base', 'demo'), log)
      } catch (error) {
        log.error(`Failed to reload demo profile after settings change: ${extractMessage(error)}`, 'demo-profile')
      }
    },
  }
}

function explainKiosk({ emitFailure }: Pick<EventBus, 'emitFailure'>) {
  emitFailure({
    code: 'demo-mode/no-way-out',
    category: 'setup',
    severity: 'info',
    surface: 'toast',
    ...told('station/no-way-out'),
  })
}
