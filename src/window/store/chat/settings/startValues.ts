/**
 * The settings that a preset starts a chat with: what is stored for it, else what it declares, else a default. Output
 * budget, context size and temperature that nobody states stay as they were. Choices that can't be served any more are
 * replaced by the next best.
 */
import { normalizeNumAssistantTokens } from '../../../../common/lib/chat/draftDecoding.ts'
import { isAdoptable, recommendedReasoningEffort } from '../../../../common/lib/chat/sampling.ts'
import { repairChatSettings } from '../../../../common/lib/chat/settingsRepair.ts'
import {
  allToolsOff,
  toolEnablementForPreset,
  type ToolEnablement,
} from '../../../../common/lib/chat/tools/toolEnablement.ts'
import { llmBackendTypes } from '../../../../common/lib/models/choices.ts'
import type { LlmBackend } from '../../../../common/types/models.ts'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import { llmModelChoices, usualChoice } from '../../../lib/models/modelChoices.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../conversationNames.ts'
import {
  DEFAULT_SYSTEM_PROMPT,
  DEFAULT_TEMPERATURE,
  type ChatSettings,
  type ModelChoices,
  type SettingsBag,
} from './chatSettings.ts'
import {
  boundContextSize,
  inferChat,
  serviceOf,
  TREVANE_KM_CONTEXT_FLOOR,
  type ChatInference,
  type ChatWorld,
} from './inference.ts'
import { chosenModel } from './models.ts'
import { readSettingsBag, type SavedSettings } from './storedValues.ts'

interface PresetSource {
  preset: ChatPreset
  saved: SettingsBag
  /** A session that was already sent keeps its backend, whatever the preset allows today. */
  isPinned?: boolean
}

/** Where presets differ by how the application is set up. */
export interface PresetDefaults {
  /** The simplest product mode starts without tools. */
  toolsOffByDefault: boolean
  legacyToolEnablement: ToolEnablement | undefined
}

interface PresetSettings {
  settings: ChatSettings
  /** Of the backend's service; absent leaves the service as it is. */
  deviceId: string | undefined
  isDeviceSaved: boolean
}

export function settingsOfPreset(
  { preset, saved: bag, isPinned = false }: PresetSource,
  current: ChatSettings,
  world: ChatWorld,
  defaults: PresetDefaults,
): PresetSettings {
  const saved = readSettingsBag(bag)
  const repaired = repairChatSettings(
    {
      backend: saved.backend,
      deviceId: saved.selectedDeviceId ?? undefined,
      deviceUuid: saved.selectedDeviceUuid ?? undefined,
    },
    {
      presetBackends:
        isPinned && saved.backend
          ? [saved.backend]
          : preset.backends.filter((backend) => backend !== 'cloud' || world.isCloudOn),
      presetPreferredModels: preset.preferredModels,
      cloudEnabled: isPinned || world.isCloudOn,
      runningBackends: llmBackendTypes.filter((backend) => serviceOf(backend, world)?.status === 'running'),
      installedBackends: llmBackendTypes.filter((backend) => serviceOf(backend, world)?.isSetUp),
      devices: (backend) => serviceOf(backend, world)?.devices ?? [],
      models: world.models,
    },
  )
  const backend = repaired.backend ?? current.backend
  const selectedModels = saved.selectedModels
    ? { ...current.selectedModels, ...saved.selectedModels }
    : choose(current.selectedModels, backend, repaired.model)
  const models: ChatSettings = {
    ...current,
    backend,
    selectedModels: isPinned ? selectedModels : suitable(selectedModels, backend, preset, world),
  }
  const known = inferChat(models, preset, world)
  const settings = {
    ...models,
    selectedEmbeddingModels: embeddingModels(preset, saved, models, known),
    ...limits(preset, saved, current),
    ...tools(preset, saved, known, defaults),
    systemPrompt: (preset.advancedMode ? saved.systemPrompt : undefined) ?? systemPromptOf(preset),
    metricsEnabled: saved.metricsEnabled ?? false,
    ...temperature(preset, saved, current),
    reasoningEffort: saved.reasoningEffort,
    reasoningEffortFromModel: saved.reasoningEffortFromModel,
    thinkingEnabled: saved.thinkingEnabled ?? true,
    numAssistantTokens: normalizeNumAssistantTokens(saved.numAssistantTokens),
    ragMode: preset.supportsTrevaneKmRag ? (saved.ragMode ?? preset.defaultRagMode ?? 'standard') : 'standard',
    stashedStandardContextSize: saved.stashedStandardContextSize ?? null,
  } satisfies ChatSettings

  const inference = inferChat(settings, preset, world)
  return {
    settings: { ...settings, ...bounds(settings, inference), ...adoptedRecommendations(settings, preset, inference) },
    deviceId: repaired.deviceId,
    isDeviceSaved: Boolean(saved.selectedDeviceId),
  }
}

/**
 * Takes what the active model recommends, where the user hasn't chosen otherwise. Nothing is ever cleared, so that a later
 * model with recommendations still finds the adopted values untouched.
 */
export function adoptedRecommendations(
  settings: ChatSettings,
  preset: ChatPreset | null,
  { recommendedSampling: { temperature }, activeLlmModel }: ChatInference,
): Partial<ChatSettings> {
  const effort = recommendedReasoningEffort(activeLlmModel?.inferenceDefaults)
  const takesTemperature =
    temperature !== undefined &&
    preset?.temperature === undefined &&
    isAdoptable(settings.temperature, settings.temperatureFromModel, DEFAULT_TEMPERATURE)
  return {
    ...(takesTemperature && { temperature, temperatureFromModel: temperature }),
    ...(effort &&
      isAdoptable(settings.reasoningEffort, settings.reasoningEffortFromModel) && {
        reasoningEffort: effort,
        reasoningEffortFromModel: effort,
      }),
  }
}

export function systemPromptOf(preset: ChatPreset | null): string {
  return preset?.systemPrompt || DEFAULT_SYSTEM_PROMPT
}

/** Spoken answers to spoken questions: only where nobody sits at the computer. */
export function defaultSpeakReplies(presetName: string): boolean {
  return presetName === HOME_AGENT_CHAT_PRESET_NAME
}

function choose(choices: ModelChoices, backend: keyof ModelChoices, name: string | undefined): ModelChoices {
  return name === undefined ? choices : { ...choices, [backend]: name }
}

/**
 * A model that the preset doesn't offer gives way to one that it does, as in the picker, which may be closed. A provider's are
 * offered by all. What hardware there is takes longer to find out, so that is left to the picker.
 */
function suitable(choices: ModelChoices, backend: LlmBackend, preset: ChatPreset, { models }: ChatWorld): ModelChoices {
  if (backend === 'cloud') return choices
  const chosen = chosenModel(models, backend, choices[backend])
  const onNpu = chosen?.npuSupport === true
  const offered = llmModelChoices(models, { backend, preset, onNpu, trevaneSsdDetected: true })
  if (!chosen || offered.includes(chosen)) return choices
  return choose(choices, backend, usualChoice(offered.filter(({ requiresTrevane }) => !requiresTrevane))?.name)
}

function embeddingModels(
  preset: ChatPreset,
  { selectedEmbeddingModels: saved }: SavedSettings,
  { backend, selectedEmbeddingModels: current }: ChatSettings,
  { embeddingBackend }: ChatInference,
): ModelChoices {
  if (!saved) return choose(current, embeddingBackend, preset.embeddingModel ?? preset.rag?.embeddingModel)
  if (saved[backend] === undefined) return { ...current, ...saved }
  // Under a cloud model it is the local backend's choice that counts.
  return {
    ...current,
    [backend]: saved[backend],
    [embeddingBackend]: saved[embeddingBackend] ?? current[embeddingBackend],
  }
}

function limits(
  preset: ChatPreset,
  saved: SavedSettings,
  current: ChatSettings,
): Pick<ChatSettings, 'maxTokens' | 'contextSize' | 'requestedContextSize' | 'contextSizeEdited'> {
  const requested = saved.requestedContextSize ?? saved.contextSize ?? preset.contextSize
  const contextSizeEdited = saved.contextSizeEdited === true
  const maxTokens = saved.maxTokens ?? preset.maxNewTokens ?? current.maxTokens
  if (requested === undefined) {
    return {
      maxTokens,
      contextSizeEdited,
      contextSize: current.contextSize,
      requestedContextSize: current.requestedContextSize,
    }
  }
  // Stored before the preset asked for more than the smallest size that the knowledge manager works with.
  const isOutdated = !contextSizeEdited && preset.requiresTrevane === true && requested <= TREVANE_KM_CONTEXT_FLOOR
  if (isOutdated && preset.contextSize !== undefined && preset.contextSize > requested) {
    return { maxTokens, contextSizeEdited, contextSize: preset.contextSize, requestedContextSize: preset.contextSize }
  }
  return { maxTokens, contextSizeEdited, contextSize: saved.contextSize ?? requested, requestedContextSize: requested }
}

/** A temperature that stays as it was is still known to come from a model, if it did. */
function temperature(
  preset: ChatPreset,
  saved: SavedSettings,
  current: ChatSettings,
): Pick<ChatSettings, 'temperature' | 'temperatureFromModel'> {
  const own = saved.temperature ?? preset.temperature
  return own === undefined
    ? { temperature: current.temperature, temperatureFromModel: current.temperatureFromModel }
    : { temperature: own, temperatureFromModel: saved.temperatureFromModel }
}

function tools(preset: ChatPreset, saved: SavedSettings, known: ChatInference, defaults: PresetDefaults) {
  // Before the models are known none is held to be unable.
  const canCall = known.activeLlmModel === undefined || known.modelSupportsToolCalling
  const isOn =
    !defaults.toolsOffByDefault && canCall && (preset.toolsEnabledByDefault ?? preset.requiresToolCalling === true)
  return {
    zmbxToolsEnabled: saved.zmbxToolsEnabled ?? isOn,
    mcpToolsEnabled: saved.mcpToolsEnabled ?? isOn,
    toolDelegationEnabled: saved.toolDelegationEnabled ?? true,
    builtinToolEnablement: toolEnablementForPreset(
      saved.builtinToolEnablement,
      defaults.legacyToolEnablement,
      defaults.toolsOffByDefault ? allToolsOff() : {},
    ),
    speakReplies: saved.speakReplies ?? defaultSpeakReplies(preset.name),
    builtinToolPresetEnablement: { ...saved.builtinToolPresetEnablement },
    builtinToolDefaultPresets: { ...saved.builtinToolDefaultPresets },
  }
}

function bounds(
  settings: ChatSettings,
  inference: ChatInference,
): Pick<ChatSettings, 'contextSize' | 'stashedStandardContextSize'> {
  const { contextSize, stashedStandardContextSize: stash } = settings
  const isRaised = inference.enforceKmContextFloor && contextSize < TREVANE_KM_CONTEXT_FLOOR
  return {
    contextSize:
      settings.backend === 'cloud' ? contextSize : boundContextSize(settings.requestedContextSize, inference),
    stashedStandardContextSize: inference.enforceKmContextFloor ? (stash ?? (isRaised ? contextSize : null)) : null,
  }
}
