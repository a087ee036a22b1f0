/** Gives every channel of the wire its answer, by what the subsystems offer. */
import { join } from 'node:path'
import { allowsToolCalling, areSettingsLocked } from '../../common/lib/sharedUse/options.ts'
import type { Shell } from '../../shell/index.ts'
import { showMessageBox } from '../../shell/system/dialogs.ts'
import { startFileDrag } from '../../shell/system/open.ts'
import { COMFYUI_DEFAULT_PARAMETERS } from '../adapters/backends/comfyUi/launchFlags.ts'
import { LLAMACPP_DEFAULT_PARAMETERS } from '../adapters/backends/llamaCpp/parameters.ts'
import { classifyDetectedDevices, detectGpuHardwareDevices } from '../adapters/hardware/hardwareDiscovery.ts'
import { isAutoDetectId } from '../adapters/mcp/autoDetection.ts'
import { saveFileCopy } from '../agent/files/saveFileCopy.ts'
import { fetchRemote } from '../chat/model/httpClients.ts'
import { buildInfo } from '../kernel/build/buildInfo.ts'
import { externalResourcesDir } from '../kernel/resources/resourcesRoot.ts'
import { ipcErrorText } from '../kernel/wire/ipc.ts'
import { registerAll } from '../kernel/wire/registerAll.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { getAudioDir, getMediaDir } from '../persist/userDataPaths.ts'
import type { Subsystems } from '../subsystems.ts'
import { buildAgentModeRegistry, buildAgentModeSendRegistry } from './agentMode.ts'
import { buildAgentStoresRegistry } from './agentStores.ts'
import { buildArtifactRegistry } from './artifact.ts'
import { buildCameraCaptureRegistry, buildScreenshotRegistry, buildScreenshotSendRegistry } from './capture.ts'
import { buildChatLoadRegistry, buildChatRegistry } from './chat.ts'
import { buildCloudProviderRegistry } from './cloudProvider.ts'
import { buildComfyuiRegistry } from './comfyui.ts'
import { buildConversationsRegistry } from './conversations.ts'
import { buildDemoModeRegistry } from './demoMode.ts'
import { buildDevicesRegistry } from './devices.ts'
import { buildFilesRegistry } from './files.ts'
import { buildGamesRegistry } from './games.ts'
import { buildHardwareRegistry } from './hardware.ts'
import { buildHomeAgentRegistry } from './homeAgent.ts'
import { buildKernelRegistry } from './kernel.ts'
import { buildLifecycleSendRegistry } from './lifecycle.ts'
import { buildMcpRegistry, buildMcpSendRegistry } from './mcp.ts'
import { buildMediaItemsRegistry } from './mediaItems.ts'
import { buildModelsRegistry } from './models.ts'
import { buildModelServersRegistry } from './modelServers.ts'
import { buildNotificationsRegistry, buildNotificationsSendRegistry } from './notifications.ts'
import { buildPermissionsRegistry, buildPermissionsSendRegistry } from './permissions.ts'
import { buildPreferencesRegistry } from './preferences.ts'
import { buildPresetsRegistry } from './presets.ts'
import { buildQuestionsSendRegistry } from './questions.ts'
import { buildRagDocumentsRegistry } from './ragDocuments.ts'
import { buildRetrievalRegistry, buildRetrievalSendRegistry } from './retrieval.ts'
import { buildSafeStorageRegistry } from './safeStorage.ts'
import { buildServicesRegistry } from './services.ts'
import { buildSettingsRegistry } from './settings.ts'
import { buildTracingRegistry, buildTracingSendRegistry } from './tracing.ts'
import { buildUploadsRegistry } from './uploads.ts'
import { buildWebBrowserRegistry } from './webBrowser.ts'
import { buildWindowRegistry, buildWindowSendRegistry } from './window.ts'

const SOURCE = 'host-backend'

/**
 * Both ways go to the rows of Shared Use, and requestClose also serves the lifecycle sends. They
 * come in as a parameter because they are not among the subsystems.
 */
interface QuitPaths {
  requestClose(): void
  relaunchApp(): void
}

/** Called once, before the window's document can ask anything. */
export function registerRows(shell: Shell, subsystems: Subsystems, quit: QuitPaths) {
  // Taken apart once, when the rows are registered. What can change later therefore has to be
  // reached through a function or through an object that is changed in place, as with the settings
  // below.
  const {
    events,
    machineSettings,
    userData,
    versions,
    startFailures,
    secrets,
    zmbxMedia,
    hardware,
    backends,
    chat,
    sharedUse,
    presets,
  } = subsystems
  // One object that many registries share. They read its fields when a row is called, so replacing
  // the object instead of changing it would leave them with the old values.
  const { settings } = machineSettings
  // Kept as a function and called when a row needs it, because its result may still be undefined;
  // the calls below allow for that with ?.
  const { services } = backends
  // Both are passed on without the questions object, so they can't count on it as their this. The
  // answer function serves three registries: chat, artifact and permissions.
  const { answer, heard } = subsystems.questions
  const { waysOut } = sharedUse
  const dialogs = { ...waysOut, showMessageBox }
  // Bound, because the registries call it as a function of their own deps. Unbound, its this would
  // be those deps and not the machine settings. For the same reason resolveModels is bound below.
  const updateSettings = machineSettings.update.bind(machineSettings)
  // Shared by the file rows and the window sends, so that both resolve media paths and addresses
  // in the same way.
  const assets = {
    getMediaDir,
    getLocalPathFromZmbxMediaUrl: zmbxMedia.getLocalPathFromZmbxMediaUrl,
    // Looked up at each call, so an address that changes is seen. It gives undefined as long as
    // there is no such service.
    comfyUiBaseUrl: () => backends.service('comfyui-backend')?.baseUrl,
  }
  // Used in two places: the media actions of agent mode take its result directly, while the
  // window's send wraps it in inBackground, as nobody waits there.
  const startDrag = (path: string) => startFileDrag(path, join(externalResourcesDir(), 'cam.png'))

  // Settings that are locked count as open while isSettingUp is true. As a function it is
  // evaluated anew each time, so the end of the setup brings the lock back without registering
  // anything again.
  const isLocked = () => areSettingsLocked(settings) && !machineSettings.isSettingUp

  // Two tables go in: invokes, which answer, and sends, which don't. The builders' results are
  // merged by spreading, so if two of them had the same channel name, the later one would silently
  // replace the earlier. The lock is passed beside the tables, and some builders get it in their
  // deps as well.
  registerAll(shell.ipc, isLocked, {
    invokes: {
      ...buildKernelRegistry({
        getKernelSnapshot() {
          // Held in a constant because the release has to come between taking the snapshot and
          // returning it. What the release sends out is then newer than the snapshot that the
          // window applies it to.
          const snapshot = events.getKernelSnapshot()
          // The window listens now, and applies what comes after this snapshot: also what went wrong before it existed.
          startFailures.release()
          return snapshot
        },
      }),
      ...buildSettingsRegistry({
        settings,
        updateSettings,
        // What Intl would tell, without the 10 ms that its first use takes.
        locale: () => navigator.language,
        commandLine: process.argv,
        ...sharedUse,
        invalidatePresetCatalog: presets.invalidatePresetCatalog,
        // If there are no services yet, the ?. skips the call and nothing fails.
        setDisabledBackends: (names) => services()?.setDisabledBackends(names),
        log,
      }),
      ...buildDevicesRegistry({
        settings,
        // The arrow passes no arguments on, so whatever a row hands over can't change how the
        // devices are detected.
        detectGpuHardwareDevices: () => detectGpuHardwareDevices(),
        classifyDetectedDevices,
        loadProductModeConfigs: subsystems.productModes.loadProductModeConfigs,
        log,
      }),
      ...buildModelsRegistry({
        settings,
        folders: subsystems.modelFolders,
        resolveModels: versions.resolveModels.bind(versions),
        version: buildInfo().productVersion,
        revealInFolder: waysOut.revealFileInFolder,
        fetchRemote,
        // Asked at each call, and undefined while there is no such backend, so the model rows must
        // cope without this folder.
        comfyUiModels: () => backends.comfyUi()?.modelsFolder,
        log,
      }),
      ...buildPresetsRegistry({
        ...presets,
        settings,
        ...subsystems.presetUpdates,
        log,
      }),
      ...buildDemoModeRegistry({ ...sharedUse, ...quit, listPresets: presets.listSharedUsePresets }),
      ...buildHardwareRegistry({ ...hardware, settings }),
      ...buildScreenshotRegistry({ ...hardware.screenshots, listCaptureWindows: waysOut.listCaptureWindows }),
      ...buildCameraCaptureRegistry({ ...hardware, ...hardware.camera, settings }),
      ...buildServicesRegistry({
        ...backends,
        settings,
        isLocked,
        log,
        // The void drops the result, so the services rows go on without waiting for the write.
        persistSettings: () => void machineSettings.persistLocalSettingsToDisk(),
        ensureChatBackendReady: chat.ensureChatBackendReady,
        // Here and in the next line the settings are filled in, so the rows ask by name alone and
        // the result follows the settings as they are at that moment.
        resolveBackendVersion: (name) => versions.resolveBackendVersion(name, settings),
        getGitHubRepoUrl: () => versions.getGitHubRepoUrl(settings),
        defaultParameters: { comfyUi: COMFYUI_DEFAULT_PARAMETERS, llamaCpp: LLAMACPP_DEFAULT_PARAMETERS },
      }),
      ...buildModelServersRegistry({ services, log }),
      ...buildChatRegistry({ ...chat, answer }),
      ...buildChatLoadRegistry(chat),
      ...buildCloudProviderRegistry({ ...chat, ...chat.keys }),
      ...buildSafeStorageRegistry({
        settings,
        secrets,
        updateSettings,
        // The source is fixed here, so the rows that keep secrets hand over nothing but the
        // message.
        warn: (message) => log.warn(message, SOURCE, true),
      }),
      ...buildRetrievalRegistry({ ...subsystems.retrieval.documentIndex, ...subsystems.readAhead }),
      ...buildFilesRegistry({
        ...assets,
        getAudioDir,
        ...userData,
        revealFileInFolder: waysOut.revealFileInFolder,
        log,
      }),
      ...buildUploadsRegistry(),
      ...buildWindowRegistry({ dialogs, log }),
      ...buildHomeAgentRegistry(subsystems.homeAgent),
      ...buildArtifactRegistry({
        ...subsystems.orchestrator,
        ...subsystems.artifact,
        answer,
        warn: log.warn,
      }),
      ...buildComfyuiRegistry({ ...backends, openExternal: waysOut.openExternal }),
      ...buildConversationsRegistry(userData.conversations),
      ...buildAgentModeRegistry({
        ...subsystems.agents,
        // A function and not a value: a change of the settings counts at the next question,
        // without building the registry anew.
        toolCallingAllowed: () => allowsToolCalling(settings),
        deleteAgentSessionRecord: userData.agentSessions.deleteAgentSessionRecord,
        forgetSessionMessages: userData.channelMessages.forgetSessionMessages,
        mediaFileAction: subsystems.agents.createMediaFileActions({
          open: waysOut.openFileWithSystem,
          reveal: waysOut.revealFileInFolder,
          drag: startDrag,
          // The window that the action passes first is not used; the save dialog comes from the
          // ways out.
          saveCopy: (_window, path) => saveFileCopy(path, waysOut.showSaveDialog),
        }),
        openWorkspaceFolder: waysOut.openDirectory,
        warn: log.warn,
      }),
      ...buildAgentStoresRegistry({ ...userData.agentSessions, ...userData.agentWorkspace, ...userData.agentTasks }),
      ...buildMediaItemsRegistry(userData.mediaItems),
      ...buildPreferencesRegistry({ ...userData.preferences, isLocked }),
      ...buildRagDocumentsRegistry(userData.ragDocuments),
      ...buildPermissionsRegistry({ ...subsystems.permissions, answer }),
      ...buildMcpRegistry({ ...subsystems.mcp, ...subsystems.mcpConfig, settings, updateSettings, isAutoDetectId }),
      ...buildGamesRegistry({
        ...subsystems.games,
        settings,
        detectOem: hardware.detectOem,
        openFileWithSystem: waysOut.openFileWithSystem,
        openDirectory: waysOut.openDirectory,
        noteVisitorFile: userData.noteVisitorFile,
      }),
      ...buildWebBrowserRegistry({ ...subsystems.webBrowser, ...waysOut }),
      ...buildTracingRegistry(subsystems.tracing),
      ...buildNotificationsRegistry({ ...userData.channelMessages, warn: log.warn }),
    },
    sends: {
      ...buildLifecycleSendRegistry({
        setRendererWork: subsystems.inFlightWork.setRendererWork,
        requestClose: quit.requestClose,
        answerClose: subsystems.closeAsk.handleCloseAnswer,
        closeBridgeReady: subsystems.closeAsk.handleCloseBridgeReady,
      }),
      ...buildQuestionsSendRegistry({ heard }),
      ...buildRetrievalSendRegistry(subsystems.retrieval.documentIndex),
      ...buildPermissionsSendRegistry(subsystems.userWaits),
      ...buildAgentModeSendRegistry(subsystems.agents),
      ...buildNotificationsSendRegistry(subsystems.agents),
      ...buildScreenshotSendRegistry(hardware.screenshots),
      ...buildTracingSendRegistry(subsystems.tracing),
      ...buildMcpSendRegistry({
        getMcpConfigPath: subsystems.mcpConfig.getMcpConfigPath,
        revealFileInFolder: waysOut.revealFileInFolder,
        // The opener resolves with a text, and a text that is not empty means failure. failOn
        // makes a rejection of it, and inBackground logs that. Without failOn such a failure would
        // look like success and leave no trace, since a send has no answer.
        openFileWithSystem: (path) => inBackground(waysOut.openFileWithSystem(path).then(failOn)),
      }),
      ...buildWindowSendRegistry({
        ...assets,
        ...shell,
        openExternal: waysOut.openExternal,
        revealFileInFolder: waysOut.revealFileInFolder,
        // The same chain as for the MCP sends: a failure told as text becomes a rejection and ends
        // as a warning in the log.
        openFileWithSystem: (path) => inBackground(waysOut.openFileWithSystem(path).then(failOn)),
        // Starting the drag gives a promise as well. Its rejection is logged here, as the window
        // does not wait for it.
        startFileDrag: (path) => inBackground(startDrag(path)),
        dialogs,
        getWin: events.getKernelEventWindow,
        externalRes: externalResourcesDir(),
        log,
      }),
    },
  })
}

/**
 * Turns a result told as text into an exception. An empty text is success and passes; 'no program'
 * would throw an Error with that message, which rejects the promise chain it is used in.
 */
function failOn(failure: string) {
  if (failure) throw new Error(failure)
}

/** For what the window starts without waiting for an answer. */
function inBackground(work: Promise<unknown>) {
  // Nobody else holds this promise, so without the catch a rejection would stay unhandled. The
  // function returns nothing, which keeps callers from waiting on it by mistake.
  work.catch((error) => log.warn(ipcErrorText(error), SOURCE))
}
