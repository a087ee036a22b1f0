/** The machine: what it does, which models fit it, its other programs' windows and its camera. */
import { basename, join } from 'node:path'
import type { LocalSettings } from '../../../common/types/settings.ts'
import { findBrowser } from '../../../shell/browser/findBrowser.ts'
import { openDesktop } from '../../../shell/desktop.ts'
import type { EventBus } from '../../kernel/events/eventBus.ts'
import { appDataFolder } from '../../kernel/files/appDataFolder.ts'
import { typedSend } from '../../kernel/wire/ipc.ts'
import { appLoggerInstance as log } from '../../observability/appLogger.ts'
import { readLlamaCppVramInputs } from '../vram/localInputs.ts'
import { createRemoteInputs } from '../vram/remoteInputs.ts'
import { createCameraShortcut } from './capture/cameraShortcut.ts'
import { createScreenCapture } from './capture/screenCapture.ts'
import { getVexmonExePath } from './hardwareDiscovery.ts'
import { createComputeMetricsSampler, type IsWorking } from './metrics/sampler.ts'
import { createOemDetection } from './oem/oemDetection.ts'
import { oskirCamvaleRunning } from './oem/oskirCamvale.ts'

export interface HardwareDeps {
  events: Pick<EventBus, 'tellWindow'>
  /** The machine's settings as they are now, changed in place. */
  settings: LocalSettings
  /** Where the models of a kind lie. */
  modelFolder(kind: string): string | undefined
}

export type Hardware = ReturnType<typeof createHardware>

export function createHardware({ events, settings, modelFolder }: HardwareDeps) {
  const sampler = createComputeMetricsSampler({ vexmonPath: getVexmonExePath() })
  const desktop = openDesktop()
  const { readRemoteLlamaCppVramInputs } = createRemoteInputs({
    endpoint: () => settings.huggingfaceEndpoint,
    cachePath: join(appDataFolder(), 'gguf-vram-cache.json'),
  })

  return {
    ...sampler,
    /** The firm that built the machine, or the one that the settings name. */
    detectOem: createOemDetection(),
    readLocalVramInputs: (model: string) => readLlamaCppVramInputs(modelFolder('ggufLLM') ?? '', model),
    readRemoteVramInputs: readRemoteLlamaCppVramInputs,
    /** The chat's screenshot tool captures by the same rules as the settings. */
    screenshots: createScreenCapture({
      windows: desktop.windows,
      programName: () => basename(findBrowser() ?? 'Chromium'),
    }),
    camera: {
      ...createCameraShortcut(desktop.shortcuts, (window) => typedSend(window, 'cameraCapture:shortcut', null)),
      oskirCamvaleRunning,
    },
    warn: (message: string) => log.warn(message, 'host-backend'),

    /** Once the window exists. Ends with the process. */
    startSampling(isWorking: IsWorking) {
      sampler.setComputeMetricsSink((snapshot) => events.tellWindow('computeMetricsUpdate', snapshot))
      sampler.startComputeMetricsSampler(isWorking)
    },
  }
}
