/**
 * Sessions of the folder-picking agent keep the settings of their own that a preset otherwise keeps. The agent mode store
 * registers how; here is which presets do so, which fields go with the session, and what a session that isn't open would
 * run on.
 */
import type { LocalLlmBackend } from '../../../../common/lib/chat/localServices.ts'
import { isRecord } from '../../../../common/lib/isRecord.ts'
import { llmBackendTypes } from '../../../../common/lib/models/choices.ts'
import type { AgentSessionSettings } from '../../../../common/types/agent.ts'
import type { LlmBackend } from '../../../../common/types/models.ts'
import type { ChatPreset } from '../../../../common/types/preset.ts'
import { initialChatSettings, type ChatSettings, type SettingsBag } from './chatSettings.ts'
import { inferChat, serviceOf, type ChatInference, type ChatWorld } from './inference.ts'
import { settingsOfPreset, type PresetDefaults } from './startValues.ts'

/** What the agent mode store does with the settings of its open session. */
export interface SessionSettingsBinding {
  /** The session's settings over the preset's; null while it has none. */
  load(defaults: SettingsBag, embeddingBackend: LocalLlmBackend): SettingsBag | null
  save(bag: SettingsBag, embeddingBackend: LocalLlmBackend): void
  /** Already sent: what it stored must not be swapped for something else. */
  pinned(): boolean
  /** What a pinned session's settings came to, which tells the user's later edits from replacements made here. */
  loaded(bag: SettingsBag, embeddingBackend: LocalLlmBackend): void
}

const SESSION_OWNED_KEYS = new Set([
  'backend',
  'selectedModels',
  'selectedDeviceId',
  'selectedDeviceUuid',
  'selectedEmbeddingModels',
  'contextSize',
  'requestedContextSize',
  'contextSizeEdited',
  'thinkingEnabled',
  'toolDelegationEnabled',
  'builtinToolEnablement',
  'builtinToolPresetEnablement',
  'builtinToolDefaultPresets',
  'cloudProviderId',
])

export function usesSessionSettings(preset: Pick<ChatPreset, 'name' | 'agentPreset' | 'agentTaskId'> | null): boolean {
  return preset?.agentPreset === true && (preset.name === 'Agent' || preset.agentTaskId !== undefined)
}

export function withoutSessionOwnedKeys(bag: SettingsBag): SettingsBag {
  return Object.fromEntries(Object.entries(bag).filter(([key]) => !SESSION_OWNED_KEYS.has(key)))
}

/** A new bag: the session's settings laid over the base. Choices for backends that the session doesn't use stay. */
export function sessionSettingsToBag(
  settings: AgentSessionSettings,
  base: SettingsBag,
  embeddingBackend?: LocalLlmBackend,
): SettingsBag {
  const {
    backend,
    model,
    device,
    embeddingModel,
    contextSize,
    capabilities: _,
    planningThinkingOnly: _planning,
    ...sameNames
  } = settings
  const embedsOn = backend && backend !== 'cloud' ? backend : embeddingBackend
  const choose = (key: string, slot: LlmBackend, name: string) => ({
    [key]: { ...(isRecord(base[key]) && base[key]), [slot]: name },
  })
  return {
    ...base,
    ...Object.fromEntries(Object.entries(sameNames).filter(([, value]) => value !== undefined)),
    ...(backend && { backend }),
    ...(backend && model && choose('selectedModels', backend, model)),
    ...(device && { selectedDeviceId: device.id, selectedDeviceUuid: device.uuid ?? null }),
    ...(embedsOn && embeddingModel && choose('selectedEmbeddingModels', embedsOn, embeddingModel)),
    ...(contextSize !== undefined && { contextSize, requestedContextSize: contextSize }),
  }
}

/** What an agent turn is built from. */
export interface StoredSessionInference {
  inference: ChatInference &
    Pick<ChatSettings, 'backend' | 'temperature' | 'thinkingEnabled' | 'contextSize'> & {
      getCurrentDeviceId(): string | undefined
      getCurrentDeviceName(): string | undefined
      llmEmbeddingModels: ChatWorld['embeddingModels']
    }
  cloud: NonNullable<ChatInference['cloud']> | undefined
  tools: Pick<
    ChatSettings,
    'toolDelegationEnabled' | 'builtinToolEnablement' | 'builtinToolPresetEnablement' | 'builtinToolDefaultPresets'
  >
}

/** Resolves stored settings by the rules of the live ones, without touching these. The preset may be gone. */
export function inferStoredSession(
  bag: SettingsBag,
  preset: ChatPreset | undefined,
  world: ChatWorld,
  defaults: PresetDefaults,
): StoredSessionInference {
  const source = { preset: preset ?? anyChatPreset, saved: bag, isPinned: true }
  const { settings, deviceId } = settingsOfPreset(source, initialChatSettings(), world, defaults)
  return sessionInference(settings, source.preset, withDevice(world, settings.backend, deviceId))
}

/** A copy: what is changed later doesn't reach it. */
export function sessionInference(
  settings: ChatSettings,
  preset: ChatPreset | null,
  world: ChatWorld,
): StoredSessionInference {
  const inference = inferChat(settings, preset, world)
  const { backend, temperature, thinkingEnabled, contextSize, ...others } = settings
  const { toolDelegationEnabled, builtinToolEnablement, builtinToolPresetEnablement, builtinToolDefaultPresets } =
    others
  return {
    inference: {
      ...inference,
      backend,
      temperature,
      thinkingEnabled,
      contextSize,
      getCurrentDeviceId: () => inference.device?.id,
      getCurrentDeviceName: () => inference.device?.name,
      llmEmbeddingModels: world.embeddingModels,
    },
    cloud: inference.cloud,
    tools: { toolDelegationEnabled, builtinToolEnablement, builtinToolPresetEnablement, builtinToolDefaultPresets },
  }
}

const anyChatPreset: ChatPreset = {
  type: 'chat',
  name: '',
  backends: [...llmBackendTypes],
  displayPriority: 0,
  tags: [],
  settings: [],
}

/** The world as it would be if the backend's service ran on another device. */
function withDevice(world: ChatWorld, backend: LlmBackend, deviceId: string | undefined): ChatWorld {
  const service = serviceOf(backend, world)
  if (!service || deviceId === undefined) return world
  const devices = service.devices.map((device) => ({ ...device, selected: device.id === deviceId }))
  return { ...world, services: world.services.map((other) => (other === service ? { ...service, devices } : other)) }
}
