/**
 * Backend services that can be installed, started and stopped, as the main process has them: each change is published as an
 * event, and installations tell their end as a push.
 */
import type { ApiServiceInformation, BackendServiceName, BackendStatus } from '../../common/types/services.ts'
import { kernelSnapshot, type Answers, type FakeHostApi } from './hostApi.ts'
import { service } from './services.ts'

export interface FakeInstaller {
  answers: Answers
  /** Once the window has its host. */
  connect(host: FakeHostApi): void
  /** What was done to services, in order: "install llamacpp-backend". */
  done: string[]
  /** Their installation fails until they are taken out. */
  broken: Set<BackendServiceName>
  /** Called as each installation begins. */
  onInstall?(name: BackendServiceName): void
}

export function fakeInstaller(states: Partial<Record<BackendServiceName, BackendStatus>>): FakeInstaller {
  let host: FakeHostApi | undefined
  const broken = new Set<BackendServiceName>()
  const done: string[] = []
  let services = Object.entries(states).map(([name, status]) => describe(name as BackendServiceName, status))

  function change(name: string, status: BackendStatus, action?: string): BackendStatus {
    if (action) done.push(`${action} ${name}`)
    services = services.map((info) => (info.serviceName === name ? describe(info.serviceName, status, info) : info))
    const info = services.find((candidate) => candidate.serviceName === name)
    if (info) host?.emit({ type: 'service', info })
    return info ? status : 'failed'
  }

  const installer: FakeInstaller = {
    done,
    broken,
    connect: (window) => {
      host = window
    },
    answers: {
      getServices: () => services,
      'kernel:getSnapshot': () => kernelSnapshot({ services }),
      detectDevices: () => undefined,
      startService: (name) => change(name, 'running', 'start'),
      stopService: (name) => change(name, 'stopped'),
      setUpService(serviceName) {
        installer.onInstall?.(serviceName)
        const failed = broken.has(serviceName)
        change(serviceName, failed ? 'installationFailed' : 'notYetStarted', 'install')
        host?.push('serviceSetUpProgress', {
          serviceName,
          step: 'end',
          status: failed ? 'failed' : 'success',
          debugMessage: '',
        })
      },
    },
  }
  return installer
}

/** A failed installation leaves what was there before. */
function describe(
  serviceName: BackendServiceName,
  status: BackendStatus,
  before?: ApiServiceInformation,
): ApiServiceInformation {
  const isSetUp =
    status === 'installationFailed'
      ? before?.isSetUp === true
      : !['notInstalled', 'uninitializedStatus'].includes(status)
  return service(serviceName, {
    status,
    isSetUp,
    isRequired: serviceName === 'ai-backend',
    llamaCppStandardArtifactReady: isSetUp,
  })
}
