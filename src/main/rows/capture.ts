/** Pictures of other programs' windows, and what the camera dialog asks of the system. */
import type { ScreenCapturePermission, ScreenshotWindow, ScreenshotWindowSource } from '../../common/types/hardware.ts'
import type { screenshotRows, cameraCaptureRows } from '../../common/types/rows/capture.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { ShellWindow } from '../../shell/types.ts'
import type { Hardware } from '../adapters/hardware/hardware.ts'
import type { InvokeHandlers, SendHandlers } from '../kernel/wire/ipc.ts'

/**
 * Serves both builders below: three members answer invoke rows, and opening the settings is a send
 * row.
 */
export interface ScreenshotDeps {
  getScreenCaptureStatus(): ScreenCapturePermission['status']
  openScreenCaptureSettings(): void
  listCaptureWindows(): Promise<ScreenshotWindowSource[]>
  captureWindow(target: ScreenshotWindow): Promise<string>
}

/** Failed captures reject: their messages are written for the user. */
export function buildScreenshotRegistry(deps: ScreenshotDeps): InvokeHandlers<typeof screenshotRows> {
  // The status goes out together with the platform, so the window can read the one in the light of
  // the other.
  return {
    'screenshot:getPermissionStatus': () => ({ platform: process.platform, status: deps.getScreenCaptureStatus() }),
    'screenshot:listWindows': () => deps.listCaptureWindows(),
    'screenshot:captureWindow': (_context, target) => deps.captureWindow(target),
  }
}

/**
 * Nothing is answered to the window, which can learn of a changed permission only by asking for
 * the status again.
 */
export function buildScreenshotSendRegistry(deps: ScreenshotDeps): SendHandlers<typeof screenshotRows> {
  return { 'screenshot:openPermissionSettings': () => deps.openScreenCaptureSettings() }
}

export interface CameraCaptureDeps
  extends Pick<Hardware, 'detectOem'>, Pick<Hardware['camera'], 'oskirCamvaleRunning'> {
  /** The machine's settings as they are now, changed in place. */
  settings: Pick<LocalSettings, 'oemVendorOverride'>
  /**
   * The window passed here is the sender of the request, so the shortcut is registered for
   * whichever window asked.
   */
  registerCameraCaptureShortcut(window: ShellWindow): Promise<boolean>
  unregisterCameraCaptureShortcut(): Promise<void>
  warn(message: string): void
}

/** None of these rows rejects. */
export function buildCameraCaptureRegistry(deps: CameraCaptureDeps): InvokeHandlers<typeof cameraCaptureRows> {
  return {
    async 'cameraCapture:isDirectRunning'() {
      try {
        // The override is read from the settings at each call. Copying it when the registry is
        // built would miss later changes, as the object is changed in place.
        const { vendor } = await deps.detectOem(deps.settings.oemVendorOverride)
        // The camera service is asked about only on a machine of this vendor; any other gets false
        // at once. The await must stay inside the try, or a rejection would pass the catch by.
        return vendor === 'oskir' && (await deps.oskirCamvaleRunning())
      } catch (error) {
        deps.warn(`Unable to inspect Oskir camera services: ${error}`)
        // Failing to find out counts as not running, and the warning above is the only trace of
        // it.
        return false
      }
    },
    'cameraCapture:registerShortcut': ({ sender }) => deps.registerCameraCaptureShortcut(sender),
    'cameraCapture:unregisterShortcut': () => deps.unregisterCameraCaptureShortcut(),
  }
}
