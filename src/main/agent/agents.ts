/** Agent mode as the application has it: with its capabilities, its notifier, its window, its log and its folders. */
import { join } from 'node:path'
import type { MediaRequestResults } from '../../common/types/asks.ts'
import type { Backends } from '../adapters/backends/backends.ts'
import type { HomeAgentChannels } from '../adapters/backends/homeAgent/homeAgentChannels.ts'
import type { Mcp } from '../adapters/mcp/mcp.ts'
import type { WebBrowser } from '../adapters/webBrowser/webBrowser.ts'
import type { Artifact } from '../artifact/artifact.ts'
import type { Chat } from '../chat/chat.ts'
import { isPackaged } from '../kernel/build/buildInfo.ts'
import { builtFiles } from '../kernel/build/builtFiles.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import { appDataFolder } from '../kernel/files/appDataFolder.ts'
import { unfinishedNotesFolder } from '../kernel/files/unfinished.ts'
import type { ZmbxMedia } from '../kernel/files/zmbxMedia.ts'
import type { ShutdownCause } from '../kernel/lifecycle/shutdown.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'
import { createSpareTime } from '../kernel/orchestrator/spareTime.ts'
import type { UserWaits } from '../kernel/orchestrator/userWaits.ts'
import type { Questions } from '../kernel/window/questions.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import type { AgentTracing } from '../observability/tracing/agentRun.ts'
import type { Permissions } from '../permissions/permissions.ts'
import type { UserData } from '../persist/userData.ts'
import type { Retrieval } from '../rag/retrieval.ts'
import { createAgentMode } from './agentMode.ts'
import { createCatalog } from './capabilities/catalog.ts'
import { createMcpCapability } from './capabilities/mcp.ts'
import { forgetDeletedSessions } from './capabilities/memory/sessionIndex.ts'
import { importAttachment } from './files/attachments.ts'
import { createGeneratedMedia } from './files/generatedMedia.ts'
import { createMediaFileActions, type MediaFileActionDeps } from './files/mediaFileActions.ts'
import { createPreview } from './games/preview.ts'
import { homeAgentNotificationChannel } from './notifier/channel.ts'
import { createNotifier } from './notifier/notifier.ts'
import type { FindShell } from './toolbox/hostShell.ts'
import { shrinkPicturesAside } from './toolbox/largePictures.ts'
import { createWindowTools } from './tools/windowTools.ts'
import { createTurnEnds } from './turns/turnEnds.ts'
import { createVisitorFolder } from './visitorFolder.ts'

/**
 * Where a dependency is narrowed with `Pick`, only the named methods are used here, so a caller
 * can hand over a small object in place of the whole service.
 */
interface AgentsDeps {
  events: EventBus
  orchestrator: Orchestrator
  userWaits: UserWaits
  permissions: Permissions
  userData: UserData
  backends: Pick<Backends, 'llmServerMtpArmed'>
  homeAgent: HomeAgentChannels
  retrieval: Retrieval
  mcp: Mcp
  webBrowser: WebBrowser
  chat: Chat
  questions: Questions
  artifact: Pick<Artifact, 'runMediaTool'>
  tracing: AgentTracing | undefined
  audioDir(): string
  /** Nothing for an address that leads to no file. */
  mediaUrlPath(url: string): string | undefined
  lendFile: ZmbxMedia['lendFile']
  /** What a visitor of a Shared Use station does is forgotten. */
  isVisitor(): boolean
  isDeveloperMode(): boolean
  /** For commands on the real computer. */
  findShell: FindShell
}

export type Agents = ReturnType<typeof createAgents>

/**
 * Builds the parts in the order in which they need each other: the visitor folder, the media
 * store, the turn ends and the window tools first, then the notifier from them, then agent mode
 * from all of these. Many methods are handed on by spreading or as bare functions, so they must
 * work without `this`. Where two spread objects share a method name, the later one wins.
 */
export function createAgents({ events, userData, retrieval, chat, artifact, userWaits, ...deps }: AgentsDeps) {
  const { mediaUrlPath } = deps
  // Lies inside the application's data folder, but apart from the owner's sessions. `dataFolder`
  // below chooses between the two, and `endAll` has it forgotten.
  const visitor = createVisitorFolder(join(appDataFolder(), 'visitor'), log)
  const generatedMedia = createGeneratedMedia()
  // One instance serves both the notifier and agent mode. With two, the notifier would not hear of
  // the turns that agent mode reports.
  const turnEnds = createTurnEnds(log)
  const windowTools = createWindowTools({ ...userWaits, questions: deps.questions })
  const notifier = createNotifier({
    ...userData.agentSessions,
    ...userData.agentTasks,
    ...userData.channelMessages,
    ...generatedMedia,
    ...turnEnds,
    channel: homeAgentNotificationChannel(deps.homeAgent.channelSend),
    // The order matters: `isMinimized` is asked only of a window that exists and isn't destroyed.
    // A window that is merely behind others counts as shown.
    async isWindowShown() {
      const window = events.getKernelEventWindow()
      return window !== undefined && !window.destroyed && !(await window.isMinimized())
    },
    render3dThumbnail: (modelBase64) => chat.askRenderer({ kind: 'render-3d-thumbnail', modelBase64 }),
    onKernelEvent: events.onKernelEvent,
    log,
  })
  const preview = createPreview({ log })
  // The packaged application starts the built script, a development run the TypeScript source
  // beside this module. `shrinkPictures` below uses the same entry.
  const workerEntry = isPackaged()
    ? join(builtFiles, 'agentWorker.js')
    : join(import.meta.dirname, 'toolbox', 'worker.ts')
  const { withoutModel } = deps.orchestrator
  const agentMode = createAgentMode({
    queue: deps.orchestrator,
    withoutModel,
    readiness: chat,
    createModelFetch: chat.createPlainModelFetch,
    modelLimits: chat.modelLimits,
    requestDownloadConsent: deps.permissions.requestDownloadConsent,
    readDocumentText: retrieval.documentIndex.readDocumentText,
    tracing: deps.tracing,
    ...turnEnds,
    ...windowTools,
    // A function and not a fixed path, because visitors come and go while the application runs:
    // whoever asks gets the folder that fits at that moment.
    dataFolder: () => (deps.isVisitor() ? visitor.folder() : appDataFolder()),
    workerEntry,
    unfinishedNotes: unfinishedNotesFolder(),
    isPackaged: isPackaged(),
    forgetDeletedSessions,
    isDeveloperMode: deps.isDeveloperMode,
    findShell: deps.findShell,
    canSearchWeb: deps.webBrowser.canSearch,
    // Asked anew at each call, so the answer follows the server and not the state at startup.
    isDraftModelLoaded: () => deps.backends.llmServerMtpArmed('karvex'),
    preview,
    builtIn: createCatalog({
      ...chat,
      ...retrieval.documentIndex,
      ...retrieval.embeddingServers,
      webBrowser: deps.webBrowser,
      runMediaTool: artifact.runMediaTool,
      saveGeneratedAudioFile: userData.saveGeneratedAudioFile,
      mediaUrlPath,
      lendFile: deps.lendFile,
      ...generatedMedia,
      ...windowTools,
      ...notifier,
      preview,
      // The catalog is built while `agentMode` is still being made. The arrow function looks the
      // name up only when a tool calls it; passing `agentMode.showToolImage` itself would throw
      // here. For the same reason no capability may call this or `tellInTurn` while it is being
      // created.
      showToolImage: (...image) => agentMode.showToolImage(...image),
      tellInTurn: (...told) => agentMode.tellInTurn(...told),
      emitActivity: events.emitActivity,
      inSpareTime: createSpareTime({ queue: deps.orchestrator, onKernelEvent: events.onKernelEvent }),
      log,
    }),
    mcpCapability: createMcpCapability({ ...deps.mcp, ...events, withoutModel, log }),
    events,
    // The type of the answer is only asserted, not checked. An answer without `models` counts as
    // an empty list, so nothing is reported as missing.
    async missingChatModels(request) {
      const answer = await deps.questions.ask('artifact:request', request)
      return (answer as MediaRequestResults['chat-check-models']).models ?? []
    },
    noteAnswerTurn: notifier.noteAnswerTurn,
    log,
  })

  /** The folder that a session works in. Before its first turn only its record tells. */
  async function sessionWorkspaceDir(sessionId: string): Promise<string | undefined> {
    const { readAgentSessionWorkspaceDir } = userData.agentSessions
    // A live session answers without a read from storage. An empty path in the record becomes
    // undefined, so callers have just one case of "no folder" to check.
    return agentMode.liveWorkspaceOf(sessionId) ?? ((await readAgentSessionWorkspaceDir(sessionId)) || undefined)
  }

  // Making this object has an effect: `startAutoNotifications()` runs right here, and what it
  // returns is kept as the function that stops them. Entries after the spreads replace those of
  // the same name.
  return {
    ...agentMode,
    ...windowTools,
    ...generatedMedia,
    setNotificationConfig: notifier.setNotificationConfig,
    tellAwayUser: notifier.tellAwayUser,
    stopAutoNotifications: notifier.startAutoNotifications(),
    /** For the application's end, which has a cause, and for the next visitor. */
    async endAll(cause?: ShutdownCause) {
      // Agent mode hears true when the application ends and false when only the visitor changes.
      // It has to finish first, since its sessions may still be working in the folder that
      // `forget` is about to clear.
      await agentMode.shutdownAgentMode(cause !== undefined)
      await visitor.forget()
    },
    shrinkPictures: (content: object[], signal: AbortSignal) => shrinkPicturesAside(content, workerEntry, signal),
    importAttachment,
    sessionWorkspaceDir,
    /** `ways`: what the application lets anybody do with files. */
    createMediaFileActions: (
      ways: Pick<MediaFileActionDeps, 'open' | 'reveal' | 'saveCopy'> & { drag(path: string): unknown },
    ) =>
      createMediaFileActions({
        sessionWorkspaceDir,
        mediaUrlPath,
        audioDir: deps.audioDir,
        ...ways,
        // Stands after `...ways` to replace the `drag` given there, which takes no window. The
        // result is dropped, but it is awaited, so a failed drag still reaches the caller.
        drag: async (_window, path) => void (await ways.drag(path)),
      }),
  }
}
