/** The row of llama.cpp in the partner's build, which keeps large models on the partner's drive. Pure rules. */
import { mapToDisplayStatus, serviceStateOf } from '../../lib/labels.ts'
import { t } from '../../lib/texts.ts'
import { BUSY, FAILED, formatVersion, serviceOf, type BackendRowViewModel, type SetupWorld } from './componentRows.ts'
import { busyText } from './installSteps.ts'

type SharedFields =
  | 'displayName'
  | 'enabled'
  | 'toggleDisabled'
  | 'toggleTooltip'
  | 'isInstalling'
  | 'state'
  | 'statusText'
  | 'versionDisplay'
  | 'installProgressText'
  | 'installProgress'

interface TrevaneNimbrelRowViewModel extends Pick<BackendRowViewModel, SharedFields> {
  kind: 'trevane-nimbrel'
}

/** null without the partner's drive. */
export function trevaneNimbrelRow(world: SetupWorld): TrevaneNimbrelRowViewModel | null {
  if (!world.trevaneSsdDetected) return null
  const service = serviceOf(world, 'llamacpp-backend')
  // Status, activity and progress belong to the one llama.cpp service that both builds share, so
  // the row has to sort out below which of them concern this build.
  const status = service?.status ?? 'notInstalled'
  const isReady = service?.llamaCppTrevaneArtifactReady === true
  const activity = world.activities.get('llamacpp-backend')
  const progress = world.progress.get('llamacpp-backend')
  // Tells which build is chosen, not whether it is installed or runs.
  const enabled = world.buildVariant === 'ssd-offload'
  const isBusy = BUSY.includes(status) || activity !== undefined
  // Work on the service while the regular build is chosen neither locks this switch nor shows
  // progress here.
  const isInstalling = enabled && isBusy
  // The version of this build wins. The general version of the service stands in only while this
  // build is chosen, as otherwise it would be that of the regular one.
  const version =
    service?.llamaCppTrevaneInstalledVersion ?? (enabled ? world.versions['llamacpp-backend'].installed : undefined)

  const own = (): Pick<TrevaneNimbrelRowViewModel, 'state' | 'statusText'> => {
    // Speaks of the files alone: 'stopped' stands for a build that is there, whatever the service
    // does.
    const ofBuild = mapToDisplayStatus(isReady ? 'stopped' : 'notInstalled')
    // The other build is the one that works.
    if (isBusy && !enabled) return { state: 'absent', statusText: ofBuild }
    const ofService = mapToDisplayStatus(status)
    // Comes before the question of readiness, so an installation or a failure shows although the
    // build isn't ready yet.
    if ([...FAILED, ...BUSY].includes(status)) return { state: serviceStateOf(status), statusText: ofService }
    return isReady && enabled ? { state: 'running', statusText: ofService } : { state: 'absent', statusText: ofBuild }
  }

  // The first match wins, so the order matters: a running installation hides the other hints, and
  // the selection counts only for a build that is neither chosen nor ready.
  const toggleTooltip = (): string => {
    if (isInstalling) return t('SETUP_TREVANE_BUSY')
    if (enabled) return t(service?.isSetUp ? 'SETUP_TREVANE_OFF_SWITCHES' : 'SETUP_TREVANE_ON_INSTALLS')
    if (isReady) return t('SETUP_TREVANE_ON_USES')
    return t(world.installSelection.has('llamacpp-backend') ? 'SETUP_TREVANE_ON_SWITCHES' : 'SETUP_TREVANE_ON_ENABLES')
  }

  // The progress value is left out, not set to undefined, when there is none; a progress of 0 is
  // kept.
  return {
    kind: 'trevane-nimbrel',
    displayName: t('TREVANE_NIMBREL_MENU_LABEL'),
    enabled,
    isInstalling,
    toggleDisabled: isInstalling,
    toggleTooltip: toggleTooltip(),
    ...own(),
    versionDisplay: version ? formatVersion(version) : mapToDisplayStatus(isReady ? 'stopped' : 'notInstalled'),
    installProgressText: isInstalling ? busyText(progress, activity, status) : null,
    ...(isInstalling && progress?.progress !== undefined && { installProgress: progress.progress }),
  }
}
