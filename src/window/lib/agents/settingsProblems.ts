/**
 * What a sent session stored and the application can't serve any more. Such a session isn't moved to other values behind
 * the user's back: it waits until somebody has chosen new ones.
 */
import { mcpServerIdOf } from '../../../common/lib/agentCapabilities.ts'
import type { LocalLlmBackend } from '../../../common/lib/chat/localServices.ts'
import type { AgentSessionSettings } from '../../../common/types/agent.ts'
import { t, type MessageKey } from '../texts.ts'

export type SessionSettingsProblemField =
  | 'backend'
  | 'cloudProvider'
  | 'model'
  | 'device'
  | 'mcpServer'
  | 'embeddingModel'

/**
 * One stored value that can't be used; a session may have several, even for the same field when
 * more than one server is gone.
 */
export interface SessionSettingsProblem {
  field: SessionSettingsProblemField
  /** What is stored. */
  value: string
}

/** An empty list of models or devices isn't loaded yet, also a provider's; an empty list of providers is empty. */
export interface SessionSettingsAvailability {
  /** Downloaded or not: the turn asks for the download. */
  models: readonly { name: string; type: string }[]
  embeddingModels: readonly { name: string; type: string }[]
  services: readonly {
    backend: LocalLlmBackend
    isSetUp: boolean
    /**
     * The uuid identifies a device whose id has changed; null or absent, only the id counts.
     */
    devices: readonly { id: string; uuid?: string | null }[]
  }[]
  cloudEnabled: boolean
  cloudProviders: readonly { id: string; models: readonly string[] }[]
  /** Absent: not listed yet. */
  mcpServerIds?: readonly string[]
  /** Where documents are embedded. */
  embeddingBackend: LocalLlmBackend
}

/**
 * Typed as a full record, so a new problem field doesn't compile until it has a label here.
 */
const FIELD_LABELS: Record<SessionSettingsProblemField, MessageKey> = {
  backend: 'AGENT_SETTING_BACKEND',
  cloudProvider: 'AGENT_SETTING_PROVIDER',
  model: 'AGENT_SETTING_MODEL',
  device: 'AGENT_SETTING_DEVICE',
  mcpServer: 'AGENT_SETTING_MCP_SERVER',
  embeddingModel: 'AGENT_SETTING_EMBEDDING_MODEL',
}

/**
 * Problems come in a fixed order: backend, provider, model and device first, then servers, then
 * the embedding model. The descriptions are joined in that same order. An empty result means that
 * nothing stored is known to be gone.
 */
export function sessionSettingsProblems(
  settings: AgentSessionSettings,
  available: SessionSettingsAvailability,
): SessionSettingsProblem[] {
  return [
    ...(settings.backend === 'cloud' ? cloudProblems(settings, available) : localProblems(settings, available)),
    ...mcpProblems(settings, available),
    ...embeddingProblems(settings, available),
  ]
}

export function describeSettingsProblem({ field, value }: SessionSettingsProblem): string {
  return t('AGENT_SETTINGS_UNUSABLE_DETAIL', { setting: t(FIELD_LABELS[field]), value })
}

export function describeSettingsProblems(problems: readonly SessionSettingsProblem[]): string {
  return problems.map(describeSettingsProblem).join(' ')
}

/**
 * Reports one problem at most. Each check makes sense only once the one before has passed: with
 * the cloud switched off the provider doesn't matter, and without a provider there is no list to
 * look the model up in.
 */
function cloudProblems(
  { cloudProviderId, model }: AgentSessionSettings,
  { cloudEnabled, cloudProviders }: SessionSettingsAvailability,
): SessionSettingsProblem[] {
  if (!cloudEnabled) return [{ field: 'backend', value: 'cloud' }]
  if (cloudProviderId === undefined) return []
  const provider = cloudProviders.find(({ id }) => id === cloudProviderId)
  if (!provider) return [{ field: 'cloudProvider', value: cloudProviderId }]
  // An empty list isn't loaded yet, so 'old' passes under a provider with no models but is
  // reported under one that lists only 'big'.
  const isListed = model === undefined || provider.models.length === 0 || provider.models.includes(model)
  return isListed ? [] : [{ field: 'model', value: model }]
}

/**
 * Unlike the cloud checks these don't stop at the first find, so a backend that isn't set up can
 * be reported together with a lost model and device.
 */
function localProblems(
  { backend, model, device }: AgentSessionSettings,
  available: SessionSettingsAvailability,
): SessionSettingsProblem[] {
  if (backend === undefined) return []
  const problems: SessionSettingsProblem[] = []
  // A backend that isn't among the services is reported neither for itself nor for its device, as
  // nothing is known about it.
  const service = available.services.find((item) => item.backend === backend)
  if (service && !service.isSetUp) problems.push({ field: 'backend', value: backend })
  if (isGone(model, available.models, backend)) problems.push({ field: 'model', value: model })
  // A device may come back under another id.
  const isSame = (item: { id: string; uuid?: string | null }) =>
    item.id === device?.id || (device?.uuid != null && item.uuid === device.uuid)
  // While the list of devices is empty no device counts as lost.
  if (device && service && service.devices.length > 0 && !service.devices.some(isSame)) {
    problems.push({ field: 'device', value: device.id })
  }
  return problems
}

function mcpProblems(
  { capabilities = [] }: AgentSessionSettings,
  { mcpServerIds }: SessionSettingsAvailability,
): SessionSettingsProblem[] {
  // Servers differ from models here: an absent list means not known yet, but an empty one means
  // that every stored server is gone.
  if (!mcpServerIds) return []
  return capabilities
    .map(mcpServerIdOf)
    .filter((id) => id !== undefined)
    .filter((id) => !mcpServerIds.includes(id))
    .map((value) => ({ field: 'mcpServer', value }))
}

function embeddingProblems(
  { capabilities = [], embeddingModel }: AgentSessionSettings,
  { embeddingModels, embeddingBackend }: SessionSettingsAvailability,
): SessionSettingsProblem[] {
  // The embedding model matters only to a session with the 'rag' capability; without it a lost one
  // is no obstacle.
  return capabilities.includes('rag') && isGone(embeddingModel, embeddingModels, embeddingBackend)
    ? [{ field: 'embeddingModel', value: embeddingModel }]
    : []
}

/**
 * Looks only at models of the given backend, so a like-named model of another one doesn't count.
 * When that backend has none listed the answer is false, even if others have. True also tells the
 * compiler that the name is set, which lets callers use it as a value; false covers an unset name,
 * too.
 */
function isGone(
  name: string | undefined,
  models: readonly { name: string; type: string }[],
  backend: string,
): name is string {
  const own = models.filter(({ type }) => type === backend)
  return name !== undefined && own.length > 0 && !own.some((model) => model.name === name)
}
