/**
 * The subsystems, built from top to bottom. Each is a folder with one function that takes what it needs and returns what
 * it gives; none knows another. A new one is such a folder, the line that builds it here, and its rows at the end.
 */
import { join } from 'node:path'
import { contentPolicyOf } from '../common/lib/sharedUse/contentPolicy.ts'
import { allowsToolCalling, isEphemeralSession } from '../common/lib/sharedUse/options.ts'
import type { MediaItem } from '../common/types/media.ts'
import type { Shell } from '../shell/index.ts'
import { DOCUMENT_ORIGIN } from '../shell/requests/addresses.ts'
import { showMessageBox, showOpenDialog, showSaveDialog } from '../shell/system/dialogs.ts'
import {
  openDirectory,
  openExternal,
  openFileWithSystem,
  revealFileInFolder,
  startFileDrag,
} from '../shell/system/open.ts'
import { createSecrets } from '../shell/system/secrets.ts'
import { createBackends } from './adapters/backends/backends.ts'
import { COMFYUI_DEFAULT_PARAMETERS } from './adapters/backends/comfyUi/launchFlags.ts'
import { GitService, NO_ENDLESS_WAIT } from './adapters/backends/gitService.ts'
import { createHomeAgentChannels } from './adapters/backends/homeAgent/homeAgentChannels.ts'
import { LLAMACPP_DEFAULT_PARAMETERS } from './adapters/backends/llamaCpp/parameters.ts'
import { createHardware } from './adapters/hardware/hardware.ts'
import { classifyDetectedDevices, detectGpuHardwareDevices } from './adapters/hardware/hardwareDiscovery.ts'
import { computeAttributes, computeMetadata } from './adapters/hardware/metrics/traceFigures.ts'
import { codeHost } from './adapters/install/outsideAddresses.ts'
import { createPresetUpdates } from './adapters/install/presetUpdates.ts'
import { pythonsFolder, uvPath } from './adapters/install/python/uv.ts'
import { openVersionCatalog } from './adapters/install/versionCatalog.ts'
import { detectAndRegisterAutoMcpServers, isAutoDetectId } from './adapters/mcp/autoDetection.ts'
import { createMcpConfigFile } from './adapters/mcp/configFile.ts'
import { createMcp } from './adapters/mcp/mcp.ts'
import { runInPage } from './adapters/webBrowser/runInPage.ts'
import { createWebBrowser } from './adapters/webBrowser/webBrowser.ts'
import { createAgents } from './agent/agents.ts'
import { saveFileCopy } from './agent/files/saveFileCopy.ts'
import { createGames } from './agent/games/games.ts'
import { readGame } from './agent/games/library.ts'
import { createArtifact, type Artifact } from './artifact/artifact.ts'
import { artifactRunTag } from './artifact/run/activeRun.ts'
import { traceOfRun } from './artifact/run/traceOfRun.ts'
import { createChat, type Chat } from './chat/chat.ts'
import { fetchRemote } from './chat/model/httpClients.ts'
import { buildInfo, isPackaged } from './kernel/build/buildInfo.ts'
import { createEventBus } from './kernel/events/eventBus.ts'
import { createHeldFailures } from './kernel/events/heldFailures.ts'
import type { EventStream } from './kernel/events/stream.ts'
import { appDataFolder } from './kernel/files/appDataFolder.ts'
import { documentsFolder } from './kernel/files/documentsFolder.ts'
import { visitorsCopy } from './kernel/files/visitorsCopy.ts'
import type { ZmbxMedia } from './kernel/files/zmbxMedia.ts'
import { createCloseAsk } from './kernel/lifecycle/closeAsk.ts'
import { createInFlightWork } from './kernel/lifecycle/inFlightWork.ts'
import { createRunningWork } from './kernel/lifecycle/runningWork.ts'
import { createOrchestrator } from './kernel/orchestrator/orchestrator.ts'
import { createUserWaits } from './kernel/orchestrator/userWaits.ts'
import {
  externalResourcesDir,
  modesDir,
  packagedResourcesRoot,
  writableConfigFile,
} from './kernel/resources/resourcesRoot.ts'
import { MachineSettings } from './kernel/settings/machineSettings.ts'
import { createProductModes } from './kernel/settings/productModes.ts'
import { createQuestions } from './kernel/window/questions.ts'
import { ipcErrorText } from './kernel/wire/ipc.ts'
import { registerAll } from './kernel/wire/registerAll.ts'
import { openModelFolders } from './models/modelFolders.ts'
import { appLoggerInstance as log } from './observability/appLogger.ts'
import { createTracing } from './observability/tracing/tracing.ts'
import { createPermissions } from './permissions/permissions.ts'
import { createPermissionPrompts } from './permissions/prompts.ts'
import { createUserData } from './persist/userData.ts'
import { getAudioDir, getGamesDir, getMediaDir } from './persist/userDataPaths.ts'
import { createPresets } from './presets/presets.ts'
import { userPresetsDir } from './presets/userPresets.ts'
import { createReadAhead } from './rag/readAhead.ts'
import { createRetrieval } from './rag/retrieval.ts'
import { buildAgentModeRegistry, buildAgentModeSendRegistry } from './rows/agentMode.ts'
import { buildAgentStoresRegistry } from './rows/agentStores.ts'
import { buildArtifactRegistry } from './rows/artifact.ts'
import { buildCameraCaptureRegistry, buildScreenshotRegistry, buildScreenshotSendRegistry } from './rows/capture.ts'
import { buildChatLoadRegistry, buildChatRegistry } from './rows/chat.ts'
import { buildCloudProviderRegistry } from './rows/cloudProvider.ts'
import { buildComfyuiRegistry } from './rows/comfyui.ts'
import { buildConversationsRegistry } from './rows/conversations.ts'
import { buildDemoModeRegistry } from './rows/demoMode.ts'
import { buildDevicesRegistry } from './rows/devices.ts'
import { buildFilesRegistry } from './rows/files.ts'
import { buildGamesRegistry } from './rows/games.ts'
import { buildHardwareRegistry } from './rows/hardware.ts'
import { buildHomeAgentRegistry } from './rows/homeAgent.ts'
import { buildKernelRegistry } from './rows/kernel.ts'
import { buildLifecycleSendRegistry } from './rows/lifecycle.ts'
import { buildMcpRegistry, buildMcpSendRegistry } from './rows/mcp.ts'
import { buildMediaItemsRegistry } from './rows/mediaItems.ts'
import { buildModelsRegistry } from './rows/models.ts'
import { buildModelServersRegistry } from './rows/modelServers.ts'
import { buildNotificationsRegistry, buildNotificationsSendRegistry } from './rows/notifications.ts'
import { buildPermissionsRegistry, buildPermissionsSendRegistry } from './rows/permissions.ts'
import { buildPreferencesRegistry } from './rows/preferences.ts'
import { buildPresetsRegistry } from './rows/presets.ts'
import { buildQuestionsSendRegistry } from './rows/questions.ts'
import { buildRagDocumentsRegistry } from './rows/ragDocuments.ts'
import { buildRetrievalRegistry } from './rows/retrieval.ts'
import { buildSafeStorageRegistry } from './rows/safeStorage.ts'
import { buildServicesRegistry } from './rows/services.ts'
import { buildSettingsRegistry } from './rows/settings.ts'
import { buildTracingRegistry, buildTracingSendRegistry } from './rows/tracing.ts'
import { buildUploadsRegistry } from './rows/uploads.ts'
import { buildWebBrowserRegistry } from './rows/webBrowser.ts'
import { buildWindowRegistry, buildWindowSendRegistry } from './rows/window.ts'
import { pickDemoModeValues } from './sharedUse/demoModeValues.ts'
import { createSharedUse } from './sharedUse/sharedUse.ts'

const SOURCE = 'host-backend'
const warn = (message: string) => log.warn(message, SOURCE)

type Subsystems = ReturnType<typeof buildSubsystems>

/** What is there before the browser: it is told of the media, and a second start asks for the window. */
export interface OldestParts {
  eventStream: EventStream
  zmbxMedia: ZmbxMedia
}

export function buildSubsystems({ eventStream, zmbxMedia }: OldestParts) {
  const events = createEventBus(eventStream)
  const startFailures = createHeldFailures(events.emitFailure)
  const machineSettings = new MachineSettings({
    log,
    tellUser: startFailures.tell,
    // The policy of Shared Use lies over the settings that it reads itself.
    sharedUse: () => sharedUse.config,
  })
  const { settings } = machineSettings
  const isVisitor = () => isEphemeralSession(settings)
  /** Whether the controls and presets for developers are shown. */
  const isDeveloperMode = () => !isPackaged() || settings.showDebugSettingsInUI
  const userData = createUserData({
    isVisitor,
    emitStored: events.emitStored,
    tellUser: startFailures.tell,
    // Who deletes a conversation stops its turn, and the chat stores its turns here.
    cancelConversationTurn: (key) => chat.cancelConversationTurn(key),
    logger: log,
  })
  const secrets = createSecrets(appDataFolder())
  const productModes = createProductModes({ modesDir: modesDir(), log })

  const modelFolders = openModelFolders({ log, tellUser: startFailures.tell })
  const modelFolder = (kind: string) => modelFolders.modelPaths[kind]
  const versions = openVersionCatalog(log)

  const hardware = createHardware({ events, settings, modelFolder })
  const backends = createBackends({
    events,
    settings,
    persistSettings: () => void machineSettings.persistLocalSettingsToDisk(),
    modelFolder,
    versions,
    // A change to a backend waits in the queue, which stops backends for media runs.
    betweenTurns: (change, stopped) => work.betweenTurns(change, stopped),
    mediaDir: getMediaDir,
    windowOrigin: new URL(process.env.ZMBX_DEV_SERVER || DOCUMENT_ORIGIN).origin,
    askUser: async (question) => (await showMessageBox(question)).response,
  })

  const homeAgent = createHomeAgentChannels({
    folder: appDataFolder(),
    secrets,
    service: () => backends.service('home-agent-backend'),
    log,
    telegramApi: process.env.ZMBX_TELEGRAM_API,
    slackApi: process.env.ZMBX_SLACK_API,
  })

  const tracing = createTracing({
    version: buildInfo().productVersion,
    configFolder: externalResourcesDir,
    serverFacts: backends.llmServerSnapshot,
    computeWindowSince: hardware.computeWindowSince,
    computeAttributes,
    computeMetadata,
    log,
  })

  const orchestrator = createOrchestrator({
    gpu: {
      stopChatForMedia: backends.stopChatServicesForMedia,
      freeComfyMemory: () => artifact.freeComfyMemory(),
      // The chat queues here, and its model comes back from here after media runs.
      restartChatBackend: () => chat.reloadLastChatBackend(),
      chatRequestsOpen: () => chat.chatInferenceStreamsActive(),
    },
    // It decides when a run has the GPU, and the runs of tools are submitted to it.
    runner: {
      startArtifactRun: (run) =>
        tracing.during(
          'media.run',
          {
            toolCallId: run.owner?.kind === 'tool' ? run.owner.toolCallId : '',
            ...(tracing.traces() && traceOfRun(run)),
            failureOf: ({ state, error }) => (state === 'completed' ? undefined : (error ?? state)),
          },
          () => artifact.startArtifactRun(run),
        ),
      cancelActiveArtifactRun: () => artifact.cancelActiveArtifactRun(),
      artifactRunTag,
      prepareRunModels: (run, options) => artifact.prepareRunModels(run, options),
    },
    events,
    warn,
  })
  const userWaits = createUserWaits(orchestrator)
  const questions = createQuestions(events.getKernelEventWindow)
  const requestPermissionsPrompt = createPermissionPrompts(questions, events)
  const permissions = createPermissions({ userWaits, requestPermissionsPrompt, grants: userData.grants, warn })

  const retrieval = createRetrieval({
    events,
    service: backends.service,
    loadDocuments: userData.ragDocuments.readRagDocumentSection,
  })
  const mcpConfigPlace = visitorsCopy(
    () => (isPackaged() ? writableConfigFile('mcp.json') : join(externalResourcesDir(), 'mcp-dev.json')),
    join(appDataFolder(), 'mcp-demo.json'),
    isVisitor,
  )
  const mcpConfig = createMcpConfigFile({ getMcpConfigPath: mcpConfigPlace.path, log })
  const mcp = createMcp({
    config: mcpConfig,
    uvPlaces: () => ({
      uv: uvPath({ tools: packagedResourcesRoot() }),
      pythons: pythonsFolder({ root: packagedResourcesRoot() }),
    }),
    documentsFolder,
    onStatusChanged: (serverId, status) => events.tellWindow('mcp:statusChanged', { serverId, status }),
    log,
  })
  const webBrowser = createWebBrowser({
    // What a visitor of a Shared Use station has signed in to is no business of the next one.
    profileFolder: () => (isVisitor() ? undefined : join(appDataFolder(), 'web-browser')),
    searchAddress: () => settings.webSearchAddress,
    onStateChanged: (state) => events.tellWindow('webBrowser:stateChanged', state),
    readDocumentText: retrieval.documentIndex.readDocumentText,
    log,
  })
  const userPresets = visitorsCopy(userPresetsDir, join(appDataFolder(), 'presets-demo'), isVisitor)
  const presets = createPresets({
    settings,
    userPresetsDir: userPresets.path,
    getPresetLoadConfig: productModes.getPresetLoadConfig,
    getDemoProfile: () => sharedUse.getDemoProfile(),
    isDeveloperMode,
  })
  const artifact: Artifact = createArtifact({
    orchestrator,
    backends,
    comfyService: backends.comfyUi,
    watchComfyStatus: (tell) => events.onServiceStatus('comfyui-backend', tell),
    sharedUsePolicy: () => contentPolicyOf(settings),
    offeredPreset: presets.offeredPreset,
    readMediaAsDataUri: zmbxMedia.readZmbxMediaAsDataUri,
    isDeveloperMode,
    platform: process.platform,
    requestDownloadConsent: (models, options) =>
      tracing.during(
        'models.download',
        { attributes: { 'zmbx.models': models.map(({ repo_id }) => repo_id).join(', ') } },
        () => permissions.requestDownloadConsent(models, options),
      ),
    questions,
    reports: { ...events, saveMediaItems: userData.mediaItems.saveMediaItems, log },
    log,
  })
  const chat: Chat = createChat({
    settings,
    secrets,
    events,
    orchestrator,
    userWaits,
    questions,
    backends,
    userData,
    retrieval,
    hardware,
    webBrowser,
    mcp,
    artifact,
    runInPage,
    readZmbxMediaAsDataUri: zmbxMedia.readZmbxMediaAsDataUri,
    tracing: { chatRun: (start) => tracing.traces()?.chatRun(start) },
  })

  const readAhead = createReadAhead({
    queue: orchestrator,
    ensureChatBackendReady: chat.ensureChatBackendReady,
    prefill: chat.prefill,
    onKernelEvent: events.onKernelEvent,
  })
  const git = new GitService({ installRoot: packagedResourcesRoot(), log })
  const agents = createAgents({
    events,
    orchestrator,
    userWaits,
    questions,
    permissions,
    userData,
    backends,
    homeAgent,
    retrieval,
    mcp,
    webBrowser,
    chat,
    artifact,
    tracing: tracing.forAgents(readGame),
    audioDir: getAudioDir,
    mediaUrlPath: zmbxMedia.getLocalPathFromZmbxMediaUrl,
    isVisitor,
    isDeveloperMode,
    findShell: git.ensureShell,
  })

  const games = createGames({ root: getGamesDir, samplesFolder: () => join(externalResourcesDir(), 'arcade-samples') })

  const inFlightWork = createInFlightWork({
    openAgentTurnSessionIds: agents.openAgentTurnSessionIds,
    readAgentSessionTitle: userData.agentSessions.readAgentSessionTitle,
    openChatTurns: chat.openChatTurns,
    openTextRequests: orchestrator.openTextRequests,
    openArtifactRuns: orchestrator.openArtifactRuns,
    readAgentTasks: userData.agentTasks.readAgentTasks,
  })
  const closeAsk = createCloseAsk(inFlightWork.setRendererWork)

  const presetUpdates = createPresetUpdates({
    git: (args, folder) => git.run(args, NO_ENDLESS_WAIT, folder),
    repositoryUrl: (repository) => `${codeHost()}/${repository}`,
    version: buildInfo().productVersion,
    checkoutFolder: join(modesDir(), '..', 'presets_dravix'),
    isPackaged: isPackaged(),
    log,
  })
  const work = createRunningWork({ events, orchestrator, chat, questions, userWaits, closeAsk, warn })
  // What a visitor has made goes with the visitor, whoever ran it.
  events.onKernelEvent((event) => {
    if (event.type !== 'artifact-item') return
    for (const path of mediaFilesOf(event.item, zmbxMedia))
      userData.noteVisitorFile(path).catch((error) => warn(ipcErrorText(error)))
  })
  const sharedUse = createSharedUse({
    events,
    settings,
    writeUserSettings: (record) => machineSettings.writeUserSettings(record),
    getModeDemoDir: productModes.getModeDemoDir,
    invalidatePresetCatalog: presets.invalidatePresetCatalog,
    endWork: work.endWork,
    holdUserDataWrites: userData.holdWrites,
    resumeUserDataWrites: userData.resumeWrites,
    async wipeDemoStores() {
      chat.keys.forgetVisitor()
      await Promise.all([webBrowser.close(), agents.endAll(), mcp.stopAllMcpServers()])
      // What somebody has copied, the next one could paste.
      await Promise.allSettled([userData.wipeDemo(), events.getKernelEventWindow()?.clearClipboard()])
    },
    forgetVisitorSettings() {
      const { huggingfaceEndpoint } = settings
      machineSettings.forgetVisitor(pickDemoModeValues(settings))
      mcpConfigPlace.forget()
      userPresets.forget()
      presets.invalidatePresetCatalog()
      backends.restoreDevices()
      // It would hear the owner's token.
      if (settings.huggingfaceEndpoint !== huggingfaceEndpoint) backends.restartHubServices()
    },
    waysOut: {
      openExternal,
      openFileWithSystem,
      openDirectory,
      revealFileInFolder,
      showOpenDialog,
      showSaveDialog,
    },
  })

  return {
    events,
    startFailures,
    machineSettings,
    userData,
    tracing,
    secrets,
    productModes,
    modelFolders,
    versions,
    zmbxMedia,
    hardware,
    backends,
    homeAgent,
    orchestrator,
    userWaits,
    questions,
    permissions,
    retrieval,
    mcpConfig,
    mcp,
    /** Looks for servers that came with the computer. */
    detectMcpServers: () =>
      detectAndRegisterAutoMcpServers(mcpConfig, settings.mcpAutoDetectionDismissed, log).catch((error) =>
        log.warn(`MCP auto-detect failed: ${error}`, 'mcp'),
      ),
    webBrowser,
    chat,
    readAhead,
    agents,
    games,
    inFlightWork,
    closeAsk,
    work,
    presets,
    presetUpdates,
    artifact,
    sharedUse,
  }
}

interface QuitPaths {
  requestClose(): void
  relaunchApp(): void
}

/** Gives every channel of the wire its answer. Called once, before the window's document can ask anything. */
export function registerRows(shell: Shell, subsystems: Subsystems, quit: QuitPaths) {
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
  const { settings } = machineSettings
  const { services } = backends
  const { answer, heard } = subsystems.questions
  const { waysOut } = sharedUse
  const dialogs = { ...waysOut, showMessageBox }
  const updateSettings = machineSettings.update.bind(machineSettings)
  const assets = {
    getMediaDir,
    getLocalPathFromZmbxMediaUrl: zmbxMedia.getLocalPathFromZmbxMediaUrl,
    comfyUiBaseUrl: () => backends.service('comfyui-backend')?.baseUrl,
  }

  registerAll(shell.ipc, {
    invokes: {
      ...buildKernelRegistry({
        getKernelSnapshot() {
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
        setDisabledBackends: (names) => services()?.setDisabledBackends(names),
        log,
      }),
      ...buildDevicesRegistry({
        settings,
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
      ...buildScreenshotRegistry(hardware.screenshots),
      ...buildCameraCaptureRegistry({ ...hardware, ...hardware.camera, settings }),
      ...buildServicesRegistry({
        ...backends,
        settings,
        log,
        persistSettings: () => void machineSettings.persistLocalSettingsToDisk(),
        ensureChatBackendReady: chat.ensureChatBackendReady,
        resolveBackendVersion: (name) => versions.resolveBackendVersion(name, settings),
        getGitHubRepoUrl: () => versions.getGitHubRepoUrl(settings),
        defaultParameters: { comfyUi: COMFYUI_DEFAULT_PARAMETERS, llamaCpp: LLAMACPP_DEFAULT_PARAMETERS },
      }),
      ...buildModelServersRegistry({ services, log }),
      ...buildChatRegistry({ ...chat, handleChatAnswer: answer }),
      ...buildChatLoadRegistry(chat),
      ...buildCloudProviderRegistry({ ...chat, ...chat.keys }),
      ...buildSafeStorageRegistry({
        settings,
        secrets,
        updateSettings,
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
        handleMediaResponse: answer,
        warn: log.warn.bind(log),
      }),
      ...buildComfyuiRegistry({ ...backends, openExternal: waysOut.openExternal }),
      ...buildConversationsRegistry(userData.conversations),
      ...buildAgentModeRegistry({
        ...subsystems.agents,
        toolCallingAllowed: () => allowsToolCalling(settings),
        deleteAgentSessionRecord: userData.agentSessions.deleteAgentSessionRecord,
        forgetSessionMessages: userData.channelMessages.forgetSessionMessages,
        mediaFileAction: subsystems.agents.createMediaFileActions({
          open: waysOut.openFileWithSystem,
          reveal: waysOut.revealFileInFolder,
          drag: startFileDrag,
          saveCopy: (_window, path) => saveFileCopy(path, waysOut.showSaveDialog),
        }),
        openWorkspaceFolder: waysOut.openDirectory,
        warn: log.warn.bind(log),
      }),
      ...buildAgentStoresRegistry({ ...userData.agentSessions, ...userData.agentWorkspace, ...userData.agentTasks }),
      ...buildMediaItemsRegistry(userData.mediaItems),
      ...buildPreferencesRegistry(userData.preferences),
      ...buildRagDocumentsRegistry(userData.ragDocuments),
      ...buildPermissionsRegistry({ ...subsystems.permissions, handlePermissionsPromptResponse: answer }),
      ...buildMcpRegistry({ ...subsystems.mcp, ...subsystems.mcpConfig, settings, updateSettings, isAutoDetectId }),
      ...buildGamesRegistry({
        ...subsystems.games,
        settings,
        detectOem: hardware.detectOem,
        openFileWithSystem: waysOut.openFileWithSystem,
        openDirectory: waysOut.openDirectory,
        noteVisitorFile: userData.noteVisitorFile,
      }),
      ...buildWebBrowserRegistry(subsystems.webBrowser),
      ...buildTracingRegistry(subsystems.tracing),
      ...buildNotificationsRegistry({ ...userData.channelMessages, warn: log.warn.bind(log) }),
    },
    sends: {
      ...buildLifecycleSendRegistry({
        setRendererWork: subsystems.inFlightWork.setRendererWork,
        requestClose: quit.requestClose,
        answerClose: subsystems.closeAsk.handleCloseAnswer,
        closeBridgeReady: subsystems.closeAsk.handleCloseBridgeReady,
      }),
      ...buildQuestionsSendRegistry({ heard }),
      ...buildPermissionsSendRegistry(subsystems.userWaits),
      ...buildAgentModeSendRegistry(subsystems.agents),
      ...buildNotificationsSendRegistry(subsystems.agents),
      ...buildScreenshotSendRegistry(hardware.screenshots),
      ...buildTracingSendRegistry(subsystems.tracing),
      ...buildMcpSendRegistry({
        getMcpConfigPath: subsystems.mcpConfig.getMcpConfigPath,
        revealFileInFolder: waysOut.revealFileInFolder,
        openFileWithSystem: (path) => inBackground(waysOut.openFileWithSystem(path).then(failOn)),
      }),
      ...buildWindowSendRegistry({
        ...assets,
        ...shell,
        openExternal: waysOut.openExternal,
        revealFileInFolder: waysOut.revealFileInFolder,
        openFileWithSystem: (path) => inBackground(waysOut.openFileWithSystem(path).then(failOn)),
        startFileDrag: (_window, path) => inBackground(startFileDrag(path)),
        dialogs,
        getWin: events.getKernelEventWindow,
        externalRes: externalResourcesDir(),
        log,
      }),
    },
  })
}

function mediaFilesOf(item: MediaItem, { getLocalPathFromZmbxMediaUrl }: ZmbxMedia): string[] {
  const media: Partial<Record<string, unknown>> = { ...item }
  return [media.imageUrl, media.videoUrl, media.thumbnailUrl, media.model3dUrl].flatMap(
    (url) => getLocalPathFromZmbxMediaUrl(url) ?? [],
  )
}

function failOn(failure: string) {
  if (failure) throw new Error(failure)
}

/** For what the window starts without waiting for an answer. */
function inBackground(work: Promise<unknown>) {
  work.catch((error) => warn(ipcErrorText(error)))
}
