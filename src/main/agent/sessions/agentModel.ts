/** An agent turn's model, as the chat engine knows models and as the agent runtime does. */
import { openAiApiBase } from '../../../common/lib/chat/openAiApi.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { AgentModeModelConfig, AgentModeTurnConfig } from '../../../common/types/agent.ts'
import type { ChatModelConfig, ModelLimits } from '../../../common/types/chat.ts'
import { contextWindowOf, outputTokenBudget } from '../runtime/budgets.ts'
import type { AgentRuntime } from '../runtime/loadRuntime.ts'
import { MODEL_API, type ModelCalls, type SendModelRequest } from '../runtime/modelCalls.ts'
import { cloudReasoning } from '../runtime/reasoningDialect.ts'
import type { TokenMeasure } from '../runtime/tokenMeasure.ts'

/** Sampling fields of one session's requests; changed in place when the planning is over. */
export type SamplingBag = Record<string, unknown>

/** For requests of the chat engine on behalf of the agent, which finds a local server by itself. */
export function chatModelOf(
  model: AgentModeModelConfig,
  readiness?: AgentModeTurnConfig['readiness'],
): ChatModelConfig {
  const { model: modelId, supportsVision } = model
  if (model.source === 'cloud') {
    const { providerId, upstreamBaseUrl, authStyle, contextWindow } = model
    const baseUrl = openAiApiBase(upstreamBaseUrl)
    const cloud = { providerId, upstreamBaseUrl, authStyle }
    return { backend: 'cloud', modelId, baseUrl, cloud, contextWindow, supportsVision }
  }
  return {
    backend: model.backend ?? 'llamaCPP',
    modelId,
    baseUrl: model.baseUrl,
    samplingRequestBody: model.samplingParams,
    supportsVision,
    ...(readiness && { readiness: { ...readiness, embeddingModelName: undefined } }),
  }
}

/** A copy, so that nothing that happens in the session reaches the configuration by which it is found again. */
export function copySampling(model: AgentModeModelConfig, timingsPerToken: boolean): SamplingBag | undefined {
  if (model.source === 'cloud') return undefined
  const timings = timingsPerToken && model.backend === 'llamaCPP' ? { timings_per_token: true } : undefined
  if (!model.samplingParams) return timings
  const kwargs = model.samplingParams.chat_template_kwargs
  return {
    ...model.samplingParams,
    ...timings,
    ...(isRecord(kwargs) && { chat_template_kwargs: { ...kwargs } }),
  }
}

interface RuntimeModelOptions {
  runtime: AgentRuntime
  calls: ModelCalls
  sessionId: string
  send: SendModelRequest
  /** What has been learned of the model by now. */
  limits(): ModelLimits
  measure: TokenMeasure
  sampling: SamplingBag | undefined
  /** A server without a draft model fails a request that asks for drafted tokens. */
  isDraftModelLoaded(): boolean
}

/** Registers the model for one session; `close` forgets it. */
export function createRuntimeModel(config: AgentModeModelConfig, options: RuntimeModelOptions) {
  const { runtime, calls, sessionId, send, limits, measure, sampling, isDraftModelLoaded } = options
  const isCloud = config.source === 'cloud'
  const { model: id, supportsVision } = config
  const reasoning = isCloud ? cloudReasoning(config) : ({ reasoning: false } as const)
  const address = calls.open(sessionId, {
    baseUrl: isCloud ? openAiApiBase(config.upstreamBaseUrl) : openAiApiBase(config.baseUrl),
    send,
    measure,
    ...(reasoning.reasoning && { dialect: reasoning.compat }),
    bodyFields() {
      if (!sampling || isCloud || config.backend !== 'karvex' || isDraftModelLoaded()) return sampling
      const { num_assistant_tokens: _, ...rest } = sampling
      return rest
    },
  })
  const authStorage = runtime.AuthStorage.inMemory()
  const modelRegistry = runtime.ModelRegistry.inMemory(authStorage)
  const provider = isCloud ? 'zmbx-cloud' : 'zmbx-local'
  modelRegistry.registerProvider(provider, {
    name: isCloud ? 'Zembrix cloud' : 'Zembrix local backend',
    baseUrl: address,
    // The key is added where the request leaves the application.
    apiKey: 'unused',
    api: MODEL_API,
    streamSimple: calls.streamSimple,
    models: [
      {
        id,
        name: id,
        reasoning: reasoning.reasoning,
        input: supportsVision ? ['text', 'image'] : ['text'],
        cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
        contextWindow: contextWindowOf(config, limits()),
        maxTokens: outputTokenBudget(config, limits()),
      },
    ],
  })
  const registered = modelRegistry.find(provider, id)
  if (!registered) throw new Error(`Model '${id}' could not be registered with Pi.`)
  // Its server may tell more with every request.
  const model = Object.defineProperties(registered, {
    contextWindow: { enumerable: true, get: () => contextWindowOf(config, limits()) },
    maxTokens: { enumerable: true, get: () => outputTokenBudget(config, limits()) },
  })
  return { model, authStorage, modelRegistry, close: () => calls.close(address) }
}
