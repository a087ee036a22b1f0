/** What a turn tells the main process about its model and its documents. */
import { chatTemplateKwargs } from '../../../../../common/lib/chat/sampling.ts'
import { servedModelName } from '../../../../../common/lib/models/modelLibrary.ts'
import type { ChatModelConfig, ChatRagRequest, ChatTraceContext } from '../../../../../common/types/chat.ts'
import { backendToService } from '../../backends.ts'
import { CLOUD_DEFAULT_MODEL } from '../../cloudProviders.ts'
import { retrievalSize } from '../../settings/documents.ts'
import { chatBackendLoad } from '../../settings/loadMemory.ts'
import type { ChatTurnSettings } from './turnSettings.ts'

/**
 * Turns the settings of one turn into the requests that go with it: one for the model, one for the
 * document search. Both take what they need from the turn they are given and change nothing in it.
 * The template arguments are worked out by one helper for the model request and for its trace, so
 * the two agree on thinking and reasoning effort.
 */
export function buildChatModelConfig(turn: ChatTurnSettings): ChatModelConfig {
  const { settings, activeModel = '' } = turn
  // Decides several fields together: a cloud model keeps its name as chosen, and only there can a
  // context window be sent or the model be left out of the body. Other backends get the name from
  // servedModelName.
  const isCloud = settings.backend === 'cloud'
  // The output limit is rounded down and dropped below one: 512.7 is sent as 512, 0.5 as
  // undefined.
  return {
    backend: settings.backend,
    modelId: isCloud ? activeModel : servedModelName(activeModel),
    baseUrl: turn.currentBackendUrl,
    omitModelInBody: isCloud && activeModel === CLOUD_DEFAULT_MODEL,
    cloud: turn.cloud,
    ...(isCloud && turn.maxContextSizeFromModel && { contextWindow: turn.maxContextSizeFromModel }),
    homeAgentUpstreamUrl: turn.homeAgentUpstreamUrl,
    readiness: chatBackendLoad(settings, turn, turn.willUseRag),
    samplingRequestBody: turn.samplingRequestBody,
    chatTemplateKwargs: templateArguments(turn),
    temperature: settings.temperature,
    // A budget of nothing would fail the whole request.
    maxOutputTokens: turn.effectiveMaxTokens >= 1 ? Math.floor(turn.effectiveMaxTokens) : undefined,
    supportsVision: turn.modelSupportsVision,
    extractReasoning: isCloud,
    trace: chatTraceContext(turn),
    timingsPerToken: true,
  }
}

function chatTraceContext(turn: ChatTurnSettings): ChatTraceContext {
  // The trace records the token limit as it is set, not the effective one that the request
  // carries, so the two may differ.
  const { settings, device, samplingRequestBody } = turn
  const { enable_thinking: thinking, reasoning_effort: reasoningEffort } = templateArguments(turn)
  return {
    preset: turn.preset?.name,
    backend: settings.backend,
    cloudProvider: turn.cloud?.providerId,
    device: device?.id,
    deviceName: device?.name,
    thinking,
    reasoningEffort,
    sampling: { temperature: settings.temperature, topP: samplingRequestBody.top_p, maxTokens: settings.maxTokens },
  }
}

/** Absent: the turn searches no documents. */
export function buildChatRagRequest(query: string, turn: ChatTurnSettings): ChatRagRequest | undefined {
  // The lookup may yield a service that can't embed for this search. Only the two names compared
  // below pass, and the comparison also narrows the type for embeddingServiceName.
  const service = backendToService[turn.embeddingBackend]
  if (!turn.willUseRag || !turn.activeEmbeddingModel) return undefined
  if (service !== 'llamacpp-backend' && service !== 'karvex-backend') return undefined
  return {
    query,
    documentHashes: turn.documentHashes,
    useGroupRetrieval: turn.isTrevaneKmRag,
    embeddingServiceName: service,
    embeddingModel: turn.activeEmbeddingModel,
    ...retrievalSize(turn.runningOnKarvexNpu),
  }
}

function templateArguments(turn: ChatTurnSettings) {
  return chatTemplateKwargs({
    supportsThinkingToggle: turn.modelSupportsThinkingToggle,
    thinkingEnabled: turn.settings.thinkingEnabled,
    thinkingActive: turn.thinkingActive,
    reasoningEffort: turn.effectiveReasoningEffort,
  })
}
