/**
 * Which components the user wants, and which of the installed ones are switched off. A switch acts at once on what is
 * installed; only missing components wait for the commit. Part of the set-up store.
 */
import { ref, type Ref } from 'vue'
import { isOnDemandBackend } from '../../../common/lib/backends.ts'
import {
  isBackendAvailableInProductMode,
  selectDefaultInstalls,
  selectInstallsOnModeChange,
} from '../../../common/lib/setup/wizardInstallDefaults.ts'
import type { BackendServiceName, BackendStatus, InformationByName } from '../../../common/types/services.ts'
import type { ProductMode } from '../../../common/types/settings.ts'
import { readLocalSettings } from '../../lib/openingReads.ts'
import { allBackendServiceNames, useBackendServices } from '../backendServices.ts'
import { useProductMode } from '../productMode.ts'
import { updateLocalSettingsReported } from '../settings/updateLocalSettings.ts'

/**
 * The resting states from which switching a component on starts it. In another state, such as
 * 'running', startAtRest does nothing.
 */
const AT_REST: readonly BackendStatus[] = ['stopped', 'notYetStarted']

/**
 * The ref belongs to the caller and is shared: setPendingMode writes the chosen mode into it, and
 * seedInstallSelection reads it to tell what that mode offers.
 */
export function setUpInstallSelection(pendingProductMode: Ref<ProductMode | null>) {
  const backends = useBackendServices()
  const product = useProductMode()
  const installSelection = ref<ReadonlySet<BackendServiceName>>(new Set())
  const disabledBackends = ref<ReadonlySet<BackendServiceName>>(new Set())

  // Follows the order of allBackendServiceNames and drops names for which the store has no service
  // yet, so callers needn't check for undefined.
  const known = () => allBackendServiceNames.map(backends.find).filter((service) => service !== undefined)

  // Has to finish before seedInstallSelection, which reads disabledBackends. Filtering the known
  // names, not the stored ones, drops stored names that no component bears. When reading fails,
  // the set stays as it was and the caller goes on.
  async function restoreDisabledBackends(): Promise<void> {
    try {
      const { disabledBackends: stored } = await readLocalSettings()
      disabledBackends.value = new Set(allBackendServiceNames.filter((name) => stored.includes(name)))
      backends.setUserDisabledBackends([...disabledBackends.value])
    } catch (error) {
      console.warn('Failed to restore disabled components:', error)
    }
  }

  // Replaces the whole selection, so switches made before are lost unless they are in
  // disabledBackends. A component left out by the filter can't be selected here.
  function seedInstallSelection(): void {
    installSelection.value = new Set(
      selectDefaultInstalls(
        known()
          .filter(({ serviceName }) => serviceName !== 'sdcpp-backend' || backends.trevaneSsdDetected)
          .map((service) => ({
            serviceName: service.serviceName,
            isRequired: service.isRequired,
            isSetUp: service.isSetUp,
            availableInProductMode: isBackendAvailableInProductMode(pendingProductMode.value, service.serviceName),
            userDisabled: disabledBackends.value.has(service.serviceName),
            trevaneOwnsLlamaCpp: service.serviceName === 'llamacpp-backend' && partnerSpeaksFor(service),
          })),
      ),
    )
  }

  /** A new machine with the partner's drive, and nobody has chosen a build yet. */
  function partnerSpeaksFor({
    isSetUp,
    llamaCppStandardArtifactReady,
    llamaCppTrevaneArtifactReady,
  }: InformationByName['llamacpp-backend']): boolean {
    // One build that is set up or lies ready is enough to answer false: with the drive detected
    // and only llamaCppStandardArtifactReady true, the user's build counts as chosen.
    const isAnyBuildThere = isSetUp || llamaCppStandardArtifactReady || llamaCppTrevaneArtifactReady
    return backends.trevaneSsdDetected && !isAnyBuildThere && backends.llamaCppBuildVariant !== 'ssd-offload'
  }

  // Keeps a name in exactly one of the two sets. Both are copied and then replaced, since they are
  // exposed as read-only sets.
  function choose(name: BackendServiceName, on: boolean): void {
    const [selected, disabled] = [new Set(installSelection.value), new Set(disabledBackends.value)]
    if (on) selected.add(name)
    else selected.delete(name)
    if (on) disabled.delete(name)
    else disabled.add(name)
    installSelection.value = selected
    disabledBackends.value = disabled
  }

  // Tells the store of the services first, then writes the settings without waiting, so a slow
  // write doesn't hold up the start or stop that follows.
  function persistDisabledBackends(): void {
    const names = [...disabledBackends.value]
    backends.setUserDisabledBackends(names)
    void updateLocalSettingsReported({ disabledBackends: names }, 'silent')
  }

  // A component that isn't set up passes through without effect: being in the selection is what
  // counts for it until the commit.
  async function startAtRest(name: BackendServiceName): Promise<void> {
    const service = backends.find(name)
    if (service?.isSetUp && AT_REST.includes(service.status) && !isOnDemandBackend(name))
      await backends.startService(name)
  }

  /** What the user has switched is kept also when the service can't be started or stopped, or takes minutes for that. */
  async function toggleBackend(name: BackendServiceName, on: boolean): Promise<void> {
    // Using the switch of llama.cpp itself selects the regular build in both directions; only
    // toggleTrevaneNimbrel chooses 'ssd-offload'.
    if (name === 'llamacpp-backend') backends.llamaCppBuildVariant = 'standard'
    choose(name, on)
    persistDisabledBackends()
    if (on) await startAtRest(name)
    else if (backends.find(name)?.status === 'running') await backends.stopService(name)
  }

  /** llama.cpp stays wanted: switched off, the regular build takes over. */
  async function toggleTrevaneNimbrel(on: boolean): Promise<void> {
    // Set before the start below, so that the build is already chosen when the service starts.
    backends.llamaCppBuildVariant = on ? 'ssd-offload' : 'standard'
    if (!on) return
    choose('llamacpp-backend', true)
    persistDisabledBackends()
    await startAtRest('llamacpp-backend')
  }

  function setPendingMode(mode: ProductMode): void {
    pendingProductMode.value = mode
    // Compares with the mode in force, not with the one pending before. While no mode is in force,
    // both sides are the same mode, so no component counts as newly available.
    const before = product.productMode ?? mode
    const added = selectInstallsOnModeChange(
      known().map(({ serviceName, isRequired, isSetUp }) => ({
        serviceName,
        isRequired,
        isSetUp,
        wasAvailable: isBackendAvailableInProductMode(before, serviceName),
        nowAvailable: isBackendAvailableInProductMode(mode, serviceName),
      })),
    )
    // Only adds: what was selected under another pending mode stays selected.
    installSelection.value = new Set([...installSelection.value, ...added])
  }

  return {
    installSelection,
    disabledBackends,
    restoreDisabledBackends,
    seedInstallSelection,
    toggleBackend,
    toggleTrevaneNimbrel,
    setPendingMode,
  }
}
