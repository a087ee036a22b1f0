/** Screenshots of windows, and the shortcut of the camera dialog. */
import type { ScreenCapturePermission, ScreenshotWindow, ScreenshotWindowSource } from '../hardware.ts'
import { invoke, push, send, type IpcRow } from '../rows.ts'

/**
 * `satisfies` checks the rows without widening them, so each channel keeps its own argument and
 * result types. The permission settings row is a `send`: the window gets no answer to it.
 */
export const screenshotRows = {
  'screenshot:listWindows': invoke<[], ScreenshotWindowSource[]>(),
  /** Answers a PNG data URI. */
  'screenshot:captureWindow': invoke<[target: ScreenshotWindow], string>(),
  'screenshot:getPermissionStatus': invoke<[], ScreenCapturePermission>(),
  'screenshot:openPermissionSettings': send<[]>(),
} satisfies Record<string, IpcRow>

/**
 * The push carries null, so its arrival is the whole message.
 */
export const cameraCaptureRows = {
  'cameraCapture:isDirectRunning': invoke<[], boolean>(),
  'cameraCapture:registerShortcut': invoke<[], boolean>(),
  'cameraCapture:unregisterShortcut': invoke<[], void>(),
  'cameraCapture:shortcut': push<null>(),
} satisfies Record<string, IpcRow>
