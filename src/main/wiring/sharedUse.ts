/** Shared Use: the configuration in force, the profile that a station opens with, and what rests while it is switched. */
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { isKioskWindow } from '../../common/lib/sharedUse/options.ts'
import { resolveProductMode } from '../../common/types/settings.ts'
import type { DemoProfile } from '../../common/types/sharedUse.ts'
import { showSaveDialog } from '../../shell/system/dialogs.ts'
import { openExternal, openFileWithSystem, revealFileInFolder } from '../../shell/system/open.ts'
import { listSharedUsePresets } from '../artifact/presetPolicy.ts'
import { isDeveloperMode } from '../kernel/developerMode.ts'
import { emitFailure } from '../kernel/eventBus.ts'
import { buildDemoModeRegistry } from '../kernel/registries/demoMode.ts'
import { modesDir } from '../kernel/resources/resourcesRoot.ts'
import { loadDemoProfile, loadModeDemoProfile } from '../kernel/settings/demoProfile.ts'
import type { MachineSettings } from '../kernel/settings/machineSettings.ts'
import { createDemoModeConfig } from '../kernel/sharedUse/demoModeConfig.ts'
import { createDemoModeSwitch } from '../kernel/sharedUse/demoModeSwitch.ts'
import { closeInKiosk } from '../kernel/sharedUse/waysOut.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { holdUserDataWrites, resumeUserDataWrites, wipeDemoStores } from '../persist/userDataStores.ts'
import { cancelConversationTurn, openChatTurns } from './chat.ts'
import { presetCatalog, productModes } from './machine.ts'
import { orchestrator } from './work.ts'

export type SharedUse = ReturnType<typeof createSharedUse>

const CANCEL_LIMIT_MS = 5000

export function createSharedUse(machineSettings: MachineSettings) {
  const { settings } = machineSettings
  let demoProfile: DemoProfile | null = null

  const loadProfile = () => {
    demoProfile = loadModeDemoProfile(modesDir(), resolveProductMode(settings), log)
  }
  const config = createDemoModeConfig({
    settings,
    writeUserSettings: (record) => machineSettings.writeUserSettings(record),
    onDemoModeChanged(isEnabled) {
      presetCatalog.invalidatePresetCatalog()
      if (isEnabled) loadProfile()
    },
  })
  const demoMode = createDemoModeSwitch({
    settings,
    config,
    endWork,
    holdUserDataWrites,
    resumeUserDataWrites,
    wipeDemoStores,
  })

  return {
    config,
    currentDemoConfig: demoMode.currentDemoConfig,
    documentGone: demoMode.documentGone,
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
        demoProfile = loadDemoProfile(productModes.getModeDemoDir(settings), join(modesDir(), 'base', 'demo'), log)
      } catch (error) {
        log.error(`Failed to reload demo profile after settings change: ${extractMessage(error)}`, 'demo-profile')
      }
    },

    registry: (relaunchApp: () => void) =>
      buildDemoModeRegistry({
        demoModeConfig: demoMode,
        relaunchApp,
        listPresets: async () =>
          listSharedUsePresets(
            await presetCatalog.getPresetCatalog(productModes.getPresetLoadConfig(settings), isDeveloperMode()),
          ),
      }),
  }
}

function explainKiosk() {
  emitFailure({
    code: 'demo-mode/no-way-out',
    category: 'setup',
    severity: 'info',
    surface: 'toast',
    userMessage: 'Clicking this feature is disabled during demo.',
  })
}

/** Cancels everything that outlives a page, and waits until its last results are handed to the stores. */
async function endWork() {
  for (const { conversationKey } of openChatTurns()) cancelConversationTurn(conversationKey)
  orchestrator.cancelAllArtifactRuns('Shared Use is being switched')
  const giveUpAt = performance.now() + CANCEL_LIMIT_MS
  while (openChatTurns().length + orchestrator.openArtifactRuns().length > 0) {
    if (performance.now() > giveUpAt)
      return log.warn('Some work did not end before Shared Use was switched', 'demo-mode')
    await delay(20)
  }
}
