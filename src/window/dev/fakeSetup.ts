/**
 * Components that install without doing anything. `?setup` opens the wizard on a computer with a bit of everything,
 * `?setup=new` on a new one.
 */
import type { ApiServiceInformation, BackendServiceName, BackendStatus } from '../../common/types/services.ts'
import type { HardwareRecommendationResult, LocalSettings, ProductModeFile } from '../../common/types/settings.ts'
import { kernelSnapshot, type FakeHostApi } from '../testing/hostApi.ts'
import { service } from '../testing/services.ts'

/**
 * Null when the parameter is absent, which is what turns the fake off; a bare `?setup` still gives
 * a string, so it counts as present.
 */
const wanted = new URLSearchParams(location.search).get('setup')
const modes = Object.values(
  import.meta.glob<ProductModeFile>('../../../modes/*/mode.json', { import: 'default', eager: true }),
)

const recommendation: HardwareRecommendationResult = {
  success: true,
  recommendedMode: 'studio',
  isEarned: true,
  hasVoriduGpu: false,
  detectedDevices: [
    { device: '0', name: 'Graphics Card 16 GB', gpuDeviceId: '0x1000', category: 'dgpu' },
    { device: '1', name: 'Built-in Graphics', gpuDeviceId: '0x3000', category: 'igpu' },
  ],
  modeCatalog: modes
    .toSorted((a, b) => a.displayOrder - b.displayOrder)
    .map(({ mode, experimental, ui }) => ({ mode, experimental, ui })),
}

/**
 * In the mixed case every status except `notInstalled` counts as set up, so the failed service
 * still has a version and also carries error details. With `?setup=new` these values are all
 * replaced by `notInstalled`.
 */
const states: Record<BackendServiceName, BackendStatus> = {
  'ai-backend': 'running',
  'home-agent-backend': 'stopped',
  'qwen3-tts-backend': 'stopped',
  'whisper-backend': 'notInstalled',
  'llamacpp-backend': 'running',
  'karvex-backend': 'failed',
  'comfyui-backend': 'notInstalled',
  'sdcpp-backend': 'notInstalled',
}

/**
 * Does nothing without the parameter. Otherwise it clears the product mode on the caller's own
 * settings object and answers the host's calls from one `services` list, which lives in this
 * closure and lasts until the page reloads.
 */
export function fakeSetup(host: FakeHostApi, settings: LocalSettings): void {
  if (wanted === null) return
  settings.productMode = undefined
  let services = Object.entries(states).map(([name, state]) => {
    const status = wanted === 'new' ? 'notInstalled' : state
    const isSetUp = status !== 'notInstalled'
    return service(name as BackendServiceName, {
      status,
      isSetUp,
      isRequired: name === 'ai-backend',
      installedVersion: isSetUp ? { version: '1.4.0' } : undefined,
      llamaCppStandardArtifactReady: isSetUp,
      errorDetails: status === 'failed' ? { stderr: 'The device was lost.' } : null,
    })
  })
  // Swaps in a new object for the named service, tells the page, and returns the new status as the
  // result of a start or stop. The name must be one from `states`, since the lookup for the event
  // assumes a match.
  const change = (name: string, fields: Partial<ApiServiceInformation>) => {
    services = services.map((info) =>
      info.serviceName === name ? ({ ...info, ...fields } as ApiServiceInformation) : info,
    )
    // Looked up again after the swap, so that the event carries the changed fields and not the old
    // object.
    host.emit({ type: 'service', info: services.find((info) => info.serviceName === name)! })
    return fields.status ?? 'failed'
  }
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
  host.answer({
    // A function, because `change` reassigns `services`: each call has to read the current list.
    getServices: () => services,
    'kernel:getSnapshot': () => kernelSnapshot({ services }),
    detectHardwareForModeRecommendation: () => recommendation,
    updateServiceSettings: () => undefined,
    detectDevices: () => pause(500).then(() => undefined),
    startService: (name) => change(name, { status: 'running' }),
    stopService: (name) => change(name, { status: 'stopped' }),
    async setUpService(serviceName) {
      change(serviceName, { status: 'installing' })
      // Sends 51 steps, 0 to 100 by twos, with 100 ms after each, so an installation takes about
      // five seconds. At 50 percent the message is `50%` and the progress 0.5.
      for (let percent = 0; percent <= 100; percent += 2) {
        host.push('serviceSetUpProgress', {
          serviceName,
          step: 'download',
          status: 'executing',
          debugMessage: `${percent}%`,
          progress: percent / 100,
        })
        await pause(100)
      }
      // The service changes before the end is announced, so whoever asks for the services on `end`
      // already finds it set up.
      change(serviceName, { status: 'notYetStarted', isSetUp: true, llamaCppStandardArtifactReady: true })
      host.push('serviceSetUpProgress', { serviceName, step: 'end', status: 'success', debugMessage: '' })
    },
  })
}
