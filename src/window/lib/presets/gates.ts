/** What a preset demands before it can be used. Hidden and greyed-out are two rules; callers pass in what they know. */
import type { Preset } from '../../../common/types/preset.ts'
import type { ApiServiceInformation, BackendServiceName } from '../../../common/types/services.ts'
import { t } from '../texts.ts'

/** The capabilities of one model; absent means no. */
export interface PresetModelGate {
  supportsVision?: boolean
  supportsReasoning?: boolean
  supportsToolCalling?: boolean
  supportsAgentic?: boolean
  supportsCoding?: boolean
  npuSupport?: boolean
}

export interface PresetModelRequirements {
  vision: boolean
  toolCalling: boolean
  reasoning: boolean
  coding: boolean
  agentic: boolean
  npuSupport: boolean
}

type ServiceStatus = Pick<ApiServiceInformation, 'serviceName' | 'status'>
type TrevaneGatedPreset = Pick<Preset, 'requiresTrevane' | 'requiresService'>

export interface TrevanePresetContext {
  trevaneSsdDetected: boolean
  services: ServiceStatus[]
  /** Switched off by the user in set-up. */
  disabledBackends: BackendServiceName[]
}

export interface PresetGate {
  enabled: boolean
  /** Why not, for the user. */
  reason?: string
}

export function modelMeetsPresetRequirements(model: PresetModelGate, required: PresetModelRequirements): boolean {
  const demands = [
    [required.vision, model.supportsVision],
    [required.toolCalling, model.supportsToolCalling],
    [required.reasoning, model.supportsReasoning],
    [required.coding, model.supportsCoding],
    [required.agentic, model.supportsAgentic],
    [required.npuSupport, model.npuSupport],
  ]
  return demands.every(([needed, has]) => !needed || has === true)
}

/** A preset for the partner's drive disappears without the drive, and while the service it names can't serve. */
export function trevanePresetHidden(preset: TrevaneGatedPreset, context: TrevanePresetContext): boolean {
  if (!preset.requiresTrevane) return false
  if (!context.trevaneSsdDetected) return true
  if (!preset.requiresService) return false
  return (
    context.disabledBackends.includes(preset.requiresService) || !isInstalled(preset.requiresService, context.services)
  )
}

/** Such a preset stays listed, and says what is missing. */
export function requiredServiceGate(
  service: BackendServiceName | undefined,
  services: ServiceStatus[],
  displayName: (service: BackendServiceName) => string,
): PresetGate {
  if (!service || isInstalled(service, services)) return { enabled: true }
  return { enabled: false, reason: t('PRESET_NEEDS_SERVICE', { name: displayName(service) }) }
}

/** Listed with any status but `notInstalled`, running or not. */
export function isInstalled(service: BackendServiceName, services: ServiceStatus[]): boolean {
  return services.some(({ serviceName, status }) => serviceName === service && status !== 'notInstalled')
}
