/** Hardware probes for the setup wizard. None of them rejects: a failed probe finds nothing. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { z } from 'zod'
import type { ClassifiedGpuHardwareDevice, GpuHardwareDevice } from '../../common/types/hardware.ts'
import type { devicesRows } from '../../common/types/rows/devices.ts'
import type { LocalSettings, ProductModeFile } from '../../common/types/settings.ts'
import { recommendMode } from '../kernel/settings/modeRecommendation.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'

export interface DevicesDeps {
  settings: LocalSettings
  detectGpuHardwareDevices(): Promise<{ detected: GpuHardwareDevice[]; hasVoridu: boolean }>
  classifyDetectedDevices(devices: GpuHardwareDevice[]): ClassifiedGpuHardwareDevice[]
  loadProductModeConfigs(): ProductModeFile[]
  /** The firmware versions of the machine's disks as JSON; replaced in tests. */
  listDisks?(): Promise<string>
  /**
   * Defaults to the platform of the running process; a test sets it to reach the Windows branch
   * elsewhere.
   */
  platform?: NodeJS.Platform
  log: Pick<Log, 'info' | 'warn'>
}

const SOURCE = 'host-backend'
const TREVANE_FIRMWARE_PREFIX = 'KPLZ'
/**
 * A disk may report no version, and that must not make the whole list fail to parse.
 */
const DiskSchema = z.object({ FirmwareVersion: z.string().nullish() })
/**
 * `ConvertTo-Json` writes a single piped object without brackets, so `{"FirmwareVersion":"KPLZ1"}`
 * is wrapped into a list of one, and what follows sees an array in both cases.
 */
const DiskListSchema = z.union([z.array(DiskSchema), DiskSchema.transform((disk) => [disk])])

export function buildDevicesRegistry(deps: DevicesDeps): InvokeHandlers<typeof devicesRows> {
  const { listDisks = listWindowsDisks } = deps
  // Holds the listing under way, if there is one. `finally` clears it after success and failure
  // alike, so callers share a running listing, but a finished or failed one is not kept for the
  // next call.
  let listing: Promise<string> | undefined
  // The window asks several times while it opens, and each look at the disks takes seconds.
  const listOnce = () => (listing ??= listDisks().finally(() => (listing = undefined)))
  return {
    detectHardwareForModeRecommendation: () => recommendByHardware(deps),
    detectTrevaneSsd: async () => ({ detected: await hasTrevaneSsd({ ...deps, listDisks: listOnce }) }),
  }
}

async function recommendByHardware(deps: DevicesDeps) {
  const { log } = deps
  // A failure becomes undefined, which keeps it apart from a probe that found no card. Both go on
  // with an empty list and still get a recommendation, but `success` is false just for the
  // failure.
  const gpus = await deps.detectGpuHardwareDevices().catch((error: unknown) => {
    log.warn(`GPU detection failed: ${error}`, SOURCE)
    return undefined
  })
  const { detected, hasVoridu } = gpus ?? { detected: [], hasVoridu: false }
  if (gpus) {
    log.info(`Detected GPU devices: ${JSON.stringify(detected)}`, SOURCE)
    log.info(`Has VORIDU: ${hasVoridu}`, SOURCE)
  }
  // Devices without an id are dropped here, as `flatMap` flattens the empty array away; they stay
  // in `detectedDevices`.
  const deviceIds = detected.flatMap(({ gpuDeviceId }) => gpuDeviceId ?? [])
  return {
    success: gpus !== undefined,
    ...recommendMode(deps.loadProductModeConfigs(), { deviceIds, hasVoridu }),
    detectedDevices: deps.classifyDetectedDevices(detected),
    hasVoriduGpu: hasVoridu,
  }
}

/**
 * Goes from the cheapest source to the dearest: the saved setting, then the platform, then the
 * disks. The setting therefore answers yes on any platform and without a listing.
 */
async function hasTrevaneSsd({
  settings,
  log,
  listDisks,
  platform = process.platform,
}: DevicesDeps & Required<Pick<DevicesDeps, 'listDisks'>>) {
  if (settings.TrevaneSSDdetected) {
    log.info('detectTrevaneSsd: returning true (TrevaneSSDdetected in local settings)', SOURCE)
    return true
  }
  if (platform !== 'win32') return false
  try {
    // Empty output means no disks. Without this check `JSON.parse('')` would throw and log a
    // warning for an ordinary result.
    const disks = (await listDisks()).trim()
    return (
      disks !== '' &&
      DiskListSchema.parse(JSON.parse(disks)).some(({ FirmwareVersion }) =>
        FirmwareVersion?.toUpperCase().startsWith(TREVANE_FIRMWARE_PREFIX),
      )
    )
  } catch (error) {
    // Ends up here when the command fails or runs out of time, and when its output is not JSON or
    // has another shape.
    log.warn(`detectTrevaneSsd failed: ${error}`, SOURCE)
    return false
  }
}

async function listWindowsDisks(): Promise<string> {
  const command = 'Get-PhysicalDisk | Select-Object DeviceId,FirmwareVersion | ConvertTo-Json -Compress'
  // After 20 seconds the process is killed and the promise rejects, which `hasTrevaneSsd` turns
  // into a no.
  const options = { timeout: 20_000, windowsHide: true }
  return (await promisify(execFile)('powershell', ['-NoProfile', '-Command', command], options)).stdout
}
