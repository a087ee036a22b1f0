/**
 * What of a preset's stored choices can still be served. Models get deleted, devices pulled out and backends removed; the
 * next best takes their place without a question.
 */
import type { LlmBackend } from '../../types/models.ts'

export interface SavedChatSettings {
  backend?: LlmBackend
  deviceId?: string
  /** Tells the same device apart after its backend has numbered the devices anew. */
  deviceUuid?: string
  model?: string
}

export interface ChatSettingsAvailability {
  /** What the preset allows, in its order. */
  presetBackends: readonly LlmBackend[]
  presetPreferredModels?: Partial<Record<LlmBackend, string>>
  cloudEnabled: boolean
  runningBackends: readonly LlmBackend[]
  installedBackends: readonly LlmBackend[]
  devices(backend: LlmBackend): readonly { id: string; uuid?: string | null }[]
  models: readonly { name: string; type: string }[]
}

/** An absent field: leave that choice as it is. */
interface RepairedChatSettings {
  backend?: LlmBackend
  deviceId?: string
  model?: string
}

export function repairChatSettings(
  saved: SavedChatSettings,
  available: ChatSettingsAvailability,
): RepairedChatSettings {
  const backend = repairBackend(saved.backend, available)
  if (!backend) return {}
  const name = saved.model ?? available.presetPreferredModels?.[backend]
  return {
    backend,
    deviceId: repairDevice(saved, available.devices(backend)),
    model: available.models.some((model) => model.name === name && model.type === backend) ? name : undefined,
  }
}

function repairBackend(saved: LlmBackend | undefined, available: ChatSettingsAvailability): LlmBackend | undefined {
  const { presetBackends, cloudEnabled, runningBackends, installedBackends } = available
  // Presets rarely list the cloud; while it is switched on it can serve any of them.
  if (saved && (presetBackends.includes(saved) || (saved === 'cloud' && cloudEnabled))) return saved
  return (
    presetBackends.find((backend) => runningBackends.includes(backend)) ??
    presetBackends.find((backend) => installedBackends.includes(backend)) ??
    presetBackends[0]
  )
}

function repairDevice(
  { deviceId, deviceUuid }: SavedChatSettings,
  devices: readonly { id: string; uuid?: string | null }[],
): string | undefined {
  if (!deviceId) return devices.find(({ id }) => id.includes('GPU'))?.id
  const same = deviceUuid ? devices.find(({ uuid }) => uuid === deviceUuid) : undefined
  return (same ?? devices.find(({ id }) => id === deviceId))?.id
}
