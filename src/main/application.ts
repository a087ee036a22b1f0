/**
 * The composition root: the one module that knows every subsystem. It builds them, wires them and ends them, in an
 * order that matters, and owns no rule. The window's document loads last, because its stores call the main process the
 * moment they are created.
 */
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { isKioskWindow } from '../common/lib/sharedUse/options.ts'
import { startShell, type Shell, type ShellOptions } from '../shell/index.ts'
import { showErrorBox, showMessageBox } from '../shell/system/dialogs.ts'
import { createSecrets } from '../shell/system/secrets.ts'
import type { InstanceLock } from '../shell/system/singleInstance.ts'
import { onSystemShutdown } from '../shell/system/systemShutdown.ts'
import { isPackaged } from './kernel/build/buildInfo.ts'
import { setDeveloperModeSettings } from './kernel/build/developerMode.ts'
import { emitFailure } from './kernel/events/eventBus.ts'
import { createHeldFailures } from './kernel/events/heldFailures.ts'
import { appDataFolder } from './kernel/files/appDataFolder.ts'
import { closeWindows } from './kernel/lifecycle/closeWindows.ts'
import { createQuitPaths } from './kernel/lifecycle/quitPaths.ts'
import { appShutdown } from './kernel/lifecycle/shutdown.ts'
import { externalResourcesDir, writableConfigRoot } from './kernel/resources/resourcesRoot.ts'
import { MachineSettings } from './kernel/settings/machineSettings.ts'
import { applyLinuxPlaintextStorageOptIn } from './kernel/start/plainTextSecrets.ts'
import { beginInTheme } from './kernel/window/documentTheme.ts'
import { createMainWindow, fitToScreen } from './kernel/window/mainWindow.ts'
import { appLoggerInstance as log } from './observability/appLogger.ts'
import { settleTaskRunsOnQuit } from './persist/agentTaskFiles.ts'
import { removeLeftovers } from './persist/leftovers.ts'
import { readPreferenceSection } from './persist/preferencesFile.ts'
import { demoWipeSteps, finishUserDataWrites } from './persist/userDataStores.ts'
import { startBackends, startServices, stopBackends } from './wiring/backends.ts'
import { cancelConversationTurn } from './wiring/chat.ts'
import { registerHandlers } from './wiring/handlers.ts'
import { releaseCameraShortcut, startSampling } from './wiring/hardware.ts'
import { retrievalWorker } from './wiring/retrieval.ts'
import { createSharedUse } from './wiring/sharedUse.ts'
import { createUserFolders, wireStores } from './wiring/userData.ts'
import { betweenTurns, createClose, endWork, followWindow } from './wiring/work.ts'

/** What the window takes to open once its document has loaded, with room to spare. */
const OPENING_MS = 500
/** An answer that is cut off is stored in a moment. What takes longer must not keep the backends from being stopped. */
const WORK_ENDS_MS = 1000

export async function startApplication(started: Shell, shellOptions: ShellOptions, instance: InstanceLock) {
  log.writeTo(writableConfigRoot(), appDataFolder())

  announce('loading settings')
  const startFailures = createHeldFailures(emitFailure)
  const machineSettings = new MachineSettings({ log, tellUser: startFailures.tell, sharedUse: () => sharedUse.config })
  const sharedUse = createSharedUse(machineSettings)
  const settings = machineSettings.loadSettings()
  if (settings.isDemoModeEnabled) sharedUse.loadDemoProfile()
  setDeveloperModeSettings(() => settings.showDebugSettingsInUI)
  const secrets = createSecrets(appDataFolder())

  let shell = started
  if (isKioskWindow(settings)) {
    // A browser takes this only at its start; the one that runs has shown nothing yet.
    await started.close()
    shell = await startShell({ ...shellOptions, kiosk: true })
  }

  /** Whoever loses the window learns why before the application is gone, too. */
  let crashRead = Promise.resolve()
  const { requestClose } = createClose(() => quit.quitApp())
  const quit = createQuitPaths({
    shutdown: appShutdown.shutdown,
    requestClose,
    releaseInstance: instance.release,
    exit: (code) => void crashRead.then(() => process.exit(code)),
  })
  const teardown = [
    { name: 'task runs', run: settleTaskRunsOnQuit },
    { name: 'running work', run: () => endWork('The application ends', WORK_ENDS_MS) },
    { name: 'backend services', run: stopBackends },
    { name: 'retrievalWorker', run: retrievalWorker.kill },
    ...demoWipeSteps,
    { name: 'camera capture shortcut', run: releaseCameraShortcut },
    { name: 'helper windows', run: () => closeWindows(shell) },
    { name: 'user data', run: finishUserDataWrites },
  ]
  for (const step of teardown) appShutdown.register(step)

  announce('initializing event handlers')
  // It waits for other programs most of the time.
  const backendsStarted = startBackends(machineSettings, betweenTurns)
  backendsStarted.catch(() => {})
  createUserFolders()
  await wireStores(settings, { tellUser: startFailures.tell, cancelConversationTurn })
  registerHandlers(shell, {
    machineSettings,
    startFailures,
    sharedUse,
    secrets,
    requestClose,
    relaunchApp: quit.relaunchApp,
  })

  announce('initializing service registry')
  await backendsStarted
  // A key ring may ask the user for its password first. Only plain text has to be chosen before anything reads secrets.
  const chooseSecretStorage = () => applyLinuxPlaintextStorageOptIn(secrets, settings, log)
  if (settings.allowPlaintextSecretStorage) await chooseSecretStorage()

  shell.prepareDocument(beginInTheme(readPreferenceSection))
  // Nothing else may come between: the window has nothing to show before its document.
  announce('creating window')
  const window = await createMainWindow({
    createShellWindow: shell.createWindow,
    icon: join(externalResourcesDir(), 'app-ico.svg'),
    documentUrl: shell.documentUrl,
    onCreated: followWindow,
    mayClose: quit.mayClose,
    async readDeveloperSettings() {
      // They would be the way around every lock of a Shared Use station.
      const isLocked = settings.isDemoModeEnabled && settings.demoModeLockSettings
      return isLocked ? { openDevConsoleOnStartup: false } : readPreferenceSection('developerSettings')
    },
    isDevelopment: !isPackaged(),
    openExternal: sharedUse.waysOut.openExternal,
    showCrash(title, message) {
      // Without a display the log has to do.
      crashRead = showErrorBox(title, message).catch(() => {})
      return crashRead
    },
    showMessageBox,
    quit: quit.quitApp,
  })
  window.on('closed', quit.quitApp)
  window.on('pageDestroyed', sharedUse.documentGone)
  shell.onWorkAreaChanged((area) => fitToScreen(window, area))

  announce('loading app window')
  await window.load(shell.documentUrl)
  if (shellOptions.developmentServer) log.info(`load url:${shell.documentUrl}`, 'host-backend')

  // The document is there, and its stores still ask: starting programs would hold up their answers.
  await delay(OPENING_MS)
  if (appShutdown.isShuttingDown()) return
  startServices()
  if (!settings.allowPlaintextSecretStorage) void chooseSecretStorage()
  startSampling()
  onSystemShutdown(() => quit.endSession())
  announce('spawning retrieval process')
  retrievalWorker.spawnRetrievalUtilityProcess()
  void removeLeftovers()
  announce('ready')
}

/** Written to the file at once: the last of these lines names the step that a failed start got to. */
function announce(stage: string) {
  log.info(`startup step: ${stage}`, 'host-backend', true)
}
