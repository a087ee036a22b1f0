/**
 * Starts the application and ends it, in an order that matters: what it consists of stands in subsystems.ts. The window's
 * document loads last, because its stores call the main process the moment they are created.
 */
import './kernel/start/plainChecks.ts'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { isRecord } from '../common/lib/isRecord.ts'
import { isOffered } from '../common/lib/languages.ts'
import { areSettingsLocked, isEphemeralSession, isKioskWindow } from '../common/lib/sharedUse/options.ts'
import { startShell, type Shell, type ShellOptions } from '../shell/index.ts'
import { showErrorBox, showMessageBox } from '../shell/system/dialogs.ts'
import type { InstanceLock } from '../shell/system/singleInstance.ts'
import { onSystemShutdown } from '../shell/system/systemShutdown.ts'
import { isPackaged } from './kernel/build/buildInfo.ts'
import { appDataFolder } from './kernel/files/appDataFolder.ts'
import { createCloseCoordinator } from './kernel/lifecycle/closeCoordinator.ts'
import { closeWindows } from './kernel/lifecycle/closeWindows.ts'
import { createQuitPaths } from './kernel/lifecycle/quitPaths.ts'
import { appShutdown } from './kernel/lifecycle/shutdown.ts'
import { externalResourcesDir, writableConfigRoot } from './kernel/resources/resourcesRoot.ts'
import { applyLinuxPlaintextStorageOptIn } from './kernel/start/plainTextSecrets.ts'
import { followLanguage } from './kernel/userTexts.ts'
import { beginInTheme } from './kernel/window/documentTheme.ts'
import { createMainWindow, fitToScreen } from './kernel/window/mainWindow.ts'
import { appLoggerInstance as log } from './observability/appLogger.ts'
import { removeLeftovers, removeSmallPicturesWithoutOriginal, removeUnfinishedWork } from './persist/leftovers.ts'
import { registerRows } from './rows/registerRows.ts'
import { buildSubsystems, type OldestParts } from './subsystems.ts'

/** What the window takes to open once its document has loaded, with room to spare. */
const OPENING_MS = 500
/** An answer that is cut off is stored in a moment. What takes longer must not keep the backends from being stopped. */
const WORK_ENDS_MS = 1000
/** Messengers mostly take a message in less than a second. */
const GOODBYE_MS = 3000

export async function startApplication(
  started: Shell,
  shellOptions: ShellOptions,
  instance: InstanceLock,
  oldestParts: OldestParts,
) {
  log.writeTo(writableConfigRoot(), appDataFolder())

  announce('loading settings')
  const subsystems = buildSubsystems(oldestParts)
  const { machineSettings, userData, sharedUse, secrets, hardware, backends, retrieval, chat, work } = subsystems
  const settings = machineSettings.loadSettings()
  announce('initializing tracing')
  const tracingStarted = subsystems.tracing.start()
  if (settings.isDemoModeEnabled) sharedUse.loadDemoProfile()

  let shell = started
  const isKiosk = isKioskWindow(settings)
  if (isKiosk) {
    // A browser takes this only at its start; the one that runs has shown nothing yet.
    await started.close()
    shell = await startShell({ ...shellOptions, kiosk: true })
  }

  /** Whoever loses the window learns why before the application is gone, too. */
  let crashRead = Promise.resolve()
  const closing = createCloseCoordinator({
    listInFlightWork: subsystems.inFlightWork.list,
    closeAsk: subsystems.closeAsk,
    quit: () => quit.quitApp(),
  })
  async function requestClose(): Promise<void> {
    // Shared Use that was entered later gets its kiosk with the next start.
    if (!isKiosk || !sharedUse.refuseClose()) await closing.requestClose()
  }
  const quit = createQuitPaths({
    shutdown: appShutdown.shutdown,
    requestClose,
    releaseInstance: instance.release,
    exit: (code) => void crashRead.then(() => process.exit(code)),
  })
  /** Whoever waits for an answer on a phone hears that none comes. */
  async function sayGoodbye(): Promise<void> {
    if (!subsystems.homeAgent.isRunning()) return
    await chat.askRenderer({ kind: 'home-agent-goodbye' }, { abortSignal: AbortSignal.timeout(GOODBYE_MS) })
  }
  const teardown = [
    { name: 'channels', run: sayGoodbye },
    { name: 'task runs', run: userData.agentTasks.settleTaskRunsOnQuit },
    { name: 'agent mode', run: subsystems.agents.endAll },
    {
      name: 'running work',
      run: () => work.endWork('The application ends', { limitMs: WORK_ENDS_MS, isApplicationEnding: true }),
    },
    { name: 'MCP servers', run: subsystems.mcp.stopAllMcpServers },
    { name: 'web browser', run: subsystems.webBrowser.destroy },
    { name: 'auto notifications', run: subsystems.agents.stopAutoNotifications },
    { name: 'backend services', run: backends.stop },
    { name: 'retrievalWorker', run: retrieval.worker.kill },
    ...userData.demoWipeSteps,
    { name: 'tracing', run: subsystems.tracing.stop },
    { name: 'camera capture shortcut', run: hardware.camera.unregisterCameraCaptureShortcut },
    { name: 'helper windows', run: () => closeWindows(shell) },
    { name: 'user data', run: userData.finishWrites },
  ]
  for (const step of teardown) appShutdown.register(step)

  announce('initializing event handlers')
  // It waits for other programs most of the time.
  const backendsStarted = backends.start()
  backendsStarted.catch(() => {})
  await userData.open()
  // Before any agent can begin something new.
  void removeUnfinishedWork()
  registerRows(shell, subsystems, { requestClose, relaunchApp: quit.relaunchApp })

  // Nothing runs yet that could be traced.
  await tracingStarted
  announce('initializing service registry')
  await backendsStarted
  // A key ring may ask the user for its password first. Only plain text has to be chosen before anything reads secrets.
  const chooseSecretStorage = () => applyLinuxPlaintextStorageOptIn(secrets, settings, log)
  if (settings.allowPlaintextSecretStorage) await chooseSecretStorage()

  const { readPreferenceSection } = userData.preferences
  followLanguage(async () => {
    const chosen = await readPreferenceSection('language')
    return [settings.languageOverride, isRecord(chosen) && chosen.selected].find(isOffered)
  })
  shell.prepareDocument(beginInTheme(readPreferenceSection))
  // Nothing else may come between: the window has nothing to show before its document.
  announce('creating window')
  const window = await createMainWindow({
    createShellWindow: shell.createWindow,
    icon: join(externalResourcesDir(), 'app-ico.svg'),
    documentUrl: shell.documentUrl,
    onCreated: work.followWindow,
    mayClose: quit.mayClose,
    async readDeveloperSettings() {
      // They would be the way around every lock of a Shared Use station.
      return areSettingsLocked(settings)
        ? { openDevConsoleOnStartup: false }
        : readPreferenceSection('developerSettings')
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
  window.on('pageDestroyed', () => machineSettings.pageGone())
  shell.onWorkAreaChanged((area) => fitToScreen(window, area))

  announce('loading app window')
  await window.load(shell.documentUrl)
  if (shellOptions.developmentServer) log.info(`load url:${shell.documentUrl}`, 'host-backend')

  // The document is there, and its stores still ask: starting programs would hold up their answers.
  await delay(OPENING_MS)
  if (appShutdown.isShuttingDown()) return
  backends.startServices()
  void chat.prepareModelCalls()
  void subsystems.detectMcpServers()
  if (!settings.allowPlaintextSecretStorage) void chooseSecretStorage()
  hardware.startSampling(subsystems.inFlightWork.isAny)
  onSystemShutdown(() => quit.endSession())
  announce('spawning retrieval process')
  retrieval.worker.spawnRetrievalUtilityProcess()
  void removeLeftovers().then(removeSmallPicturesWithoutOriginal)
  // A visitor's last files may have been held, or the application killed, while the owner left Shared Use.
  if (!isEphemeralSession(settings)) void userData.wipeDemo()
  announce('ready')
}

/** Written to the file at once: the last of these lines names the step that a failed start got to. */
function announce(stage: string) {
  log.info(`startup step: ${stage}`, 'host-backend', true)
}
