/**
 * Everything that an agent turn runs with, as it travels to the main process: the model and how it is reached, the tools of
 * the window, and what the session is equipped with.
 */
import { HYBRID_CLOUD_NAME, openAiApiBase } from '../../../../common/lib/chat/openAiApi.ts'
import { withResponseLanguage } from '../../../../common/lib/chat/responseLanguage.ts'
import { chatTemplateKwargs } from '../../../../common/lib/chat/sampling.ts'
import { servedModelName } from '../../../../common/lib/models/modelLibrary.ts'
import type { AgentAnswerOrigin, AgentModeModelConfig, AgentModeTurnConfig } from '../../../../common/types/agent.ts'
import { getAgentToolSpecs } from '../../../lib/chat/agentToolSpecs.ts'
import { t } from '../../../lib/texts.ts'
import { chatTools } from '../../chat/chatTools.ts'
import { CLOUD_DEFAULT_MODEL, cloudModelCapabilities } from '../../chat/cloudProviders.ts'
import { chatBackendLoad } from '../../chat/settings/loadMemory.ts'
import type { StoredSessionInference } from '../../chat/settings/perSession.ts'
import { useCloudMode } from '../../cloud/cloudMode.ts'
import { useDeveloperSettings } from '../../settings/developerSettings.ts'

/**
 * `inference` is itself a bundle of `inference`, `tools` and `cloud`, hence the double unpacking
 * further down.
 */
interface TurnConfigInput {
  sessionId: string
  workspaceDir: string
  presetName: string
  systemPrompt: string
  responseLocale: string
  capabilities: readonly string[]
  unsandboxed: boolean
  planningThinkingOnly: boolean
  inference: StoredSessionInference
  answer?: AgentAnswerOrigin
}

/**
 * Builds the part that both kinds of turn share, then adds the model by way of `cloudModel` or
 * `localModel`. Either of them throws when there is no address to reach the model at, so the
 * promise rejects and no half-filled config gets out.
 */
export async function buildTurnConfig(input: TurnConfigInput): Promise<AgentModeTurnConfig> {
  const { inference, tools } = input.inference
  const toolSpecs = getAgentToolSpecs(chatTools, tools)
  // The media agent's inner config goes along only if the session's tool choice left a spec named
  // `media`.
  const usesSpecialist = toolSpecs.some(({ name }) => name === 'media')
  // Optional entries are spread in behind a condition: a falsy condition spreads nothing, so the
  // key is absent rather than present with `undefined`.
  const common = {
    sessionId: input.sessionId,
    workspaceDir: input.workspaceDir,
    toolSpecs,
    ...(usesSpecialist && { mediaAgent: chatTools.serializeMediaAgentInner(tools) }),
    presetName: input.presetName,
    instructions: withResponseLanguage(input.systemPrompt.trim(), input.responseLocale),
    capabilities: [...input.capabilities],
    unsandboxed: input.unsandboxed,
    keepModelsLoaded: useDeveloperSettings().keepModelsLoaded,
    ...(input.answer && { answer: input.answer }),
    ...(inference.activeEmbeddingModel && {
      embeddingModel: inference.activeEmbeddingModel,
      embeddingBackend: inference.embeddingBackend,
    }),
  }
  // A cloud turn leaves here, so it carries neither `planningThinkingOnly` nor `readiness`.
  if (inference.backend === 'cloud') return { ...common, modelConfig: cloudModel(input.inference) }
  return {
    ...common,
    modelConfig: localModel(input.inference),
    planningThinkingOnly:
      inference.modelSupportsThinkingToggle && inference.thinkingEnabled && input.planningThinkingOnly,
    ...(inference.activeModel && { readiness: readiness(input) }),
  }
}

/**
 * Throws before anything is built if the provider has no base URL or the chosen model is gone.
 */
function cloudModel({ inference, cloud }: StoredSessionInference): AgentModeModelConfig {
  if (!cloud?.upstreamBaseUrl) {
    throw new Error(`${HYBRID_CLOUD_NAME} has no provider base URL configured. Set one up in its setup screen.`)
  }
  // Has to come before the fallback below, or a session without an active model would run on
  // `CLOUD_DEFAULT_MODEL` instead of telling the user which model is missing.
  if (inference.missingModel) throw new Error(t('CHAT_MODEL_GONE', { model: inference.missingModel }))
  const model = inference.activeModel ?? CLOUD_DEFAULT_MODEL
  // Looked up only for what the model advertises. If the provider is no longer in the list,
  // `reasoningAdvertised` is false and the turn still goes out with the address stored in the
  // session.
  const provider = useCloudMode().providers.find(({ id }) => id === cloud.providerId)
  return {
    source: 'cloud',
    model,
    upstreamBaseUrl: cloud.upstreamBaseUrl,
    providerId: cloud.providerId,
    authStyle: cloud.authStyle,
    supportsVision: inference.modelSupportsVision,
    reasoningAdvertised: provider !== undefined && cloudModelCapabilities(provider, model).reasoningAdvertised,
    ...(inference.maxContextSizeFromModel && { contextWindow: inference.effectiveContextWindow }),
  }
}

/**
 * `buildTurnConfig` has already sent cloud sessions elsewhere; the check for `cloud` here also
 * narrows the type of `backend` for the result. What stops a local turn in practice is a missing
 * URL.
 */
function localModel({ inference }: StoredSessionInference): AgentModeModelConfig {
  const { backend, localBackendUrl, device } = inference
  if (!localBackendUrl || backend === 'cloud') {
    throw new Error(t('AGENT_NO_LOCAL_BACKEND'))
  }
  // May come back empty, in which case `chat_template_kwargs` is left out of the sampling
  // parameters altogether.
  const templateArguments = chatTemplateKwargs({
    supportsThinkingToggle: inference.modelSupportsThinkingToggle,
    thinkingEnabled: inference.thinkingEnabled,
    thinkingActive: inference.thinkingActive,
    reasoningEffort: inference.effectiveReasoningEffort,
  })
  // Order matters in `samplingParams`: `temperature` and the template arguments follow the spread,
  // so they win over entries of the same name in `samplingRequestBody`.
  return {
    source: 'local',
    model: servedModelName(inference.activeModel ?? ''),
    backend,
    ...(device && { device: device.id, deviceName: device.name }),
    baseUrl: openAiApiBase(localBackendUrl),
    // 0: the server finds out when it runs.
    ...(inference.effectiveContextWindow > 0 && { contextWindow: inference.effectiveContextWindow }),
    supportsVision: inference.modelSupportsVision,
    samplingParams: {
      ...inference.samplingRequestBody,
      temperature: inference.temperature,
      ...(Object.keys(templateArguments).length > 0 && { chat_template_kwargs: templateArguments }),
    },
  }
}

/** An embedding model that isn't on disk is left to the search itself, so that the language model starts all the same. */
function readiness({ inference: { inference }, capabilities }: TurnConfigInput) {
  // Name and backend must both match, because a model of the same name listed for another backend
  // says nothing about this one.
  const embedding = inference.llmEmbeddingModels.find(
    ({ name, type }) => name === inference.activeEmbeddingModel && type === inference.embeddingBackend,
  )
  // The last argument is true only if the session has the `rag` capability and the model was found
  // on disk. With `rag` but `downloaded: false`, or with no match at all, it is false and only the
  // language model counts.
  return chatBackendLoad(inference, inference, capabilities.includes('rag') && embedding?.downloaded === true)
}
