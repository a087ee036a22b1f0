/**
 * The subsystems, built from top to bottom. Each is a folder with one function that takes what it needs and returns what
 * it gives; none knows another. A new one is such a folder, the line that builds it here, and its rows in rows/registerRows.ts.
 */
import { join } from 'node:path'
import { contentPolicyOf } from '../common/lib/sharedUse/contentPolicy.ts'
import { areSettingsLocked, isEphemeralSession } from '../common/lib/sharedUse/options.ts'
import type { MediaItem } from '../common/types/media.ts'
import { DOCUMENT_ORIGIN } from '../shell/requests/addresses.ts'
import { showMessageBox, showOpenDialog, showSaveDialog } from '../shell/system/dialogs.ts'
import { openDirectory, openExternal, openFileWithSystem, revealFileInFolder } from '../shell/system/open.ts'
import { createSecrets } from '../shell/system/secrets.ts'
import { createBackends } from './adapters/backends/backends.ts'
import { GitService } from './adapters/backends/gitService.ts'
import { createHomeAgentChannels } from './adapters/backends/homeAgent/homeAgentChannels.ts'
import { createHardware } from './adapters/hardware/hardware.ts'
import { computeAttributes, computeMetadata } from './adapters/hardware/metrics/traceFigures.ts'
import { codeHost } from './adapters/install/outsideAddresses.ts'
import { createPresetUpdates } from './adapters/install/presetUpdates.ts'
import { pythonsFolder, uvPath } from './adapters/install/python/uv.ts'
import { openVersionCatalog } from './adapters/install/versionCatalog.ts'
import { detectAndRegisterAutoMcpServers } from './adapters/mcp/autoDetection.ts'
import { createMcpConfigFile } from './adapters/mcp/configFile.ts'
import { createMcp } from './adapters/mcp/mcp.ts'
import { runInPage } from './adapters/webBrowser/runInPage.ts'
import { createWebBrowser } from './adapters/webBrowser/webBrowser.ts'
import { createAgents } from './agent/agents.ts'
import { createGames } from './agent/games/games.ts'
import { readGame } from './agent/games/library.ts'
import { createArtifact, type Artifact } from './artifact/artifact.ts'
import { artifactRunTag } from './artifact/run/activeRun.ts'
import { traceOfRun } from './artifact/run/traceOfRun.ts'
import { fileMarkOf } from './artifact/workflow/rewriteWorkflow.ts'
import { createChat, type Chat } from './chat/chat.ts'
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
import { pickDemoModeValues } from './sharedUse/demoModeValues.ts'
import { createSharedUse } from './sharedUse/sharedUse.ts'

const SOURCE = 'host-backend'
const warn = (message: string) => log.warn(message, SOURCE)

/**
 * Taken from what the function returns, so a subsystem added to the returned object shows up here
 * by itself.
 */
export type Subsystems = ReturnType<typeof buildSubsystems>

/** What is there before the browser: it is told of the media, and a second start asks for the window. */
export interface OldestParts {
  eventStream: EventStream
  zmbxMedia: ZmbxMedia
}

/**
 * Parts need each other in circles, and order settles it: what is built above is passed as it is,
 * and what is built further down is named only inside functions. Such a function must not run
 * before the constant it names has its value, or it throws a ReferenceError. Keep the arrows when
 * you move or add a line.
 */
export function buildSubsystems({ eventStream, zmbxMedia }: OldestParts) {
  const events = createEventBus(eventStream)
  // Comes before the settings, the user data and the model folders, since all three get `tell` as
  // they are built.
  const startFailures = createHeldFailures(events.emitFailure)
  const machineSettings = new MachineSettings({
    log,
    tellUser: startFailures.tell,
    // The policy of Shared Use lies over the settings that it reads itself.
    sharedUse: () => sharedUse.config,
  })
  // The parts below keep this one object, so changes have to be written into it. A new object in
  // its place would leave them with the old values, and `forgetVisitorSettings` could not compare
  // before and after.
  const { settings } = machineSettings
  // A function and not a value, because the answer follows the settings and is asked anew each
  // time.
  const isVisitor = () => isEphemeralSession(settings)
  /** Whether the controls and presets for developers are shown. */
  const isDeveloperMode = () => !isPackaged() || settings.showDebugSettingsInUI
  const userData = createUserData({
    isVisitor,
    emitStored: events.emitStored,
    tellUser: startFailures.tell,
    // Who deletes a conversation stops its turn, and the chat stores its turns here.
    cancelConversationTurn: (key) => chat.cancelConversationTurn(key),
    // Handed over as a call, since `chat` is built later and itself takes `userData`.
    openChatTurns: () => chat.openChatTurns(),
    logger: log,
  })
  const secrets = createSecrets(appDataFolder())
  const productModes = createProductModes({ modesDir: modesDir(), log })

  const modelFolders = openModelFolders({ log, tellUser: startFailures.tell })
  // Looks the folder up at each call, so that a changed path is seen by the hardware and the
  // backends without building them again.
  const modelFolder = (kind: string) => modelFolders.modelPaths[kind]
  const versions = openVersionCatalog(log)

  const hardware = createHardware({ events, settings, modelFolder })
  const backends = createBackends({
    events,
    settings,
    // The result is dropped: the backends hear nothing of how the write ended.
    persistSettings: () => void machineSettings.persistLocalSettingsToDisk(),
    modelFolder,
    versions,
    // A change to a backend waits in the queue, which stops backends for media runs.
    betweenTurns: (change, stopped) => work.betweenTurns(change, stopped),
    mediaDir: getMediaDir,
    windowOrigin: new URL(process.env.ZMBX_DEV_SERVER || DOCUMENT_ORIGIN).origin,
    // Only the `response` of the message box is passed on, so the backends need not know the rest
    // of its answer.
    askUser: async (question) => (await showMessageBox(question)).response,
  })

  const homeAgent = createHomeAgentChannels({
    folder: appDataFolder(),
    secrets,
    // The service is looked up by name when it is wanted, not held from the start.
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

  // The chat and the artifact runs are handed this queue, and the queue in turn stops, restarts
  // and asks them. That circle is why their methods stand in arrows here, while
  // `backends.stopChatServicesForMedia` can be passed directly.
  const orchestrator = createOrchestrator({
    gpu: {
      stopChatForMedia: backends.stopChatServicesForMedia,
      freeComfyMemory: () => artifact.freeComfyMemory(),
      // The chat queues here, and its model comes back from here after media runs.
      restartChatBackend: (unwanted) => chat.reloadLastChatBackend(unwanted),
      chatRequestsOpen: () => chat.chatInferenceStreamsActive(),
    },
    // It decides when a run has the GPU, and the runs of tools are submitted to it.
    runner: {
      // Each run goes through `tracing.during`, so its span lasts as long as the run. The details
      // from `traceOfRun` are worked out only while there are traces; otherwise the spread adds
      // nothing. A run that no tool owns gets an empty `toolCallId`.
      startArtifactRun: (run) =>
        tracing.during(
          'media.run',
          {
            toolCallId: run.owner?.kind === 'tool' ? run.owner.toolCallId : '',
            ...(tracing.traces() && traceOfRun(run)),
            // A completed run has no failure. One that ended in another state gives its error, or
            // the name of the state when there is no error text, so that it is still marked as
            // failed.
            failureOf: ({ state, error }) => (state === 'completed' ? undefined : (error ?? state)),
          },
          () => artifact.startArtifactRun(run),
        ),
      cancelActiveArtifactRun: () => artifact.cancelActiveArtifactRun(),
      artifactRunTag,
      // The artifact is built further down and takes this orchestrator, so it can only be reached
      // at call time.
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
  // A packaged application uses `mcp.json`, a development one `mcp-dev.json`, and `mcp-demo.json`
  // is the visitor's copy. The path is passed on as a function, and `forgetVisitorSettings` calls
  // `forget` on the same object, so both must keep sharing it.
  const mcpConfigPlace = visitorsCopy(
    () => (isPackaged() ? writableConfigFile('mcp.json') : join(externalResourcesDir(), 'mcp-dev.json')),
    join(appDataFolder(), 'mcp-demo.json'),
    isVisitor,
  )
  const mcpConfig = createMcpConfigFile({ getMcpConfigPath: mcpConfigPlace.path, log })
  const mcp = createMcp({
    config: mcpConfig,
    // Both places lie under the packaged resources and are worked out when asked for.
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
    // Read at each call, so a changed address needs no new browser.
    searchAddress: () => settings.webSearchAddress,
    onStateChanged: (state) => events.tellWindow('webBrowser:stateChanged', state),
    readDocumentText: retrieval.documentIndex.readDocumentText,
    log,
  })
  // The same arrangement as for the MCP configuration: the presets get the path as a function, and
  // `forget` is called when the visitor's settings go.
  const userPresets = visitorsCopy(userPresetsDir, join(appDataFolder(), 'presets-demo'), isVisitor)
  const presets = createPresets({
    settings,
    userPresetsDir: userPresets.path,
    getPresetLoadConfig: productModes.getPresetLoadConfig,
    // Shared Use is built last and takes `invalidatePresetCatalog` from these presets, so the
    // profile is fetched through a call.
    getDemoProfile: () => sharedUse.getDemoProfile(),
    isDeveloperMode,
  })
  // The written type breaks a circle for the compiler: the orchestrator's arrows mention
  // `artifact`, and `artifact` comes from a call that takes the orchestrator. Without it neither
  // type could be inferred.
  const artifact: Artifact = createArtifact({
    orchestrator,
    backends,
    comfyService: backends.comfyUi,
    watchComfyStatus: (tell) => events.onServiceStatus('comfyui-backend', tell),
    // Worked out from the present settings at each call, so a policy that changes while the
    // application runs applies to the next question.
    sharedUsePolicy: () => contentPolicyOf(settings),
    offeredPreset: presets.offeredPreset,
    readMediaAsDataUri: zmbxMedia.readZmbxMediaAsDataUri,
    isDeveloperMode,
    platform: process.platform,
    // The span covers the asking as well, and names the models in one string: the repositories
    // `a/x` and `b/y` become `a/x, b/y`.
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
  // The type is written out for the same reason as with `artifact`: the user data and the
  // orchestrator mention `chat` in their arrows, and both are passed in here.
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
    // Agents, which work with this chat, have a thread for it.
    shrinkPictures: (...pictures) => agents.shrinkPictures(...pictures),
    artifact,
    runInPage,
    readZmbxMediaAsDataUri: zmbxMedia.readZmbxMediaAsDataUri,
    tracing: { chatRun: (start) => tracing.traces()?.chatRun(start) },
  })

  // Must stay below the chat, because its functions are read here at once and not through arrows.
  // They are handed over without their object, so they must not rely on `this`.
  const readAhead = createReadAhead({
    queue: orchestrator,
    ensureChatBackendReady: chat.ensureChatBackendReady,
    prefill: chat.prefill,
    onKernelEvent: events.onKernelEvent,
  })
  // Built ahead of the agents, which take its shell, and shared with the preset updates, which run
  // their git commands through it.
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
    lendFile: zmbxMedia.lendFile,
    isVisitor,
    // Stricter than for the presets: where the settings are locked, agents get no developer mode,
    // not even in a build that isn't packaged.
    isDeveloperMode: () => isDeveloperMode() && !areSettingsLocked(settings),
    findShell: git.ensureShell,
  })

  const games = createGames({ root: getGamesDir, samplesFolder: () => join(externalResourcesDir(), 'arcade-samples') })

  // Only collects: each source is a function that is asked when needed, so nothing has to be
  // reported here when work starts or ends.
  const inFlightWork = createInFlightWork({
    openAgentTurnSessionIds: agents.openAgentTurnSessionIds,
    readAgentSessionTitle: userData.agentSessions.readAgentSessionTitle,
    openChatTurns: chat.openChatTurns,
    openTextRequests: orchestrator.openTextRequests,
    openArtifactRuns: orchestrator.openArtifactRuns,
    readAgentTasks: userData.agentTasks.readAgentTasks,
    // `flatMap` filters and picks the name in one go: with one service installing and two in other
    // states, the result is a list of one name.
    installingServices: () =>
      backends.listServices().flatMap(({ serviceName, status }) => (status === 'installing' ? [serviceName] : [])),
  })
  const closeAsk = createCloseAsk(inFlightWork.setRendererWork)

  const presetUpdates = createPresetUpdates({
    // Called on `git` itself, so that `run` keeps its `this`.
    git: (args, folder) => git.run(args, folder),
    repositoryUrl: (repository) => `${codeHost()}/${repository}`,
    version: buildInfo().productVersion,
    checkoutFolder: join(modesDir(), '..', 'presets_dravix'),
    isPackaged: isPackaged(),
    log,
  })
  // Changes to a backend go through `work.betweenTurns`, so none may be asked for before this line
  // has run.
  const work = createRunningWork({ events, orchestrator, chat, questions, userWaits, closeAsk, warn })
  // What a visitor has made goes with the visitor, whoever ran it.
  events.onKernelEvent((event) => {
    // The listener stays synchronous: it starts the notes and doesn't hold up the event.
    if (event.type !== 'artifact-item') return
    const { item } = event
    // An item may come by many times, and its files are noted each time, since addresses can be
    // added as the run goes on.
    const notes = mediaFilesOf(item, zmbxMedia).map(userData.noteVisitorFile)
    // The mark goes by the item's id and needs no file, so it can be noted while the run is still
    // queued.
    if (item.state === 'queued') notes.push(userData.noteVisitorMark(fileMarkOf(item.id)))
    // Each note has its own `catch`: one that fails is logged, the others go on, and no rejection
    // is left unhandled.
    for (const noted of notes) noted.catch((error) => warn(ipcErrorText(error)))
  })
  // Stands last because it reaches into almost everything above to end the work and clear away
  // what a visitor leaves.
  const sharedUse = createSharedUse({
    events,
    settings,
    writeUserSettings: (record) => machineSettings.writeUserSettings(record),
    getModeDemoDir: productModes.getModeDemoDir,
    invalidatePresetCatalog: presets.invalidatePresetCatalog,
    // The order counts: agents end first, then the answers are waited for, and only then is the
    // remaining work ended. Each step is awaited, so one that rejects keeps the later ones from
    // starting.
    async endWork(reason) {
      await agents.endAll()
      await work.answersStored()
      await work.endWork(reason)
    },
    holdUserDataWrites: userData.holdWrites,
    resumeUserDataWrites: userData.resumeWrites,
    // The keys go at once, before anything is awaited. The stores are wiped in `finally`, so that
    // closing comes first where it succeeds. `allSettled` lets each wipe run on when another
    // fails, and a wipe that rejects is not passed on; a failed closing still reaches the caller.
    async wipeDemoStores() {
      chat.keys.forgetVisitor()
      // Also when one of them doesn't end.
      await Promise.all([webBrowser.close(), agents.endAll(), mcp.stopAllMcpServers()]).finally(() =>
        Promise.allSettled([
          userData.wipeDemo(),
          backends.comfyUi()?.removeRunInputs(),
          // What somebody has copied, the next one could paste.
          events.getKernelEventWindow()?.clearClipboard(),
        ]),
      )
    },
    forgetVisitorSettings() {
      // Has to be read before `forgetVisitor`, which changes this same object. If the address
      // differs afterwards, the hub services are restarted; if it is the same, they keep running.
      const { huggingfaceEndpoint } = settings
      // The demo values are picked from the settings before the call begins, so they are still the
      // ones from before the forgetting.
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
      showWebBrowser: webBrowser.show,
      listCaptureWindows: hardware.screenshots.listCaptureWindows,
    },
  })

  // What the rest of the program can reach. `git`, the permission prompts and the two visitor's
  // copies stay inside. `detectMcpServers` turns a failure into a warning in the log, so a caller
  // need not catch it.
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

/**
 * Gives the local files behind an item's addresses. Two addresses that lead to the same file give
 * its path twice.
 */
function mediaFilesOf(item: MediaItem, { getLocalPathFromZmbxMediaUrl }: ZmbxMedia): string[] {
  // Not every kind of item has all four addresses. The loose copy lets them be read without
  // telling the kinds apart; a missing one is `undefined`.
  const media: Partial<Record<string, unknown>> = { ...item }
  // An address without a local path becomes an empty list, which `flatMap` drops. An item with an
  // image and a thumbnail on disk, but no video or model, gives two paths.
  return [media.imageUrl, media.videoUrl, media.thumbnailUrl, media.model3dUrl].flatMap(
    (url) => getLocalPathFromZmbxMediaUrl(url) ?? [],
  )
}
