/** What the hardware probes find in the machine: GPUs, the firm that built it, and windows that can be captured. */

/** Preferred in this order. */
export const deviceCategories = ['dgpu', 'igpu', 'npu', 'cpu', 'unknown'] as const
export type DeviceCategory = (typeof deviceCategories)[number]

export interface GpuHardwareDevice {
  /** The probe's id of the card; its prefix tells which probe found it. */
  device: string
  name: string
  /** PCI device id ("0x" and four hexadecimal digits) of the maker's cards; null for all others. */
  gpuDeviceId: string | null
  /** Normalised; absent where the probe has none. */
  uuid?: string | null
}

export type ClassifiedGpuHardwareDevice = GpuHardwareDevice & { category: DeviceCategory }

export interface OemInfo {
  /** Lower-case vendor id, "unknown" when nothing identifiable was found. */
  vendor: string
  manufacturer: string
  /** The vendor comes from the settings, not from the hardware. */
  overridden: boolean
}

export interface ScreenshotWindow {
  /** The capture facility's id; it does not survive a restart, which is why the title is kept too. */
  id: string
  name: string
  /** Another program may have a window under the same id or title by now, and its pictures would go to a model. */
  program?: string
}

export type ScreenshotWindowSource = ScreenshotWindow & { thumbnailDataUrl: string | null }

export interface ScreenCapturePermission {
  platform: string
  status: 'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown'
}
