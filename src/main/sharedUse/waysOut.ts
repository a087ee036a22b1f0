/**
 * What leads out of the window: links, files and folders open in the programs of the computer's owner, and a dialog that
 * asks for a file or a place is half a file manager. In a kiosk they all stay shut.
 */
import type { ScreenshotWindowSource } from '../../common/types/hardware.ts'
import type {
  OpenDialogOptions,
  OpenDialogResult,
  SaveDialogOptions,
  SaveDialogResult,
} from '../../common/types/rows.ts'

export interface WaysOut {
  openExternal(url: string): void
  /** Answers the failure's text, empty when the file opened. */
  openFileWithSystem(path: string): Promise<string>
  openDirectory(path: string): Promise<void>
  revealFileInFolder(path: string): void
  showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogResult>
  showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogResult>
  /** A window with the page that a model reads, and all that it links to. */
  showWebBrowser(): Promise<unknown>
  /** Pictures of what else is open on the desktop. */
  listCaptureWindows(): Promise<ScreenshotWindowSource[]>
}

/** `isKiosk` is asked at each try; `explain` tells the visitor why nothing opens. */
export function closeInKiosk(ways: WaysOut, isKiosk: () => boolean, explain: () => void): WaysOut {
  const guard =
    <Args extends unknown[], Answer>(open: (...args: Args) => Answer, refusal: Answer) =>
    (...args: Args): Answer => {
      if (!isKiosk()) return open(...args)
      explain()
      return refusal
    }
  return {
    openExternal: guard(ways.openExternal, undefined),
    openFileWithSystem: guard(ways.openFileWithSystem, Promise.resolve('')),
    openDirectory: guard(ways.openDirectory, Promise.resolve()),
    revealFileInFolder: guard(ways.revealFileInFolder, undefined),
    showOpenDialog: guard(ways.showOpenDialog, Promise.resolve({ canceled: true, filePaths: [] })),
    showSaveDialog: guard(ways.showSaveDialog, Promise.resolve({ canceled: true })),
    showWebBrowser: guard(ways.showWebBrowser, Promise.resolve()),
    listCaptureWindows: guard(ways.listCaptureWindows, Promise.resolve([])),
  }
}
