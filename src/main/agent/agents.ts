/** Agent mode as the application has it: with its capabilities, its notifier, its window, its log and its folders. */
import { join } from 'node:path'
import type { ChatAskBody, ChatAskResults, MediaRequestBody, MediaRequestResults } from '../../common/types/asks.ts'
import { isPackaged } from '../kernel/build/buildInfo.ts'
import { builtFiles } from '../kernel/build/builtFiles.ts'
import * as eventBus from '../kernel/events/eventBus.ts'
import { appDataFolder } from '../kernel/files/appDataFolder.ts'
import type { UserWaits } from '../kernel/orchestrator/userWaits.ts'
import { typedSend } from '../kernel/wire/ipc.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { createAgentMode, type AgentModeDeps } from './agentMode.ts'
import { createCatalog, type CatalogDeps } from './capabilities/catalog.ts'
import { createMcpCapability, type McpCapabilityDeps } from './capabilities/mcp.ts'
import { forgetDeletedSessions } from './capabilities/memory/sessionIndex.ts'
import { importAttachment } from './files/attachments.ts'
import { createGeneratedMedia } from './files/generatedMedia.ts'
import { createMediaFileActions, type MediaFileActionDeps } from './files/mediaFileActions.ts'
import { createPreview } from './games/preview.ts'
import { homeAgentNotificationChannel, type HomeAgentSend } from './notifier/channel.ts'
import { createNotifier, type NotifierDeps } from './notifier/notifier.ts'
import { createWindowTools } from './tools/windowTools.ts'
import { createTurnEnds } from './turns/turnEnds.ts'
import { createVisitorFolder } from './visitorFolder.ts'

/** What the capabilities get from here. */
type OwnCatalogDeps =
  | 'log'
  | 'noteGeneratedMedia'
  | 'isGeneratedMedia'
  | 'executeToolInRenderer'
  | 'sendNotification'
  | 'preview'
  | 'showToolImage'
  | 'emitActivity'

export interface AgentsOptions
  extends
    Pick<
      AgentModeDeps,
      | 'createModelFetch'
      | 'queue'
      | 'readiness'
      | 'requestDownloadConsent'
      | 'tracing'
      | 'readDocumentText'
      | 'isDeveloperMode'
    >,
    Pick<NotifierDeps, 'readAgentSessionTitle' | 'readAgentTasks' | 'recordChannelMessage'>,
    Omit<CatalogDeps, 'askRenderer' | OwnCatalogDeps>,
    Omit<McpCapabilityDeps, 'log' | 'emitActivity' | 'emitFailure'> {
  llmServerMtpArmed(backend: 'karvex'): boolean
  userWaits: Pick<UserWaits, 'whileRendererAnswers' | 'isWaitingOnUser' | 'onUserWaitChange'>
  channelSend: HomeAgentSend
  askRenderer<Kind extends ChatAskBody['kind']>(
    body: Extract<ChatAskBody, { kind: Kind }>,
    options?: { abortSignal?: AbortSignal; conversationKey?: string },
  ): Promise<ChatAskResults[Kind]>
  requestRenderer(
    body: Extract<MediaRequestBody, { kind: 'chat-check-models' }>,
  ): Promise<MediaRequestResults['chat-check-models']>
  readAgentSessionWorkspaceDir(sessionId: string): Promise<string | null>
  getAudioDir(): string
  /** What a visitor of a Shared Use station does is forgotten. */
  isVisitorSession(): boolean
}

export function createAgents({ llmServerMtpArmed, userWaits, ...options }: AgentsOptions) {
  const visitor = createVisitorFolder(join(appDataFolder(), 'visitor'))
  const generatedMedia = createGeneratedMedia()
  const turnEnds = createTurnEnds(log)
  const windowTools = createWindowTools({
    ...userWaits,
    push(request) {
      const window = eventBus.getKernelEventWindow()
      if (!window || window.destroyed) return false
      typedSend(window, 'agentMode:executeTool', request)
      return true
    },
  })
  const notifier = createNotifier({
    ...options,
    ...generatedMedia,
    ...turnEnds,
    channel: homeAgentNotificationChannel(options.channelSend),
    async isWindowShown() {
      const window = eventBus.getKernelEventWindow()
      return window !== undefined && !window.destroyed && !(await window.isMinimized())
    },
    render3dThumbnail: (modelBase64) => options.askRenderer({ kind: 'render-3d-thumbnail', modelBase64 }),
    onKernelEvent: eventBus.onKernelEvent,
    log,
  })
  const preview = createPreview({ log })
  const agentMode = createAgentMode({
    ...options,
    ...turnEnds,
    ...windowTools,
    dataFolder: () => (options.isVisitorSession() ? visitor.folder() : appDataFolder()),
    workerEntry: isPackaged() ? join(builtFiles, 'agentWorker.js') : join(import.meta.dirname, 'toolbox', 'worker.ts'),
    isPackaged: isPackaged(),
    forgetDeletedSessions,
    isDraftModelLoaded: () => llmServerMtpArmed('karvex'),
    preview,
    builtIn: createCatalog({
      ...options,
      ...generatedMedia,
      ...windowTools,
      ...notifier,
      preview,
      showToolImage: (...image) => agentMode.showToolImage(...image),
      emitActivity: eventBus.emitActivity,
      log,
    }),
    mcpCapability: createMcpCapability({ ...options, ...eventBus, log }),
    events: eventBus,
    missingChatModels: async (request) => (await options.requestRenderer(request)).models ?? [],
    noteAnswerTurn: notifier.noteAnswerTurn,
    log,
  })

  /** Of a session whose first turn has not begun there is only the record. */
  async function sessionWorkspaceDir(sessionId: string): Promise<string | undefined> {
    return (
      agentMode.liveWorkspaceOf(sessionId) ?? ((await options.readAgentSessionWorkspaceDir(sessionId)) || undefined)
    )
  }

  return {
    ...agentMode,
    ...windowTools,
    ...generatedMedia,
    setNotificationConfig: notifier.setNotificationConfig,
    stopAutoNotifications: notifier.startAutoNotifications(),
    /** For the application's end, and for the next visitor. */
    async endAll() {
      await agentMode.shutdownAgentMode()
      await visitor.forget()
    },
    importAttachment,
    sessionWorkspaceDir,
    /** `ways`: what the application lets anybody do with files. */
    createMediaFileActions: (
      ways: Pick<MediaFileActionDeps, 'open' | 'reveal' | 'saveCopy'> & { drag(path: string): unknown },
    ) =>
      createMediaFileActions({
        sessionWorkspaceDir,
        mediaUrlPath: options.mediaUrlPath,
        audioDir: options.getAudioDir,
        ...ways,
        drag: async (_window, path) => void (await ways.drag(path)),
      }),
  }
}
