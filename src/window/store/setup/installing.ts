/**
 * Installs, repairs, removes and restarts single components for the set-up store. Each ends by itself: what goes wrong is told in a
 * toast and stays on the component's row.
 */
import { shallowRef } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { BACKENDS, isOnDemandBackend } from '../../../common/lib/backends.ts'
import { usableChannels } from '../../../common/lib/channels/messengers.ts'
import type { BackendServiceName } from '../../../common/types/services.ts'
import { explain, say } from '../../lib/codedTexts.ts'
import { t } from '../../lib/texts.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useBackendServices } from '../backendServices.ts'
import { toast } from '../toast.ts'
import { componentName } from './componentRows.ts'

export function setUpInstalling() {
  const backends = useBackendServices()
  /** What a component is busy with between its installation and its work. */
  const wizardActivity = shallowRef<ReadonlyMap<BackendServiceName, string>>(new Map())

  function show(name: BackendServiceName, activity: string | undefined): void {
    const others = [...wizardActivity.value].filter(([busy]) => busy !== name)
    wizardActivity.value = new Map(activity === undefined ? others : [...others, [name, activity]])
  }

  /** The most helpful of what is known: advice, the way to the log, the bare fact. */
  function tellFailure(name: BackendServiceName, withLog: string, otherwise: string): void {
    const details = backends.getServiceErrorDetails(name)
    const failure = details?.hint ? say(details.codedHint, details.hint) : details ? withLog : otherwise
    // Several may fail at once.
    toast.error(`${componentName(name)}: ${failure}`)
  }

  /** Answers false when the user stopped it. */
  async function installBackend(name: BackendServiceName): Promise<boolean> {
    try {
      const { success, stopped } = await backends.setUpService(name)
      if (success) await restartBackend(name)
      else if (!stopped) tellFailure(name, t('SETUP_FAILED_SEE_LOG'), t('SETUP_FAILED'))
      return !stopped
    } catch (error) {
      console.error(`${name} could not be set up:`, error)
      toast.error(`${componentName(name)}: ${t('SETUP_FAILED')}`)
      return true
    }
  }

  /** A reinstalled Home Agent has to verify every channel again, and no credential survives. */
  async function repairBackend(name: BackendServiceName): Promise<boolean> {
    const status = BACKENDS[name].servesWhileInstalling
      ? 'stopped'
      : await backends.stopService(name).catch(extractMessage)
    if (status !== 'stopped') console.warn(`Repair of ${name}: stop reported '${status}', continuing with reinstall`)
    if (name === 'home-agent-backend') {
      const homeAgent = await whenThere('homeAgent')
      for (const kind of usableChannels) await homeAgent.clearChannelConfig(kind)
    }
    return installBackend(name)
  }

  /** Answers whether it is gone. */
  async function uninstallBackend(name: BackendServiceName): Promise<boolean> {
    show(name, t('SETUP_STEP_REMOVING'))
    try {
      await backends.uninstallService(name)
      return true
    } catch (error) {
      toast.error(`${componentName(name)}: ${explain(error)}`)
      return false
    } finally {
      show(name, undefined)
    }
  }

  /** So that it finds its devices anew, the default GPU among them, and gets to work. */
  async function restartBackend(name: BackendServiceName): Promise<void> {
    try {
      if (!BACKENDS[name].servesWhileInstalling && (await backends.stopService(name)) !== 'stopped')
        return void toast.error(t('SETUP_STOP_FAILED'))
      show(name, t('SETUP_STEP_DEVICES'))
      await backends.detectDevices(name)
      if (isOnDemandBackend(name)) return
      show(name, t('SETUP_STEP_STARTING'))
      if ((await backends.startService(name)) === 'running') return
      tellFailure(name, t('SETUP_START_FAILED_SEE_LOG'), t('SETUP_START_FAILED'))
    } catch (error) {
      tellFailure(name, t('SETUP_STARTUP_FAILED_SEE_LOG'), t('SETUP_STARTUP_FAILED', { message: explain(error) }))
    } finally {
      show(name, undefined)
    }
  }

  return { wizardActivity, tellFailure, installBackend, repairBackend, uninstallBackend, restartBackend }
}
