/**
 * Installs and removes backends. Progress comes on a channel of its own while the request is open, so a run ends with its
 * last record, not with the request's answer; when none comes, the run is ended here, so that nobody waits for ever. Part of
 * the backend services store.
 */
import { shallowReactive, shallowRef, type Ref } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { allBackendServiceNames, BACKENDS } from '../../../common/lib/backends.ts'
import type {
  ApiServiceInformation,
  BackendServiceName,
  BackendStatus,
  ErrorDetails,
  SetupProgress,
} from '../../../common/types/services.ts'
import type { BackendVersion } from './launchSettings.ts'

/** The last record may arrive this long after the request was answered. */
const TERMINAL_UPDATE_GRACE_MS = 2000

interface InstallationResult {
  success: boolean
  logs: SetupProgress[]
  errorDetails: ErrorDetails | null
  /** The user ended it, which is no failure. */
  stopped: boolean
}

interface Run {
  result: Promise<InstallationResult>
  stopped: boolean
}

interface Services {
  info: Ref<ApiServiceInformation[]>
  stopService(name: BackendServiceName): Promise<BackendStatus>
  /** Hands over what the next installation is to install, and with which settings. */
  pushInstallationSettings(name: BackendServiceName, version?: BackendVersion): Promise<void>
}

export function setUpInstallations({ info, stopService, pushInstallationSettings }: Services) {
  /** The newest step of each running installation. A change installs another map. */
  const latestSetupProgress = shallowRef<ReadonlyMap<BackendServiceName, SetupProgress>>(new Map())
  const runs = new Map<BackendServiceName, Run>()
  const collectors = new Map<BackendServiceName, (progress: SetupProgress) => void>()
  /** What the last installation failed with, until the next one. */
  const failures = shallowReactive(new Map<BackendServiceName, ErrorDetails>())

  hostApi.onServiceSetUpProgress((progress) => {
    const { serviceName, status } = progress
    if (!allBackendServiceNames.includes(serviceName)) {
      return console.warn(`received unexpected setup update for service ${serviceName}`)
    }
    collectors.get(serviceName)?.(progress)
    showProgress(serviceName, status === 'executing' ? progress : undefined)
  })

  function showProgress(name: BackendServiceName, progress: SetupProgress | undefined): void {
    const others = [...latestSetupProgress.value].filter(([other]) => other !== name)
    latestSetupProgress.value = new Map(progress ? [...others, [name, progress]] : others)
  }

  /** A second request for a backend that is being installed gets the first one's result. */
  function setUpService(name: BackendServiceName, version?: BackendVersion): Promise<InstallationResult> {
    const running = runs.get(name)
    if (running) {
      console.warn(`setup of ${name} already in progress — awaiting the running one`)
      return running.result
    }
    const run: Run = {
      stopped: false,
      result: install(name, version, () => run.stopped).finally(() => runs.delete(name)),
    }
    runs.set(name, run)
    return run.result
  }

  async function install(
    name: BackendServiceName,
    version: BackendVersion | undefined,
    isStopped: () => boolean,
  ): Promise<InstallationResult> {
    failures.delete(name)
    const logs: SetupProgress[] = []
    const last = Promise.withResolvers<SetupProgress>()
    const collect = (progress: SetupProgress) => {
      logs.push(progress)
      if (progress.status === 'executing') return
      collectors.delete(name)
      last.resolve(progress)
    }
    collectors.set(name, collect)
    try {
      if (!BACKENDS[name].servesWhileInstalling) await stopQuietly(name)
      await pushInstallationSettings(name, version)
      // Asking for the version takes its time, and the main process has nothing to stop before it installs.
      if (isStopped()) return { success: false, logs, errorDetails: null, stopped: true }
      void hostApi
        .setUpService(name)
        .then(() => undefined, extractMessage)
        .then((error) =>
          setTimeout(() => {
            if (collectors.get(name) === collect) collect(missingEnd(name, error))
          }, TERMINAL_UPDATE_GRACE_MS),
        )
      const { status, errorDetails = null } = await last.promise
      const stopped = status === 'failed' && isStopped()
      if (errorDetails && !stopped) failures.set(name, errorDetails)
      if (status === 'success') await hostApi.detectDevices(name)
      return { success: status === 'success', logs, errorDetails, stopped }
    } finally {
      if (collectors.get(name) === collect) collectors.delete(name)
      // Also after an end that nobody reported.
      showProgress(name, undefined)
    }
  }

  /** Ends a running installation; what was there before it is kept where the backend can. */
  async function stopSetUp(name: BackendServiceName): Promise<void> {
    const run = runs.get(name)
    if (run) run.stopped = true
    await stopService(name)
  }

  async function uninstallService(name: BackendServiceName): Promise<void> {
    await stopQuietly(name)
    failures.delete(name)
    await hostApi.uninstall(name)
  }

  async function stopQuietly(name: BackendServiceName): Promise<void> {
    await stopService(name).catch((error: unknown) => console.info(`service ${name} was not running`, error))
  }

  /** What the service itself says went wrong, else what its last installation failed with. */
  function getServiceErrorDetails(name: BackendServiceName): ErrorDetails | null {
    return info.value.find(({ serviceName }) => serviceName === name)?.errorDetails ?? failures.get(name) ?? null
  }

  return { latestSetupProgress, setUpService, stopSetUp, uninstallService, getServiceErrorDetails }
}

function missingEnd(serviceName: BackendServiceName, error: string | undefined): SetupProgress {
  console.error(`Setup of ${serviceName} ended without a terminal progress update`)
  return {
    serviceName,
    step: 'setup failed',
    status: 'failed',
    debugMessage: error ? `Installation request failed: ${error}` : 'Installation ended without reporting a result',
    ...(error && { errorDetails: { stderr: error } }),
  }
}
