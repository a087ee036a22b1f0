/** Shared Use: the configuration in force, the profile that a station opens with, and what rests while it is switched. */
import { join } from 'node:path'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { isKioskWindow } from '../../common/lib/sharedUse/options.ts'
import { resolveProductMode } from '../../common/types/settings.ts'
import type { DemoProfile } from '../../common/types/sharedUse.ts'
import { showSaveDialog } from '../../shell/system/dialogs.ts'
import { openExternal, openFileWithSystem, revealFileInFolder } from '../../shell/system/open.ts'
import { isDeveloperMode } from '../kernel/build/developerMode.ts'
import { emitFailure, getKernelEventWindow } from '../kernel/events/eventBus.ts'
import { modesDir } from '../kernel/resources/resourcesRoot.ts'
import type { MachineSettings } from '../kernel/settings/machineSettings.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { holdUserDataWrites, resumeUserDataWrites, wipeDemoStores } from '../persist/userDataStores.ts'
import { listSharedUsePresets } from '../presets/presetPolicy.ts'
import { buildDemoModeRegistry } from '../rows/demoMode.ts'
import { createDemoModeConfig } from '../sharedUse/demoModeConfig.ts'
import { createDemoModeSwitch } from '../sharedUse/demoModeSwitch.ts'
import { loadDemoProfile, loadModeDemoProfile } from '../sharedUse/demoProfile.ts'
import { closeInKiosk } from '../sharedUse/waysOut.ts'
import { forgetVisitorKeys } from './chat.ts'
import { presetCatalog, productModes } from './machine.ts'
import { endWork } from './work.ts'

/**
 * Keeps the demo profile in one closure variable and ties it to the configuration, the switch and
 * the kiosk rules. A switch goes through `demoMode` and `config`; the configuration calls back
 * `onDemoModeChanged`, which drops the cached presets and, when Shared Use goes on, loads the
 * profile. Others read the profile through `getDemoProfile`, so they see each replacement. The
 * type is derived from the factory, so a member added to its result is known to all users at once.
 */
export type SharedUse = ReturnType<typeof createSharedUse>

export function createSharedUse(machineSettings: MachineSettings) {
  const { settings } = machineSettings
  // `null` until a profile is first loaded. Switching Shared Use off doesn't clear it.
  let demoProfile: DemoProfile | null = null

  const loadProfile = () => {
    // Takes the product mode from the settings at the moment of the call. An error goes on to the
    // caller here, unlike in `reloadDemoProfile`.
    demoProfile = loadModeDemoProfile(modesDir(), resolveProductMode(settings), log)
  }
  const config = createDemoModeConfig({
    settings,
    writeUserSettings: (record) => machineSettings.writeUserSettings(record),
    onDemoModeChanged(isEnabled) {
      // Needed in both directions, since the presets on offer can differ with and without Shared
      // Use; the profile is loaded only on the way in.
      presetCatalog.invalidatePresetCatalog()
      if (isEnabled) loadProfile()
    },
  })
  const demoMode = createDemoModeSwitch({
    settings,
    config,
    endWork: () => endWork('Shared Use is being switched'),
    holdUserDataWrites,
    resumeUserDataWrites,
    // The call of `wipeDemoStores` inside is the imported function, not this method: a method's
    // short form creates no name in its own body. `allSettled` waits for both steps and doesn't
    // reject, so a clipboard that can't be cleared won't stop the wipe. Without a window the
    // second entry is `undefined` and counts as done.
    async wipeDemoStores() {
      forgetVisitorKeys()
      // What somebody has copied, the next one could paste.
      await Promise.allSettled([wipeDemoStores(), getKernelEventWindow()?.clearClipboard()])
    },
  })

  return {
    config,
    currentDemoConfig: demoMode.currentDemoConfig,
    documentGone: demoMode.documentGone,
    // A function, because a plain property would keep the `null` from the time of creation.
    getDemoProfile: () => demoProfile,
    loadDemoProfile: loadProfile,
    waysOut: closeInKiosk(
      { openExternal, openFileWithSystem, revealFileInFolder, showSaveDialog },
      () => isKioskWindow(settings),
      explainKiosk,
    ),

    /** For another product mode. A profile that can't be used leaves the old one in place. */
    reloadDemoProfile() {
      try {
        // The variable changes only after loading has returned, which is why an error keeps the
        // old profile.
        demoProfile = loadDemoProfile(productModes.getModeDemoDir(settings), join(modesDir(), 'base', 'demo'), log)
      } catch (error) {
        // Logged and not thrown again, so the change of settings that led here can go on.
        log.error(`Failed to reload demo profile after settings change: ${extractMessage(error)}`, 'demo-profile')
      }
    },

    // `relaunchApp` arrives only when the handlers are registered, later than this object is made.
    registry: (relaunchApp: () => void) =>
      buildDemoModeRegistry({
        demoMode,
        relaunchApp,
        // Asks the catalog at each call with the mode that the settings name then, so the list
        // follows a change of mode.
        listPresets: async () =>
          listSharedUsePresets(
            await presetCatalog.getPresetCatalog(productModes.getPresetLoadConfig(settings), isDeveloperMode()),
          ),
      }),
  }
}

/**
 * Given to `closeInKiosk` as the explanation for the user: a toast at the level of information, as
 * a closed way out is no error.
 */
function explainKiosk() {
  emitFailure({
    code: 'demo-mode/no-way-out',
    category: 'setup',
    severity: 'info',
    surface: 'toast',
    userMessage: 'Clicking this feature is disabled during demo.',
  })
}
