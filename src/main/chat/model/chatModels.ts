/**
 * Brings requests to the model that a turn's configuration names. Local servers move to another port whenever a media run
 * borrows the GPU, so nothing about them is remembered: address and token are looked up for every request.
 */
import type { LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import { HYBRID_CLOUD_NAME, openAiApiBase } from '../../../common/lib/chat/openAiApi.ts'
import { failure, type TextCode } from '../../../common/lib/codedTexts.ts'
import type { ChatModelConfig, ChatReadinessArgs } from '../../../common/types/chat.ts'
import type { Backends } from '../../adapters/backends/backends.ts'
import type { Orchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import { fetchCloudUpstream, withoutKey, type CloudUpstreamRequest } from './cloudUpstream.ts'
import { mendEventStream } from './eventStream.ts'
import { fetchLocal, type TextRequest } from './httpClients.ts'
import { createLearnedModels } from './learnedModels.ts'
import { createResultShortener } from './longResults.ts'
import { createOpenRequests } from './openRequests.ts'
import { createPromptProgress, type PromptProgressDeps } from './promptProgress.ts'
import { askPatiently, type RateLimitDeps } from './rateLimits.ts'
import { readReply } from './refusal.ts'
import { createSettingsMender, refusesPrompt } from './refusedSettings.ts'
import { createToolSieve, type RefusedToolsDeps } from './refusedTools.ts'
import { createThoughtSignatures } from './thoughtSignatures.ts'

export interface ChatModelDeps
  extends
    Pick<Orchestrator, 'awaitChatWindow'>,
    Pick<Backends, 'llmServerMtpArmed'>,
    RateLimitDeps,
    PromptProgressDeps,
    RefusedToolsDeps {
  /** Where the backend's language-model server listens now; nothing while none is known. */
  llmApiBase(backend: LocalLlmBackend): string | undefined
  ensureBackendReadiness(args: ChatReadinessArgs, options: { abortSignal?: AbortSignal }): Promise<void>
  homeAgentAuthToken(): string
  readCloudProviderKey(providerId: string, baseUrl?: string): string | null | Promise<string | null>
}

export interface ChatModelOptions {
  /** Where the user is told what a request waits for. */
  conversationKey?: string
  /** Awaited before each local request. */
  beforeRequest?(signal?: AbortSignal): Promise<void>
  /** Gets every event of the answer as the server sent it, ahead of everybody else. */
  onServerEvent?(event: unknown): void
  /** Why an answer ended before it was complete. */
  onFailure?(failure: TextCode): void
  /** For an agent, whose request is refused rather than sent without its tools. */
  needsTools?: boolean
  /** The model won't have what it was asked: a picture that it can't see, a text that is too long. */
  onPromptRefused?(): void
}

export type ChatModels = ReturnType<typeof createChatModels>

/** For a turn that doesn't say how long its answer may be. */
const LONGEST_ANSWER = 1_000_000
const LETTERS_IN_TOKEN = 8
const UNCOUNTED_EVENTS = 50_000

export function createChatModels(deps: ChatModelDeps) {
  const { llmApiBase, awaitChatWindow, ensureBackendReadiness } = deps
  const openRequests = createOpenRequests()
  const sendUsable = createToolSieve(deps)
  const learnedOf = createLearnedModels()

  /** Finds the model's server for each chat-completions request, and answers with a proper event stream or a failure. */
  function createModelFetch(config: ChatModelConfig, options: ChatModelOptions = {}) {
    const ask = config.backend === 'cloud' ? askCloud : askLocal
    /** Its provider may get another address meanwhile, and the key that comes with it is not for this one. */
    let key: ReturnType<typeof deps.readCloudProviderKey> | undefined
    const getKey = (providerId: string, baseUrl: string) => (key ??= deps.readCloudProviderKey(providerId, baseUrl))
    // Some servers send every letter by itself, and some don't count what a model thinks.
    const maxEvents = LETTERS_IN_TOKEN * (config.maxOutputTokens ?? LONGEST_ANSWER) + UNCOUNTED_EVENTS
    const sendMended = createSettingsMender(learnedOf(config), options)
    const sendFitting = createResultShortener()
    const signatures = createThoughtSignatures()
    const { conversationKey } = options
    const tellsProgress = config.backend === 'llamaCPP' && conversationKey !== undefined
    const onPromptProgress = tellsProgress ? createPromptProgress(deps, conversationKey) : undefined
    let hasAnswered = false
    return async function send({ body, ...request }: TextRequest & { body: string }): Promise<Response> {
      const { signal } = request
      const isCloud = config.backend === 'cloud'
      const sendAsIs = async (text: string) =>
        readReply(text, await ask(config, { ...request, body: text }, { ...options, getKey }))
      const sendAsWanted = (text: string) => sendMended(text, sendAsIs)
      // Only llama.cpp knows the field.
      const wanted = signatures.restore(onPromptProgress ? body.replace('{', '{"return_progress":true,') : body)
      const sendAll = () =>
        sendUsable(
          config.modelId,
          wanted,
          // Agents shorten their conversations themselves.
          (usable) => (options.needsTools ? sendAsWanted(usable) : sendFitting(usable, sendAsWanted)),
          isCloud ? undefined : sendAsIs,
        )
      const { response, refusal } = await (isCloud
        ? askPatiently(sendAll, deps, { ...options, signal, hasAnswered })
        : sendAll())
      if (refusal && refusesPrompt(refusal.words)) options.onPromptRefused?.()
      if (!response.ok || !response.body) return response
      hasAnswered = true
      const answer = signatures.watch(response.body)
      return new Response(
        mendEventStream(answer, { maxEvents, signal, onFailure: options.onFailure, onPromptProgress }),
        response,
      )
    }
  }

  async function askCloud(
    { cloud, baseUrl }: ChatModelConfig,
    request: TextRequest,
    { getKey }: Pick<CloudUpstreamRequest, 'getKey'>,
  ): Promise<Response> {
    const base = cloud?.upstreamBaseUrl || baseUrl
    if (!cloud || !base) throw new Error(`${HYBRID_CLOUD_NAME} has no provider base URL configured.`)
    const { providerId, authStyle } = cloud
    const apiBase = openAiApiBase(base)
    const url = `${apiBase.replace(/\/$/, '')}/chat/completions`
    return fetchCloudUpstream({ providerId, authStyle, baseUrl: apiBase, url, init: request, getKey })
  }

  /** Counted before it waits, so that no media run can take the GPU between the wait and the request. */
  async function askLocal(config: ChatModelConfig, request: TextRequest, options: ChatModelOptions): Promise<Response> {
    const signal = request.signal ?? undefined
    await options.beforeRequest?.(signal)
    return openRequests.during(async () => {
      await awaitChatWindow(signal)
      try {
        return await sendLocal(config, request)
      } catch (error) {
        if (!config.readiness || signal?.aborted) throw error
        // The server may have ended with a media run of this very turn.
        await ensureBackendReadiness(config.readiness, { abortSignal: signal })
        signal?.throwIfAborted()
        return sendLocal(config, request).catch((cause) => {
          throw signal?.aborted ? cause : failure('answer/server-ended', undefined, { cause })
        })
      }
    })
  }

  /** Fails only without an answer. */
  async function sendLocal(config: ChatModelConfig, request: TextRequest): Promise<Response> {
    const { backend, baseUrl, homeAgentUpstreamUrl } = config
    const ownBase = backend === 'cloud' ? undefined : llmApiBase(backend)
    const base = ownBase || baseUrl
    if (!base) throw new Error('No local inference server is running.')
    const url = `${openAiApiBase(base)}/chat/completions`
    // A server of ours is asked directly, and wants its own key.
    if (!homeAgentUpstreamUrl || ownBase) return fetchLocal(url, request)
    const sendAsHomeAgent = () => {
      const headers = new Headers(request.headers)
      headers.set('X-Upstream-Url', homeAgentUpstreamUrl)
      headers.set('X-ZMBX-Auth', deps.homeAgentAuthToken())
      return fetchLocal(url, { ...request, headers })
    }
    const response = await sendAsHomeAgent()
    if (response.status !== 401) return response
    // The service has a new token after each start.
    await response.body?.cancel()
    return sendAsHomeAgent()
  }

  return {
    createModelFetch,
    learnedOf,
    llmServerMtpArmed: deps.llmServerMtpArmed,
    /** Of tools, in all conversations. */
    takenCallIds: new Set<string>(),
    chatInferenceStreamsActive: openRequests.count,
    withoutKey: async (text: string, { cloud }: ChatModelConfig) =>
      withoutKey(text, cloud ? await deps.readCloudProviderKey(cloud.providerId) : null),
  }
}
