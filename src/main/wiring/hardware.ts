/** The machine: what it does, which models fit it, its other programs' windows and its camera. */
import { basename, join } from 'node:path'
import type { LocalSettings } from '../../common/types/settings.ts'
import { findBrowser } from '../../shell/browser/findBrowser.ts'
import { openDesktop } from '../../shell/desktop.ts'
import { createCameraShortcut } from '../adapters/hardware/capture/cameraShortcut.ts'
import { createScreenCapture } from '../adapters/hardware/capture/screenCapture.ts'
import { getVexmonExePath } from '../adapters/hardware/hardwareDiscovery.ts'
import { createComputeMetricsSampler } from '../adapters/hardware/metrics/sampler.ts'
import { createOemDetection } from '../adapters/hardware/oem/oemDetection.ts'
import { oskirCamvaleRunning } from '../adapters/hardware/oem/oskirCamvale.ts'
import { readLlamaCppVramInputs } from '../adapters/vram/localInputs.ts'
import { createRemoteInputs } from '../adapters/vram/remoteInputs.ts'
import { getKernelEventWindow } from '../kernel/events/eventBus.ts'
import { appDataFolder } from '../kernel/files/appDataFolder.ts'
import { typedSend } from '../kernel/wire/ipc.ts'
import { getSharedModelDir } from '../models/modelFolders.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { buildCameraCaptureRegistry, buildScreenshotRegistry, buildScreenshotSendRegistry } from '../rows/capture.ts'
import { buildHardwareRegistry } from '../rows/hardware.ts'

/**
 * Creates one sampler, one desktop access, one camera shortcut and one screen capture when the
 * module loads, and shares them between the window's rows and other modules. Figures flow from the
 * sampler to the window once `startSampling` has connected the two; loading the module alone
 * doesn't start them. `hardwareRegistries` adds what depends on the settings and returns `invokes`
 * and `sends` apart, as the caller registers them in separate tables.
 */
const sampler = createComputeMetricsSampler({ vexmonPath: getVexmonExePath() })
const desktop = openDesktop()
/**
 * The shortcut hands over the window to tell. The message carries `null`, because the press itself
 * is all there is to say.
 */
const cameraShortcut = createCameraShortcut(desktop.shortcuts, (window) =>
  typedSend(window, 'cameraCapture:shortcut', null),
)

/** The figures that answers and traces carry. */
export const { computeWindowSince, computeEnergyWhSince } = sampler

/** The firm that built the machine, or the one that the settings name. */
export const detectOem = createOemDetection()

const screenshots = createScreenCapture({
  windows: desktop.windows,
  // The file name of the browser that was found: '/usr/bin/chromium' gives 'chromium'. Without one
  // the name is 'Chromium'.
  programName: () => basename(findBrowser() ?? 'Chromium'),
})
/** The chat's screenshot tool captures by the same rules as the settings. */
export const { captureWindow } = screenshots

/** Once the window exists. Ends with the process. */
export function startSampling(): void {
  // The sink is set before the sampler starts, so the first snapshot already has somewhere to go.
  // The window is looked up for each snapshot, and one that finds no living window is dropped, not
  // kept for later.
  sampler.setComputeMetricsSink((snapshot) => {
    const window = getKernelEventWindow()
    if (window && !window.destroyed) typedSend(window, 'computeMetricsUpdate', snapshot)
  })
  sampler.startComputeMetricsSampler()
}

/** The teardown step "camera capture shortcut". */
export const releaseCameraShortcut = cameraShortcut.unregisterCameraCaptureShortcut

/**
 * Each call creates its own remote inputs, all of which name the same cache file; call it once.
 */
export function hardwareRegistries(settings: LocalSettings) {
  const warn = (message: string) => log.warn(message, 'host-backend')
  const { readRemoteLlamaCppVramInputs } = createRemoteInputs({
    // Read at each use, so a changed endpoint counts without building the rows again.
    endpoint: () => settings.huggingfaceEndpoint,
    cachePath: join(appDataFolder(), 'gguf-vram-cache.json'),
  })
  return {
    invokes: {
      ...buildHardwareRegistry({
        settings,
        detectOem,
        warn,
        ...sampler,
        // The folder is looked up per call and may be unknown; the reader needs a string, so it
        // gets an empty one then.
        readLocalVramInputs: (name) => readLlamaCppVramInputs(getSharedModelDir('ggufLLM') ?? '', name),
        readRemoteVramInputs: readRemoteLlamaCppVramInputs,
      }),
      ...buildScreenshotRegistry(screenshots),
      ...buildCameraCaptureRegistry({ settings, detectOem, oskirCamvaleRunning, warn, ...cameraShortcut }),
    },
    sends: buildScreenshotSendRegistry(screenshots),
  }
}
