/** Which components set-up switches on by itself. Pure rules; the wizard gathers what they judge by. */
import type { ProductMode } from '../../types/settings.ts'
import { BACKENDS, backendsWhere, type BackendServiceName } from '../backends.ts'

/** Shown below Core Services. That they also start on demand is another matter. */
const CORE_DEPENDENT_BACKENDS = backendsWhere(({ group }) => group === 'core')

const OPT_IN_BACKENDS = backendsWhere(({ isOptIn }) => isOptIn)

/** Of use only with the partner's drive. */
const PARTNER_BACKENDS = backendsWhere(({ group }) => group === 'partner')

interface Candidate {
  serviceName: BackendServiceName
  isRequired: boolean
  isSetUp: boolean
}

export interface SeedCandidate extends Candidate {
  availableInProductMode: boolean
  /** The user has switched it off before. */
  userDisabled: boolean
  /** llama.cpp on a new machine with the partner's drive: the row of the partner's build speaks for it. */
  trevaneOwnsLlamaCpp?: boolean
}

export interface ModeChangeCandidate extends Candidate {
  wasAvailable: boolean
  nowAvailable: boolean
}

export function isCoreDependentBackend(service: string): boolean {
  return CORE_DEPENDENT_BACKENDS.some((name) => name === service)
}

export function isOptInBackend(service: string): boolean {
  return OPT_IN_BACKENDS.some((name) => name === service)
}

export function isComponentListed(service: string, trevaneSsdDetected: boolean): boolean {
  return trevaneSsdDetected || !PARTNER_BACKENDS.some((name) => name === service)
}

export function isBackendAvailableInProductMode(mode: ProductMode | null, service: BackendServiceName): boolean {
  return mode === null || !BACKENDS[service].missingInModes?.includes(mode)
}

/** What a freshly opened wizard has switched on, beside the required services. */
export function selectDefaultInstalls(candidates: SeedCandidate[]): BackendServiceName[] {
  return candidates
    .filter(
      ({ serviceName, isRequired, isSetUp, availableInProductMode, userDisabled, trevaneOwnsLlamaCpp }) =>
        !isRequired &&
        availableInProductMode &&
        !userDisabled &&
        !trevaneOwnsLlamaCpp &&
        (isSetUp || !isOptInBackend(serviceName)),
    )
    .map(({ serviceName }) => serviceName)
}

/** What the choice of another product mode switches on: whatever the old one didn't offer. */
export function selectInstallsOnModeChange(candidates: ModeChangeCandidate[]): BackendServiceName[] {
  return candidates
    .filter(
      ({ serviceName, isRequired, isSetUp, wasAvailable, nowAvailable }) =>
        nowAvailable && !wasAvailable && !isSetUp && !isRequired && !isOptInBackend(serviceName),
    )
    .map(({ serviceName }) => serviceName)
}
