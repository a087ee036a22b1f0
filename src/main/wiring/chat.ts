/**
 * The chat engine among its neighbours. They need each other (the queue reloads the chat model, the engine queues for the
 * GPU), so what they ask of the engine are functions that find it when they are called.
 */
import type { RunnableTool } from '../../common/lib/chat/tools/runnableTools.ts'
import { allowsToolCalling, isEphemeralSession } from '../../common/lib/sharedUse/options.ts'
import type { ChatReadinessArgs } from '../../common/types/chat.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { Secrets } from '../../shell/system/secrets.ts'
import type { ApiService } from '../adapters/backends/apiService.ts'
import type { ApiServiceRegistryImpl } from '../adapters/backends/apiServiceRegistry.ts'
import { llmServerBaseUrl, llmServerMtpArmed } from '../adapters/backends/llmServerSnapshot.ts'
import { createChatAsks } from '../chat/asks.ts'
import type { ChatTurnCollaborators } from '../chat/collaborators.ts'
import { createChatEngine } from '../chat/engine.ts'
import { createChatModels } from '../chat/model/chatModels.ts'
import { fetchCloudUpstream } from '../chat/model/cloudUpstream.ts'
import { createProviderKeys } from '../chat/model/providerKeys.ts'
import { createChatReadiness, type ChatReadinessOptions } from '../chat/readiness.ts'
import { createSummaries } from '../chat/summaries.ts'
import { createChatToolActivities } from '../chat/tools/activities.ts'
import { createScreenshotTool } from '../chat/tools/captureScreenshot.ts'
import type { ChatToolBodies, ChatToolBody } from '../chat/tools/toolSet.ts'
import * as eventBus from '../kernel/events/eventBus.ts'
import { appDataFolder } from '../kernel/files/appDataFolder.ts'
import type { UserWaits } from '../kernel/orchestrator/userWaits.ts'
import { typedSend } from '../kernel/wire/ipc.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { saveChatTurnConversation } from '../persist/conversationFiles.ts'
import { buildChatLoadRegistry, buildChatRegistry } from '../rows/chat.ts'
import { buildCloudProviderRegistry } from '../rows/cloudProvider.ts'
import { captureWindow, computeEnergyWhSince, computeWindowSince } from './hardware.ts'

/**
 * Assembles the chat engine from keys, readiness, models, asks and summaries and keeps the result
 * in the module variable `chat`. `chatRegistries` fills that variable and builds the window's rows
 * from the same object. The exported functions below it read the variable at every call, so other
 * modules can import them before an engine exists. Until then they do nothing or answer with an
 * empty value, except `ensureChatBackendReady`, which throws. Settings and services are likewise
 * read when they are needed, because both can change after the engine is built.
 */
export interface ChatWiring extends Pick<ChatTurnCollaborators, 'retrieveRagForTurn'> {
  /** The live record. */
  settings: LocalSettings
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>
  services(): ApiServiceRegistryImpl | undefined
  /**
   * `awaitChatWindow` goes beyond what the engine itself asks of the queue: readiness and models
   * wait on it. Both get it as a bare function, so it has to work without `this`.
   */
  queue: ChatTurnCollaborators['queue'] & { awaitChatWindow(signal?: AbortSignal): Promise<void> }
  userWaits: Pick<UserWaits, 'whileRendererAnswers'>
  /**
   * `undefined` stands for media that could not be read; `buildChat` turns it into an error for
   * the engine.
   */
  readZmbxMediaAsDataUri(url: string): Promise<string | undefined>
}

/** With what only the Home Agent's service offers. */
type ChatNeighbour = ApiService & { notifyUpstreamReady?(baseUrl: string): void }

const { trackChatToolActivity } = createChatToolActivities(eventBus.emitActivity)

/**
 * The `Record` type demands a body for every `RunnableTool`, so a name added to that union doesn't
 * compile until it has an entry here.
 */
const byName: Record<RunnableTool, ChatToolBody> = {
  captureScreenshot: createScreenshotTool({ captureWindow, trackChatToolActivity }),
}
const chatTools: ChatToolBodies = { byName }

/**
 * Set by `chatRegistries` alone. A second call would replace the engine, and the functions below
 * would then no longer reach the turns of the first.
 */
let chat: ReturnType<typeof buildChat> | undefined

/** The rows of chat turns, of the remembered model and of cloud providers. */
export function chatRegistries(wiring: ChatWiring) {
  // Assigned before the rows are built, so no row can be called while `chat` is still undefined.
  chat = buildChat(wiring)
  return {
    ...buildChatRegistry(chat),
    ...buildChatLoadRegistry(chat),
    ...buildCloudProviderRegistry({ ...chat.keys, fetchCloudUpstream }),
  }
}

/* For the queue */

export async function reloadLastChatBackend(): Promise<void> {
  await chat?.reloadLastChatBackend()
}

export function chatInferenceStreamsActive(): number {
  // Without an engine there is no stream, so the count is 0 and a caller need not tell the two
  // cases apart.
  return chat?.chatInferenceStreamsActive() ?? 0
}

/* For the close question, the stores and a new window */

export function openChatTurns() {
  return chat?.openChatTurns() ?? []
}

export function cancelConversationTurn(conversationKey: string) {
  chat?.cancelConversationTurn(conversationKey)
}

export function rejectAllChatAsks(reason: string) {
  chat?.rejectAllChatAsks(reason)
}

/* For whoever uses a local model or a provider's key */

export async function ensureChatBackendReady(args: ChatReadinessArgs, options?: ChatReadinessOptions): Promise<void> {
  // Returning quietly would tell the caller that a model is ready to answer, so a missing engine
  // has to be an error here.
  if (!chat) throw new Error('The chat engine is still starting')
  await chat.ensureChatBackendReady(args, options)
}

export async function readCloudProviderKey(providerId: string): Promise<string | null> {
  // A missing engine and a missing key both end as `null`: awaiting `undefined` gives `undefined`,
  // which `??` replaces.
  return (await chat?.keys.readCloudProviderKey(providerId)) ?? null
}

/** For the next visitor of a Shared Use station. */
export function forgetVisitorKeys(): void {
  chat?.keys.forgetVisitor()
}

/**
 * Takes the named collaborators out and leaves media reading and document retrieval in `wiring`.
 * The order counts: models take functions from keys and readiness, and the engine and the
 * summaries take both models and readiness.
 */
function buildChat({ settings, secrets, services, queue, userWaits, ...wiring }: ChatWiring) {
  // Looks the service up anew at each call. `services()` gives `undefined` until the registry is
  // finished, and a result kept from here would stay `undefined` for good.
  const service = (id: string): ChatNeighbour | undefined => services()?.getService(id)
  const warn = (message: string) => log.warn(message, 'chat')
  // The session check is passed as a function, so the keys see a switch of Shared Use without
  // being built again.
  const keys = createProviderKeys(appDataFolder(), secrets, () => isEphemeralSession(settings))
  const readiness = createChatReadiness({
    ...eventBus,
    getService: service,
    awaitChatWindow: queue.awaitChatWindow,
    turnQueueHolder: queue.turnQueueHolder,
    // `async` makes this a promise even when the service or its `stopImageServer` is missing; then
    // it resolves with nothing done.
    stopKsrvImageServer: async () => service('karvex-backend')?.stopImageServer?.(),
    stopSdCppImageServer: async () => service('sdcpp-backend')?.stopImageServer?.(),
    notifyHomeAgentUpstreamReady: (baseUrl) => service('home-agent-backend')?.notifyUpstreamReady?.(baseUrl),
    async resetIdleChatBackend(id) {
      // The stop has to end before the start begins. If it rejects, the start is skipped and the
      // error goes to whoever asked for the reset.
      await service(id)?.stop()
      await service(id)?.start()
    },
    warn,
  })
  const models = createChatModels({
    llmApiBase: llmServerBaseUrl,
    llmServerMtpArmed,
    awaitChatWindow: queue.awaitChatWindow,
    ensureBackendReadiness: readiness.ensureChatBackendReady,
    homeAgentAuthToken: () => service('home-agent-backend')?.getLoopbackAuthToken?.() ?? '',
    readCloudProviderKey: keys.readCloudProviderKey,
  })
  const asks = createChatAsks({
    getWindow: eventBus.getKernelEventWindow,
    send: (window, payload) => typedSend(window, 'chat:ask', payload),
    whileRendererAnswers: userWaits.whileRendererAnswers,
  })
  const engine = createChatEngine({
    models,
    readiness,
    queue,
    events: eventBus,
    saveChatTurnConversation,
    async readMediaAsDataUri(url) {
      const media = await wiring.readZmbxMediaAsDataUri(url)
      // The engine expects a string, so unreadable media rejects here and names its address,
      // rather than passing `undefined` on into a turn.
      if (media === undefined) throw new Error(`Could not read media ${url}`)
      return media
    },
    retrieveRagForTurn: wiring.retrieveRagForTurn,
    tools: chatTools,
    mcpInstructionsPrompt: async () => '',
    figures: { computeWindowSince, computeEnergyWhSince },
    // Asked as a function, so a changed setting counts from the next question on.
    toolCallingAllowed: () => allowsToolCalling(settings),
  })
  const summarizeConversationText = createSummaries({ models, readiness, queue })
  // Where two parts share a method name, the later spread wins without a word. Spreading copies
  // own properties only, so a part rewritten as a class would lose its prototype methods here.
  // `keys` stays nested and is reached as `chat.keys`.
  return { ...engine, ...asks, ...readiness, ...models, summarizeConversationText, keys }
}
