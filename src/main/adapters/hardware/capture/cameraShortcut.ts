/** The keys that take a picture from anywhere while the camera dialog is open. Only the dialog that opened last has them. */
import type { GlobalShortcuts } from '../../../../shell/desktop.ts'
import type { ShellWindow } from '../../../../shell/types.ts'

const CAMERA_CAPTURE_ACCELERATOR = 'Alt+Shift+C'

export function createCameraShortcut(shortcuts: GlobalShortcuts, tell: (window: ShellWindow) => void) {
  return {
    /** Whether the operating system accepted the keys. */
    registerCameraCaptureShortcut: (window: ShellWindow) =>
      shortcuts.register(CAMERA_CAPTURE_ACCELERATOR, () => void (window.destroyed || tell(window))),
    unregisterCameraCaptureShortcut: () => shortcuts.release(CAMERA_CAPTURE_ACCELERATOR),
  }
}
