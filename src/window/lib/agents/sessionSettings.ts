/**
 * Sessions of the folder-picking agent own the settings that a preset otherwise keeps. These are the rules between the two:
 * what a session takes from the live settings, and what it keeps of its own when a load had to replace something. The way
 * back into the live settings is the chat settings store's.
 */
import type { LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { isLlmBackend } from '../../../common/lib/models/choices.ts'
import type { AgentSessionSettings, AgentTaskStep } from '../../../common/types/agent.ts'
import { stepPrompts } from './steps.ts'

/** The settings that come from the live ones; capabilities and planning never travel through those. */
const BAG_DERIVED_SETTINGS = [
  'backend',
  'model',
  'device',
  'embeddingModel',
  'contextSize',
  'contextSizeEdited',
  'thinkingEnabled',
  'toolDelegationEnabled',
  'builtinToolEnablement',
  'builtinToolPresetEnablement',
  'builtinToolDefaultPresets',
  'cloudProviderId',
] as const satisfies (keyof AgentSessionSettings)[]
export type BagDerivedSetting = (typeof BAG_DERIVED_SETTINGS)[number]

/** Where the Agent preset's own settings keep what a new session is equipped with. */
export const DEFAULT_CAPABILITIES_KEY = 'agentCapabilities'
export const DEFAULT_PLANNING_THINKING_ONLY_KEY = 'agentPlanningThinkingOnly'

type Bag = Readonly<Record<string, unknown>>

interface AgentSetup {
  workspaceDir: string
  settings: AgentSessionSettings
  steps: readonly AgentTaskStep[]
}

/** Under a cloud model documents are embedded on this computer, so the caller names that backend. */
export function sessionSettingsFromBag(bag: Bag, embeddingBackend?: LocalLlmBackend): AgentSessionSettings {
  const backend = isLlmBackend(bag.backend) ? bag.backend : undefined
  const embedsOn = embeddingBackend ?? (backend === 'cloud' ? undefined : backend)
  const { selectedDeviceId: id, selectedDeviceUuid: uuid } = bag
  // The size asked for survives a model that can't serve it.
  const contextSize = bag.requestedContextSize ?? bag.contextSize
  return withoutUnset({
    backend,
    model: backend && choiceOf(bag.selectedModels, backend),
    device: typeof id === 'string' ? { id, uuid: typeof uuid === 'string' ? uuid : null } : undefined,
    embeddingModel: embedsOn && choiceOf(bag.selectedEmbeddingModels, embedsOn),
    contextSize: typeof contextSize === 'number' ? contextSize : undefined,
    contextSizeEdited: flag(bag.contextSizeEdited),
    thinkingEnabled: flag(bag.thinkingEnabled),
    toolDelegationEnabled: flag(bag.toolDelegationEnabled),
    builtinToolEnablement: copyOf<boolean>(bag.builtinToolEnablement),
    builtinToolPresetEnablement: copyOf<boolean>(bag.builtinToolPresetEnablement),
    builtinToolDefaultPresets: copyOf<string>(bag.builtinToolDefaultPresets),
    cloudProviderId: typeof bag.cloudProviderId === 'string' ? bag.cloudProviderId : undefined,
  })
}

/** What the live settings no longer say is gone from the session, too. */
export function updateSessionSettingsFromBag(
  current: AgentSessionSettings | undefined,
  bag: Bag,
  embeddingBackend?: LocalLlmBackend,
): AgentSessionSettings {
  const own = Object.entries(current ?? {}).filter(([key]) => !BAG_DERIVED_SETTINGS.some((derived) => derived === key))
  return { ...Object.fromEntries(own), ...sessionSettingsFromBag(bag, embeddingBackend) }
}

/**
 * For a session from before a field existed. A model or device of another backend would be unusable there, so those two are
 * taken only together with their backend.
 */
export function fillMissingSessionSettings(
  current: AgentSessionSettings,
  defaults: AgentSessionSettings,
): { settings: AgentSessionSettings; changed: boolean } {
  const isSameBackend = (current.backend ?? defaults.backend) === defaults.backend
  const missing = Object.entries(defaults).filter(
    ([key, value]) =>
      value !== undefined &&
      Reflect.get(current, key) === undefined &&
      (isSameBackend || (key !== 'model' && key !== 'device')),
  )
  if (missing.length === 0) return { settings: current, changed: false }
  return { settings: { ...current, ...Object.fromEntries(missing) }, changed: true }
}

/**
 * Loading a sent session can replace what is gone: a model, a device. The replacement, which the baseline shows, must not
 * take the place of what is stored until the user changes that field. A field once edited stays so until the next load.
 */
export function keepUneditedSettings(
  stored: AgentSessionSettings,
  next: AgentSessionSettings,
  baseline: AgentSessionSettings,
  edited: ReadonlySet<BagDerivedSetting> = new Set(),
): { settings: AgentSessionSettings; edited: Set<BagDerivedSetting> } {
  const changed = BAG_DERIVED_SETTINGS.filter(
    (field) => JSON.stringify(next[field]) !== JSON.stringify(baseline[field]),
  )
  const all = new Set([...edited, ...changed])
  const kept = BAG_DERIVED_SETTINGS.filter((field) => !all.has(field)).map((field) => [field, stored[field]])
  return { settings: withoutUnset({ ...next, ...Object.fromEntries(kept) }), edited: all }
}

/** Whether a session still is as the agent it was loaded from. */
export function sameAgentSetup(one: AgentSetup, other: AgentSetup): boolean {
  const canonical = ({ workspaceDir, settings, steps }: AgentSetup) =>
    JSON.stringify([workspaceDir, stepPrompts(steps), sorted(settings)])
  return canonical(one) === canonical(other)
}

function sorted(value: unknown): unknown {
  if (!isRecord(value)) return value
  const entries = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(entries.map(([key, item]) => [key, sorted(item)]))
}

function withoutUnset(settings: AgentSessionSettings): AgentSessionSettings {
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== undefined))
}

function choiceOf(choices: unknown, backend: string): string | undefined {
  const name = isRecord(choices) ? choices[backend] : undefined
  return typeof name === 'string' ? name : undefined
}

function flag(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined
}

function copyOf<Value>(value: unknown): Record<string, Value> | undefined {
  return isRecord(value) ? ({ ...value } as Record<string, Value>) : undefined
}
