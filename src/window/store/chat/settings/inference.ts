/**
 * What chat settings come to on this computer: the model that answers, the window it gets, what its request says. The live
 * settings and the copy that a turn takes go through the same rules, so both always mean the same.
 */
import { informationOf } from '../../../../common/lib/backends.ts'
import { ksrvMtpRequestFields } from '../../../../common/lib/chat/draftDecoding.ts'
import type { LocalLlmBackend } from '../../../../common/lib/chat/localServices.ts'
import {
  boundMaxOutputTokens,
  recommendedReasoningEffort,
  resolveSampling,
  toRequestBody,
} from '../../../../common/lib/chat/sampling.ts'
import { npuPromptLen } from '../../../../common/lib/models/choices.ts'
import type { LlmBackend, ReasoningEffort, SamplingProfile } from '../../../../common/types/models.ts'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import type { ApiServiceInformation, InferenceDevice, LlamaCppBuildVariant } from '../../../../common/types/services.ts'
import { backendToService, isLocalBackend } from '../backends.ts'
import { providerBaseUrl, type CloudProvider } from '../cloudProviders.ts'
import type { ChatSettings } from './chatSettings.ts'
import { choicesWith, chosenModel, type OfferedModel } from './models.ts'

/** Below it a merged group of chunks and the prompt around it don't fit. */
export const TREVANE_KM_CONTEXT_FLOOR = 16384

/** What there is to choose from. */
export interface ChatWorld {
  models: readonly OfferedModel[]
  embeddingModels: readonly OfferedModel[]
  services: readonly ApiServiceInformation[]
  llamaCppBuildVariant: LlamaCppBuildVariant
  isCloudOn: boolean
  cloudProvider: CloudProvider | undefined
  /** While the Home Agent is active, local requests go through its proxy at this address. */
  homeAgentProxyUrl: string | undefined
}

export interface ChatInference {
  activeLlmModel: OfferedModel | undefined
  activeModel: string | undefined
  /** The chosen one, when it isn't offered and nothing takes its place. */
  missingModel: string | undefined
  modelSupportsToolCalling: boolean
  modelSupportsVision: boolean
  modelSupportsThinkingToggle: boolean
  /** Documents are always embedded on this computer. */
  embeddingBackend: LocalLlmBackend
  activeEmbeddingModel: string | undefined

  /** The one selected on the backend's service. */
  device: InferenceDevice | undefined
  runningOnKarvexNpu: boolean

  thinkingActive: boolean
  recommendedSampling: SamplingProfile
  /** Under its wire names; never the temperature, which is a setting of the user's. */
  samplingRequestBody: Record<string, number>
  modelSupportsReasoningEffort: boolean
  effectiveReasoningEffort: ReasoningEffort | undefined
  modelSupportsMtp: boolean

  maxContextSizeFromModel: number | undefined
  contextSizeSettingSupported: boolean
  /** The server sizes its cache when it runs. */
  contextSizeIsDynamic: boolean
  /** 0: unknown. */
  effectiveContextWindow: number
  effectiveMaxTokens: number

  kmContextFloorReachable: boolean
  trevaneKmAvailable: boolean
  isTrevaneKmRag: boolean
  enforceKmContextFloor: boolean

  localBackendUrl: string | undefined
  currentBackendUrl: string | undefined
  homeAgentUpstreamUrl: string | undefined
  cloud: { providerId: string; upstreamBaseUrl?: string; authStyle: string } | undefined
}

export function inferChat(settings: ChatSettings, preset: ChatPreset | null, world: ChatWorld): ChatInference {
  const { backend } = settings
  const choices = choicesWith(world.cloudProvider, settings.selectedModels)
  const model = chosenModel(world.models, backend, choices[backend])
  const embeddingBackend = embeddingBackendFor(backend, world)
  const embedding = chosenModel(
    world.embeddingModels,
    embeddingBackend,
    settings.selectedEmbeddingModels[embeddingBackend],
  )
  const service = serviceOf(backend, world)
  const device = service?.devices.find(({ selected }) => selected)
  const runningOnKarvexNpu = backend === 'karvex' && isNpuDevice(device?.id)
  const modelSupportsMtp = backend === 'karvex' && !runningOnKarvexNpu && model?.enableMtp === true

  const modelSupportsThinkingToggle = model?.supportsThinkingToggle === true
  const thinkingActive = modelSupportsThinkingToggle ? settings.thinkingEnabled : model?.supportsReasoning === true
  const recommendedSampling = resolveSampling(model?.inferenceDefaults, thinkingActive)
  const recommendedEffort = recommendedReasoningEffort(model?.inferenceDefaults)

  const ceiling = model?.maxContextSize
  const ownWindow =
    backend === 'llamaCPP'
      ? informationOf(world.services, 'llamacpp-backend')?.loadedModels?.[model?.name ?? '']?.contextWindow
      : undefined
  const contextSizeIsDynamic = backend === 'karvex' && !runningOnKarvexNpu
  const effectiveContextWindow = Math.min(contextWindow(settings, ceiling, runningOnKarvexNpu), ownWindow ?? Infinity)
  const localBackendUrl = service?.baseUrl || undefined

  return {
    activeLlmModel: model,
    activeModel: model?.name,
    missingModel: backend === 'cloud' && !model ? (choices.cloud ?? undefined) : undefined,
    modelSupportsToolCalling: model?.supportsToolCalling === true,
    modelSupportsVision: model?.supportsVision === true,
    modelSupportsThinkingToggle,
    embeddingBackend,
    activeEmbeddingModel: embedding?.name,
    device,
    runningOnKarvexNpu,
    thinkingActive,
    recommendedSampling,
    samplingRequestBody: isLocalBackend(backend)
      ? {
          ...toRequestBody(recommendedSampling, backend),
          ...ksrvMtpRequestFields(modelSupportsMtp, settings.numAssistantTokens),
        }
      : {},
    modelSupportsReasoningEffort: recommendedEffort !== undefined,
    effectiveReasoningEffort: recommendedEffort && (settings.reasoningEffort ?? recommendedEffort),
    modelSupportsMtp,
    maxContextSizeFromModel: ceiling,
    contextSizeSettingSupported: backend === 'llamaCPP' || runningOnKarvexNpu,
    contextSizeIsDynamic,
    effectiveContextWindow,
    effectiveMaxTokens: boundMaxOutputTokens(settings.maxTokens, effectiveContextWindow),
    ...knowledgeManager(settings, preset, world, ceiling),
    localBackendUrl,
    ...endpoints(backend, localBackendUrl, world),
  }
}

export function serviceOf(
  backend: LlmBackend,
  { services }: Pick<ChatWorld, 'services'>,
): ApiServiceInformation | undefined {
  const name = backendToService[backend]
  return name && services.find(({ serviceName }) => serviceName === name)
}

function isNpuDevice(id: string | undefined): boolean {
  return id?.includes('NPU') === true
}

/** The size that is allocated for the one asked for. */
export function boundContextSize(
  requested: number,
  { maxContextSizeFromModel, enforceKmContextFloor }: ChatInference,
): number {
  return Math.max(
    Math.min(requested, maxContextSizeFromModel ?? Infinity),
    enforceKmContextFloor ? TREVANE_KM_CONTEXT_FLOOR : 0,
  )
}

/** Under a cloud model, the local backend that is readiest to embed. */
function embeddingBackendFor(backend: LlmBackend, world: ChatWorld): LocalLlmBackend {
  if (isLocalBackend(backend)) return backend
  const candidates: LocalLlmBackend[] = ['llamaCPP', 'karvex']
  const isSetUp = (candidate: LocalLlmBackend) => serviceOf(candidate, world)?.isSetUp === true
  const hasModel = (candidate: LocalLlmBackend) => world.embeddingModels.some(({ type }) => type === candidate)
  return (
    candidates.find((candidate) => isSetUp(candidate) && hasModel(candidate)) ??
    candidates.find(hasModel) ??
    candidates.find(isSetUp) ??
    'llamaCPP'
  )
}

function contextWindow({ backend, contextSize }: ChatSettings, ceiling: number | undefined, isOnNpu: boolean): number {
  // The size that was last used with llama.cpp says nothing about a provider's model.
  if (backend === 'cloud') return ceiling ?? 0
  if (backend === 'llamaCPP') return contextSize
  return isOnNpu ? npuPromptLen(contextSize) : (ceiling ?? 0)
}

/** The partner's retrieval of whole groups, with their cache read in advance. */
function knowledgeManager(
  { backend, ragMode }: ChatSettings,
  preset: ChatPreset | null,
  world: ChatWorld,
  ceiling: number | undefined,
) {
  const kmContextFloorReachable = ceiling === undefined || ceiling >= TREVANE_KM_CONTEXT_FLOOR
  const trevaneKmAvailable =
    preset?.supportsTrevaneKmRag === true &&
    backend === 'llamaCPP' &&
    world.llamaCppBuildVariant === 'ssd-offload' &&
    informationOf(world.services, 'llamacpp-backend')?.llamaCppTrevaneArtifactReady === true &&
    kmContextFloorReachable
  const isTrevaneKmRag = ragMode === 'trevaneKm' && trevaneKmAvailable
  const isPartnerPreset = ragMode === 'trevaneKm' && preset?.requiresTrevane === true
  return {
    kmContextFloorReachable,
    trevaneKmAvailable,
    isTrevaneKmRag,
    enforceKmContextFloor: kmContextFloorReachable && (isTrevaneKmRag || isPartnerPreset),
  }
}

function endpoints(
  backend: LlmBackend,
  localBackendUrl: string | undefined,
  { cloudProvider, homeAgentProxyUrl }: ChatWorld,
): Pick<ChatInference, 'currentBackendUrl' | 'homeAgentUpstreamUrl' | 'cloud'> {
  if (backend === 'cloud') {
    const upstreamBaseUrl = providerBaseUrl(cloudProvider)
    return {
      currentBackendUrl: upstreamBaseUrl,
      homeAgentUpstreamUrl: undefined,
      cloud: { providerId: cloudProvider?.id ?? '', upstreamBaseUrl, authStyle: cloudProvider?.authStyle ?? 'bearer' },
    }
  }
  return {
    currentBackendUrl: homeAgentProxyUrl ?? localBackendUrl,
    homeAgentUpstreamUrl: homeAgentProxyUrl === undefined ? undefined : localBackendUrl,
    cloud: undefined,
  }
}
