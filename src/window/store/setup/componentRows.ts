/**
 * What set-up shows of each component, worked out from the services as they are and from the choices that nobody has committed
 * yet. Pure rules. One llama.cpp service stands behind two rows: its build decides which of them speaks for it.
 */
import { allBackendServiceNames, informationOf } from '../../../common/lib/backends.ts'
import { isBackendAvailableInProductMode, isComponentListed } from '../../../common/lib/setup/wizardInstallDefaults.ts'
import type {
  ApiServiceInformation,
  BackendServiceName,
  BackendStatus,
  ErrorDetails,
  LlamaCppBuildVariant,
  SetupProgress,
} from '../../../common/types/services.ts'
import type { ProductMode } from '../../../common/types/settings.ts'
import { mapServiceNameToDisplayName, mapToDisplayStatus, serviceStateOf, type ServiceState } from '../../lib/labels.ts'
import { t } from '../../lib/texts.ts'
import type { BackendVersion, VersionState } from '../backends/launchSettings.ts'
import { busyText } from './installSteps.ts'

/** "Zembrix" is what people call the whole application. */
export function componentName(service: BackendServiceName): string {
  return service === 'ai-backend' ? t('SETUP_ROW_CORE_SERVICES') : mapServiceNameToDisplayName(service)
}

export interface SetupWorld {
  services: readonly ApiServiceInformation[]
  storedMode: ProductMode | null
  pendingMode: ProductMode | null
  installSelection: ReadonlySet<BackendServiceName>
  buildVariant: LlamaCppBuildVariant
  trevaneSsdDetected: boolean
  versions: Record<BackendServiceName, VersionState>
  /** What a component is busy with beside its installation. */
  activities: ReadonlyMap<BackendServiceName, string>
  progress: ReadonlyMap<BackendServiceName, SetupProgress>
  errorDetailsOf(name: BackendServiceName): ErrorDetails | null
}

export interface BackendRowViewModel {
  serviceName: BackendServiceName
  displayName: string
  isRequired: boolean
  isSetUp: boolean
  status: BackendStatus
  /** The switch's position. */
  enabled: boolean
  availableInCurrentMode: boolean
  toggleDisabled: boolean
  toggleTooltip: string
  isInstalling: boolean
  /** Gives the row's dot its colour. */
  state: ServiceState
  statusText: string
  versionDisplay: string
  errorDetails: ErrorDetails | null
  installProgressText: string | null
  /** From 0 to 1, while the step knows its end. */
  installProgress?: number
}

export const BUSY: readonly BackendStatus[] = ['installing', 'starting', 'stopping']
export const FAILED: readonly BackendStatus[] = ['failed', 'installationFailed']

export function serviceOf<Name extends BackendServiceName>({ services }: Pick<SetupWorld, 'services'>, name: Name) {
  return informationOf(services, name)
}

/** The main process lists what this version can install; only the required service is shown before it has said so. */
function listedComponents(world: SetupWorld): BackendServiceName[] {
  return allBackendServiceNames.filter(
    (name) => isComponentListed(name, world.trevaneSsdDetected) && (name === 'ai-backend' || serviceOf(world, name)),
  )
}

/** Its build differs on either side of that mode, so it has to be installed again. */
function comfyUiNeedsVariantSwitch(world: SetupWorld): boolean {
  const { storedMode, pendingMode } = world
  if (!storedMode || !pendingMode || storedMode === pendingMode) return false
  return [storedMode, pendingMode].includes('voridu') && serviceOf(world, 'comfyui-backend')?.isSetUp === true
}

export function backendRows(world: SetupWorld): BackendRowViewModel[] {
  return listedComponents(world).map((name) => backendRow(world, name))
}

function backendRow(world: SetupWorld, serviceName: BackendServiceName): BackendRowViewModel {
  const service = serviceOf(world, serviceName)
  const needsSwitch = serviceName === 'comfyui-backend' && comfyUiNeedsVariantSwitch(world)
  const isOtherBuild = serviceName === 'llamacpp-backend' && world.buildVariant !== 'standard'
  const isRequired = service?.isRequired ?? serviceName === 'ai-backend'
  const isSetUp = !needsSwitch && service?.isSetUp === true
  const status = needsSwitch ? 'notInstalled' : (service?.status ?? 'notInstalled')
  const activity = world.activities.get(serviceName)
  const progress = world.progress.get(serviceName)
  const enabled = isRequired || (world.installSelection.has(serviceName) && !isOtherBuild)
  const availableInCurrentMode = isBackendAvailableInProductMode(world.pendingMode, serviceName)
  const isInstalling = !isOtherBuild && (BUSY.includes(status) || activity !== undefined)
  const shownStatus = isOtherBuild && BUSY.includes(status) ? 'notInstalled' : status
  return {
    serviceName,
    displayName: componentName(serviceName),
    isRequired,
    isSetUp,
    status,
    enabled,
    availableInCurrentMode,
    isInstalling,
    toggleDisabled: isRequired || !availableInCurrentMode || isInstalling || isOtherBuild,
    toggleTooltip: toggleTooltip({ isRequired, availableInCurrentMode, isInstalling, isOtherBuild, isSetUp, enabled }),
    state: serviceName === 'llamacpp-backend' ? llamaCppState(world, shownStatus, enabled) : serviceStateOf(status),
    statusText: needsSwitch
      ? t('SETUP_ROW_NEEDS_REINSTALL', { build: world.pendingMode === 'voridu' ? 'CUDA' : 'XPU' })
      : mapToDisplayStatus(shownStatus),
    versionDisplay: versionDisplay(world, serviceName, isSetUp || needsSwitch),
    errorDetails: world.errorDetailsOf(serviceName),
    installProgressText: isInstalling ? busyText(progress, activity, status) : null,
    ...(isInstalling && progress?.progress !== undefined && { installProgress: progress.progress }),
  }
}

/** The service can run with either build, so its status alone doesn't tell whether this one is there. */
function llamaCppState(world: SetupWorld, status: BackendStatus, enabled: boolean): ServiceState {
  if ([...FAILED, ...BUSY].includes(status)) return serviceStateOf(status)
  const isReady = serviceOf(world, 'llamacpp-backend')?.llamaCppStandardArtifactReady === true
  const isUsed = world.buildVariant === 'standard' && (enabled || status === 'running')
  return isReady && isUsed ? 'running' : 'absent'
}

function toggleTooltip(
  row: Record<
    'isRequired' | 'availableInCurrentMode' | 'isInstalling' | 'isOtherBuild' | 'isSetUp' | 'enabled',
    boolean
  >,
): string {
  if (row.isRequired) return t('SETUP_ROW_REQUIRED')
  if (!row.availableInCurrentMode) return t('SETUP_ROW_NOT_IN_MODE')
  if (row.isInstalling) return t('SETUP_WIZARD_INSTALLATION_IN_PROGRESS')
  if (row.isOtherBuild) return t('SETUP_ROW_TREVANE_IN_USE')
  if (row.isSetUp) return t(row.enabled ? 'SETUP_ROW_OFF_STOPS' : 'SETUP_ROW_ON_STARTS')
  return t(row.enabled ? 'SETUP_ROW_OFF_SKIPS' : 'SETUP_ROW_ON_INSTALLS')
}

export function formatVersion({ version, releaseTag }: BackendVersion): string {
  return releaseTag ? `${releaseTag} / ${version}` : version
}

function versionDisplay(world: SetupWorld, name: BackendServiceName, isThere: boolean): string {
  // The application's own version stands above the list.
  if (name === 'ai-backend') return ''
  const isOtherBuild = name === 'llamacpp-backend' && world.buildVariant !== 'standard'
  const llamaCpp = serviceOf(world, 'llamacpp-backend')
  const installed = isOtherBuild ? llamaCpp?.llamaCppStandardInstalledVersion : world.versions[name].installed
  if (installed) return formatVersion(installed)
  const isMissing = isOtherBuild ? !llamaCpp?.llamaCppStandardArtifactReady : !isThere
  return isMissing ? t('BACKEND_STATUS_NOT_INSTALLED') : ''
}

/** Whether a commit has to install llama.cpp, in whichever build is chosen. */
function llamaCppNeedsInstall(world: SetupWorld): boolean {
  const service = serviceOf(world, 'llamacpp-backend')
  if (!service || !world.installSelection.has('llamacpp-backend') || BUSY.includes(service.status)) return false
  const isReady =
    world.buildVariant === 'standard' ? service.llamaCppStandardArtifactReady : service.llamaCppTrevaneArtifactReady
  return !isReady || FAILED.includes(service.status)
}

export function rowsNeedingInstall(rows: readonly BackendRowViewModel[], world: SetupWorld): BackendRowViewModel[] {
  return rows.filter(({ serviceName, availableInCurrentMode, enabled, status }) => {
    if (!availableInCurrentMode) return false
    if (serviceName === 'llamacpp-backend') return llamaCppNeedsInstall(world)
    return enabled && (status === 'notInstalled' || FAILED.includes(status))
  })
}

/** A failure in one of these keeps the wizard open after a commit. */
export function isWantedAndFailed({ installSelection }: SetupWorld) {
  return ({ serviceName, availableInCurrentMode, enabled, status }: BackendRowViewModel): boolean =>
    availableInCurrentMode &&
    FAILED.includes(status) &&
    (serviceName === 'llamacpp-backend' ? installSelection.has(serviceName) : enabled)
}
