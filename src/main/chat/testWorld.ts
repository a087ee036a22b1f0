/** A chat engine on the real event stream and the real queue, for tests against servers on this machine. */
import type { ChatModelConfig, ChatTurnRequest, ConversationSaveRequest } from '../../common/types/chat.ts'
import type { KernelEvent } from '../../common/types/kernel.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../common/types/message.ts'
import { createEventBus } from '../kernel/events/eventBus.ts'
import { createOrchestrator } from '../kernel/orchestrator/orchestrator.ts'
import { createChatEngine, type ChatEngineDeps } from './engine.ts'
import { createChatModels, type ChatModelDeps } from './model/chatModels.ts'
import { createChatReadiness, type ChatBackendHandle } from './readiness.ts'
import { createSummaries } from './summaries.ts'
import { createChatToolActivities } from './tools/activities.ts'

/**
 * The four parts left out of the overrides are the ones the world builds and wires together
 * itself. Any other dependency of the engine can be replaced by a test.
 */
export interface WorldOptions extends Partial<Omit<ChatEngineDeps, 'models' | 'readiness' | 'queue' | 'events'>> {
  /** Where the local server listens; looked up for every request. */
  localServer?(): string | undefined
  /** Loads a model; the service is llama.cpp's. */
  load?: ChatBackendHandle['ensureBackendReadiness']
  /**
   * When left out, the lookup answers null for every provider.
   */
  readKey?: ChatModelDeps['readCloudProviderKey']
}

export type ChatWorld = ReturnType<typeof createChatWorld>

export function createChatWorld({ localServer, load, readKey, ...overrides }: WorldOptions = {}) {
  const events: KernelEvent[] = []
  const eventBus = createEventBus()
  // Subscribed before the queue, the models and the engine exist, so the record misses nothing
  // sent over this bus. waitFor relies on that when it looks back.
  eventBus.onKernelEvent((event) => void events.push(event))
  const saved: ConversationSaveRequest[] = []
  const warnings: string[] = []
  /** In milliseconds, as providers have asked for them. */
  const pauses: number[] = []
  const warn = (message: string) => void warnings.push(message)

  // The queue is real, but what it drives is not: stopping, freeing and restarting do nothing, and
  // an artifact run ends at once as failed with no items.
  const queue = createOrchestrator({
    gpu: {
      stopChatForMedia: async () => {},
      freeComfyMemory: async () => {},
      restartChatBackend: async () => {},
      // models is declared further down. The arrow reads it when called, so this must not run
      // while the queue is still being created.
      chatRequestsOpen: () => models.chatInferenceStreamsActive(),
    },
    runner: {
      startArtifactRun: async () => ({ state: 'failed', items: [] }),
      cancelActiveArtifactRun() {},
      artifactRunTag: () => ({ runId: '' }),
      prepareRunModels: async () => ({ state: 'ready' }),
    },
    events: eventBus,
    warn,
  })
  const service: ChatBackendHandle = {
    // A getter, because a plain property would keep the address from the moment the world was
    // made, and a server started later would not be found.
    get baseUrl() {
      return localServer?.() ?? ''
    },
    ensureBackendReadiness: load ?? (async () => {}),
  }
  const readiness = createChatReadiness({
    ...eventBus,
    // Whatever service is asked for, this one handle is the answer.
    getService: () => service,
    ...queue,
    stopKsrvImageServer: async () => {},
    stopSdCppImageServer: async () => {},
    notifyHomeAgentUpstreamReady() {},
    resetIdleChatBackend: async () => {},
    warn,
  })
  const models = createChatModels({
    ...queue,
    llmApiBase: () => localServer?.(),
    llmServerMtpArmed: () => false,
    ensureBackendReadiness: readiness.ensureChatBackendReady,
    homeAgentAuthToken: () => 'token',
    readCloudProviderKey: readKey ?? (() => null),
    originOfTool: async (tool) => ({ tool, server: 'Test' }),
    tellRefusedTool: ({ tool }) => warn(`refused: ${tool}`),
    ...createChatToolActivities(eventBus.emitActivity),
    // Nobody waits for a provider here.
    sleep: async (ms) => void pauses.push(ms),
  })
  // The overrides are spread last and so win over these defaults. A key passed as undefined wins
  // too and removes the default.
  const deps: ChatEngineDeps = {
    models,
    readiness,
    queue,
    events: eventBus,
    async saveChatTurnConversation(request) {
      // A copy, so the record keeps the request as it was when saved, even if the messages in it
      // are changed afterwards.
      saved.push(structuredClone(request))
    },
    // A test whose turn has to read media must pass its own reader, since this one rejects.
    readMediaAsDataUri: async (url) => {
      throw new Error(`Could not read media ${url}`)
    },
    retrieveRagForTurn: async (_, systemPrompt) => ({ systemPrompt, sourceText: null }),
    tools: { byName: {} },
    mcpInstructionsPrompt: async () => '',
    figures: {},
    toolCallingAllowed: () => true,
    ...overrides,
  }
  const engine = createChatEngine(deps)

  /** Runs a turn to its end; gives the chunks in a short form, and what else the window was told of it. */
  async function run(request: ChatTurnRequest) {
    const { turnId } = await engine.submitChatTurn(request)
    // The turn may be over before its id is known here. That does no harm, because ended looks
    // through the recorded events first.
    await ended(turnId)
    return { turnId, ...toldOf(turnId) }
  }

  function toldOf(turnId: string) {
    // Events without a turnId, or with that of another turn, are dropped. Called in the middle of
    // a turn, this gives what has come so far.
    const own = events.filter((event) => 'turnId' in event && event.turnId === turnId)
    const chunks = own.flatMap((event) => (event.type === 'chat-chunk' ? [event.chunk] : []))
    return { events: own.map(({ type }) => type), chunks, text: textOf(chunks), errors: errorsOf(chunks) }
  }

  function ended(turnId: string): Promise<void> {
    return waitFor((event) => event.type === 'chat-turn-done' && event.turnId === turnId)
  }

  /** Settles with the first event that fits, also one that has come already. */
  function waitFor(fits: (event: KernelEvent) => boolean): Promise<void> {
    // The look back and the subscription below happen in one synchronous stretch, so no event can
    // fall between them. There is no time limit: if nothing fits, the promise stays pending.
    if (events.some(fits)) return Promise.resolve()
    return new Promise((resolve) => {
      const stop = eventBus.onKernelEvent((event) => {
        if (!fits(event)) return
        // Unsubscribing first keeps the listener from testing later events for a promise that is
        // already settled.
        stop()
        resolve()
      })
    })
  }

  // The arrays are handed out themselves, not as copies, so they go on filling while a test holds
  // them. Titles use the same models, readiness and queue as turns, and so compete with them for a
  // place.
  return {
    ...engine,
    models,
    readiness,
    queue,
    events,
    saved,
    pauses,
    warnings,
    run,
    toldOf,
    ended,
    waitFor,
    onKernelEvent: eventBus.onKernelEvent,
    summarizeConversationText: createSummaries({ models, readiness, queue }),
  }
}

export function userMessage(text: string, id = 'question'): ZmbxUiMessage {
  return { id, role: 'user', parts: [{ type: 'text', text }] }
}

/**
 * With readiness present a title waits for the GPU and loads the model first; an override of
 * undefined switches both off.
 */
export function localModel(overrides: Partial<ChatModelConfig> = {}): ChatModelConfig {
  const readiness = { serviceName: 'llamacpp-backend', llmModelName: 'maker/model.gguf' }
  return { backend: 'llamaCPP', modelId: 'maker/model.gguf', readiness, timingsPerToken: true, ...overrides }
}

export function cloudModel(upstreamBaseUrl: string, overrides: Partial<ChatModelConfig> = {}): ChatModelConfig {
  const cloud = { providerId: 'custom', upstreamBaseUrl, authStyle: 'bearer' }
  // The spread is shallow: an override of cloud replaces the whole object, including the address
  // passed as the first argument.
  return { backend: 'cloud', modelId: 'maker/model', cloud, extractReasoning: true, ...overrides }
}

/**
 * Shared by all worlds in the module, so two of them don't get the same generated key.
 */
let conversations = 0

/** A turn of a conversation of its own. */
export function turnRequest(
  prompt: string,
  model: ChatModelConfig,
  overrides: Partial<ChatTurnRequest> = {},
): ChatTurnRequest {
  // For a further turn of the same conversation, pass its conversationKey as an override; the
  // counter moves on all the same.
  return {
    conversationKey: `conversation-${(conversations += 1)}`,
    trigger: 'submit-message',
    messages: [userMessage(prompt)],
    systemPrompt: null,
    model,
    tools: [],
    persist: { meta: null, ragHashes: [] },
    ...overrides,
  }
}

/**
 * Keeps the order of arrival: deltas "Hel" and "lo" give "Hello", and other chunks add nothing.
 */
export function textOf(chunks: ZmbxUiMessageChunk[]): string {
  return chunks.map((chunk) => (chunk.type === 'text-delta' ? chunk.delta : '')).join('')
}

function errorsOf(chunks: ZmbxUiMessageChunk[]): string[] {
  return chunks.flatMap((chunk) => (chunk.type === 'error' ? [chunk.errorText] : []))
}
