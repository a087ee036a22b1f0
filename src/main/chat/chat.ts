/** The chat: the engine that runs turns, with the models, keys, questions and tools that it works with. */
import { setTimeout as sleep } from 'node:timers/promises'
import { told } from '../../common/lib/codedTexts.ts'
import { allowsToolCalling, isEphemeralSession } from '../../common/lib/sharedUse/options.ts'
import type { ChatModelConfig, ModelLimits } from '../../common/types/chat.ts'
import type { ZmbxToolName } from '../../common/types/message.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { Secrets } from '../../shell/system/secrets.ts'
import type { Backends } from '../adapters/backends/backends.ts'
import type { Artifact } from '../artifact/artifact.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import { appDataFolder } from '../kernel/files/appDataFolder.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'
import type { UserWaits } from '../kernel/orchestrator/userWaits.ts'
import type { Questions } from '../kernel/window/questions.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import type { UserData } from '../persist/userData.ts'
import type { Retrieval } from '../rag/retrieval.ts'
import type { ComputeFigures } from './answerMetadata.ts'
import { createChatAsks } from './asks.ts'
import type { ChatTurnDeps } from './deps.ts'
import { createChatEngine } from './engine.ts'
import { createChatModels } from './model/chatModels.ts'
import { fetchCloudUpstream } from './model/cloudUpstream.ts'
import { createPlainModelFetch } from './model/plainFailures.ts'
import { createProviderKeys } from './model/providerKeys.ts'
import type { PromptBeginning } from './prefill.ts'
import { createChatReadiness, type ChatBackendHandle } from './readiness.ts'
import { createChatToolActivities } from './tools/activities.ts'
import { createScreenshotTool, type ScreenshotDeps } from './tools/captureScreenshot.ts'
import { createDetectionsTool, type RunInPage } from './tools/detections.ts'
import { createHomeAgentTools } from './tools/homeAgentTools.ts'
import {
  createMcpTool,
  findServerOfTool,
  mcpInstructionsPrompt,
  type ChatMcpServers,
  type ShrinkPictures,
} from './tools/mcpTools.ts'
import { createMediaTools } from './tools/mediaTools.ts'
import { createSpeechTool, createTranscriptionTool } from './tools/speechTools.ts'
import type { ChatToolBody } from './tools/toolSet.ts'
import { createWebTools, type ChatWebBrowser } from './tools/webTools.ts'

/**
 * What createChat is built from. Many members are narrowed with Pick to the functions used here,
 * so calling another function of the same service means widening its Pick first.
 */
export interface ChatDeps extends Pick<ChatTurnDeps, 'tracing'> {
  /** The machine's settings as they are now, changed in place. */
  settings: LocalSettings
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>
  events: EventBus
  orchestrator: Orchestrator
  userWaits: Pick<UserWaits, 'whileRendererAnswers'>
  questions: Pick<Questions, 'ask'>
  /**
   * The lookup by id gives undefined for a service that isn't there, so callers here reach its
   * methods through optional chaining.
   */
  backends: Pick<Backends, 'llmServerBaseUrl' | 'llmServerMtpArmed' | 'loadedModel'> & {
    service(id: string): ChatNeighbour | undefined
  }
  userData: Pick<UserData, 'saveGeneratedAudioFile'> & { conversations: Pick<ChatTurnDeps, 'saveChatTurnConversation'> }
  retrieval: Pick<Retrieval, 'retrieveRagForTurn'>
  hardware: ComputeFigures & { screenshots: Pick<ScreenshotDeps, 'captureWindow'> }
  webBrowser: ChatWebBrowser
  mcp: ChatMcpServers
  shrinkPictures: ShrinkPictures
  artifact: Pick<Artifact, 'runMediaTool'>
  runInPage: RunInPage
  /** Nothing when the address leads to no file. */
  readZmbxMediaAsDataUri(url: string): Promise<string | undefined>
}

/** A backend service, with what only some of them offer. */
interface ChatNeighbour extends ChatBackendHandle {
  start(): Promise<unknown>
  stop(): Promise<unknown>
  /**
   * The optional methods exist on some services only. A caller has to allow for their absence as
   * well as for that of the service itself.
   */
  stopImageServer?(): Promise<void>
  getLoopbackAuthToken?(): string
  notifyUpstreamReady?(baseUrl: string): void
}

/**
 * Derived from the object that createChat returns: a member added there, or to one of the parts
 * spread into it, shows up here without a second declaration.
 */
export type Chat = ReturnType<typeof createChat>

/**
 * Builds the parts in the order of their needs: keys and readiness first, then the models that use
 * both, then the tools, and last the engine that gets all of them. They share one orchestrator, so
 * turns, media tools and summaries queue in the same place.
 */
export function createChat({
  settings,
  secrets,
  events,
  orchestrator,
  userWaits,
  questions,
  backends,
  userData,
  ...deps
}: ChatDeps) {
  // Taken off its object, so it is called without a receiver and must not rely on this. The same
  // holds for the other functions passed on bare below.
  const { service } = backends
  // The session is judged inside a function because the settings change in place; a value read
  // here would stay as it was at the start.
  const keys = createProviderKeys(appDataFolder(), secrets, () => isEphemeralSession(settings))
  // Two whole objects are spread in here. Where names meet, the later one wins, so orchestrator
  // would replace a member of events.
  const readiness = createChatReadiness({
    ...events,
    getService: service,
    ...orchestrator,
    // Being async, these stops give a promise even when the service or its image server is
    // missing; there is then nothing to stop and they resolve at once.
    stopKsrvImageServer: async () => service('karvex-backend')?.stopImageServer?.(),
    stopSdCppImageServer: async () => service('sdcpp-backend')?.stopImageServer?.(),
    notifyHomeAgentUpstreamReady: (baseUrl) => service('home-agent-backend')?.notifyUpstreamReady?.(baseUrl),
    // Stop is awaited before start, so the two never overlap for one backend. If stopping fails,
    // the start is not tried and the caller gets the error.
    async resetIdleChatBackend(id) {
      await service(id)?.stop()
      await service(id)?.start()
    },
    warn: (message) => log.warn(message, 'chat'),
  })
  const activities = createChatToolActivities(events.emitActivity)
  const models = createChatModels({
    ...orchestrator,
    ...activities,
    // The second argument of the timer is the value to resolve with, hence the undefined. When the
    // signal fires, the wait rejects instead of running to its end.
    sleep: (ms, signal) => sleep(ms, undefined, { signal }),
    llmApiBase: backends.llmServerBaseUrl,
    llmServerMtpArmed: backends.llmServerMtpArmed,
    ensureBackendReadiness: readiness.ensureChatBackendReady,
    // Asked for at each use, as the service may get its token later. Without a service or a token
    // the result is an empty string, not undefined.
    homeAgentAuthToken: () => service('home-agent-backend')?.getLoopbackAuthToken?.() ?? '',
    readCloudProviderKey: keys.readCloudProviderKey,
    originOfTool: (name) => findServerOfTool(name, deps.mcp),
    // A refused tool is reported as a warning through the event bus, and nothing is thrown from
    // here.
    tellRefusedTool: ({ tool, server }) =>
      events.emitFailure({
        category: 'backend',
        code: 'backend/mcp-tool-refused',
        severity: 'warning',
        ...told('mcp/tool-refused', { tool, server }),
      }),
  })
  const askRenderer = createChatAsks(questions, { ...userWaits, ...orchestrator })
  // The tool bodies go into the table below; whatever else createMediaTools returns becomes part
  // of the chat itself.
  const { byName: mediaTools, ...mediaSpecialist } = createMediaTools({
    ...orchestrator,
    models,
    activities,
    runMediaTool: deps.artifact.runMediaTool,
    tracing: deps.tracing,
    events,
    warn: (message) => log.warn(message, 'chat'),
  })
  const speech = { askRenderer, ...activities, saveGeneratedAudioFile: userData.saveGeneratedAudioFile }
  // Typed by tool name, so a name added to ZmbxToolName doesn't compile until it has a body here.
  const byName: Record<ZmbxToolName, ChatToolBody> = {
    ...mediaTools,
    visualizeObjectDetections: createDetectionsTool(deps.runInPage),
    captureScreenshot: createScreenshotTool({ ...activities, captureWindow: deps.hardware.screenshots.captureWindow }),
    ...createWebTools(deps.webBrowser, activities),
    synthesizeTextToSpeech: createSpeechTool(speech),
    transcribeAudio: createTranscriptionTool(speech),
  }
  const engine = createChatEngine({
    models,
    readiness,
    queue: orchestrator,
    saveChatTurnConversation: userData.conversations.saveChatTurnConversation,
    retrieveRagForTurn: deps.retrieval.retrieveRagForTurn,
    figures: deps.hardware,
    tracing: deps.tracing,
    events,
    // Turns the undefined of a missing file into a failure, which is what the engine's contract
    // asks for; the engine needn't check for an empty result.
    async readMediaAsDataUri(url) {
      const media = await deps.readZmbxMediaAsDataUri(url)
      if (media === undefined) throw new Error(`Could not read media ${url}`)
      return media
    },
    tools: {
      byName: { ...byName, ...createHomeAgentTools({ askRenderer }) },
      mcp: createMcpTool(deps.mcp, activities, deps.shrinkPictures, orchestrator.withoutModel),
    },
    mcpInstructionsPrompt: async () => mcpInstructionsPrompt(deps.mcp, (message) => log.warn(message, 'chat')),
    // Read from the settings at each call, so a change applies without building the engine again.
    toolCallingAllowed: () => allowsToolCalling(settings),
  })
  return {
    ...engine,
    askRenderer,
    ...mediaSpecialist,
    ...readiness,
    ...models,
    createPlainModelFetch: createPlainModelFetch(models),
    // What was learned of the model comes first, and the loaded server only fills the gap: learned
    // 8192 and loaded 4096 gives 8192, nothing learned gives 4096. For tools it is the other way
    // round, since takesTools of a loaded model is spread last. Cloud models, and those without
    // readiness, are not looked up.
    modelLimits(model: ChatModelConfig): ModelLimits {
      const { limits } = models.learnedOf(model)
      const { backend, readiness: load } = model
      const isLocal = load !== undefined && backend !== 'cloud'
      const loaded = isLocal ? backends.loadedModel(backend, load.llmModelName) : undefined
      return {
        ...limits,
        contextWindow: limits.contextWindow ?? loaded?.contextWindow,
        ...(loaded && { takesTools: loaded.takesTools }),
      }
    },
    // The module is loaded on first use. The summaries get the same queue as the turns, so a title
    // waits its turn with them.
    async summarizeConversationText(submitted: unknown) {
      const { createSummaries } = await import('./modelCalls.ts')
      return createSummaries({ models, readiness, queue: orchestrator, tracing: deps.tracing })(submitted)
    },
    async prefill(beginning: PromptBeginning, signal: AbortSignal) {
      const { prefill } = await import('./modelCalls.ts')
      return prefill(models, beginning, signal)
    },
    /** The first question needn't wait for it then. */
    async prepareModelCalls() {
      // Fills the module cache, so that the imports in summarizeConversationText and prefill find
      // the module already loaded.
      await import('./modelCalls.ts')
    },
    keys,
    fetchCloudUpstream,
  }
}
