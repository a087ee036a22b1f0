/** The window's size and zoom, the operating system's dialogs, and what the window does with pictures and links. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { windowRows } from '../../common/types/rows/window.ts'
import type { Dialogs } from '../../shell/system/dialogs.ts'
import type { RequestContext, ShellWindow, WindowOptions } from '../../shell/types.ts'
import { getAssetPathFromUrl, type AssetFolders } from '../kernel/files/assetPath.ts'
import { documentsFolder } from '../kernel/files/documentsFolder.ts'
import { atomicWrite } from '../kernel/files/jsonFiles.ts'
import { giveBackFreedMemory } from '../kernel/lifecycle/freedMemory.ts'
import { userTexts } from '../kernel/userTexts.ts'
import type { InvokeHandlers, SendHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'

interface WindowDeps {
  dialogs: Pick<Dialogs, 'showOpenDialog' | 'showSaveDialog' | 'showMessageBox'>
  log: Pick<Log, 'info' | 'error'>
}

export interface WindowSendDeps extends AssetFolders {
  /**
   * Without a window the handlers that use it do nothing, and log nothing.
   */
  getWin(): ShellWindow | undefined
  dialogs: Pick<Dialogs, 'showSaveDialog'>
  /** Opens an image viewer, without the bridge, and loads the address in it. */
  createWindow(options: WindowOptions): Promise<ShellWindow>
  /**
   * The upper limit for the size of an image window.
   */
  workArea(): Promise<{ width: number; height: number }>
  openExternal(url: string): void
  openFileWithSystem(path: string): void
  revealFileInFolder(path: string): void
  startFileDrag(path: string): void
  /** The shipped pictures. */
  externalRes: string
  log: Pick<Log, 'info' | 'error'>
}

const SOURCE = 'host-backend'
/** One step makes everything a fifth larger or smaller. */
const ZOOM_STEP = 1.2
/**
 * Counts in both directions: 1.2 to the power of 8 is about 4.3 times the normal size, and to the
 * power of -8 about 0.23.
 */
const MAX_ZOOM_STEPS = 8

export function buildWindowRegistry({ dialogs, log }: WindowDeps): InvokeHandlers<typeof windowRows> {
  // Held weakly, so a count doesn't keep its window in memory. A window without an entry stands at
  // step 0, the normal size.
  const zoomSteps = new WeakMap<ShellWindow, number>()

  async function zoom({ sender }: RequestContext, by: number) {
    if (sender.destroyed) return
    // Limited before it is stored, so steps past the end don't pile up: at 8 another step in stays
    // at 8, and the next step out gives 7 at once.
    const steps = Math.min(MAX_ZOOM_STEPS, Math.max(-MAX_ZOOM_STEPS, (zoomSteps.get(sender) ?? 0) + by))
    zoomSteps.set(sender, steps)
    // Worked out from the count each time, never from the last factor, so rounding can't add up.
    await sender.setZoom(ZOOM_STEP ** steps)
  }

  return {
    // Fixed numbers, whatever size the window really has.
    getWinSize: () => ({ width: 820, height: 128, maxChatContentHeight: 0 }),
    async setWinSize({ sender }, width, height) {
      const bounds = await sender.getBounds()
      if (bounds.width === width && bounds.height === height) return
      // The bottom edge stays where it is.
      await sender.setBounds({ x: bounds.x, y: bounds.y + bounds.height - height, width, height })
    },
    zoomIn: (context) => zoom(context, 1),
    zoomOut: (context) => zoom(context, -1),
    showOpenDialog: (_context, options) => dialogs.showOpenDialog(options),
    async showSaveDialog(_context, options) {
      try {
        // The `await` is needed: without it a rejected dialog would pass by the `catch` and reach
        // the window.
        return await dialogs.showSaveDialog(options)
      } catch (error) {
        log.error(ownProperties(error), SOURCE)
        return undefined
      }
    },
    showMessageBox: (_context, options) => dialogs.showMessageBox(options),
  }
}

/**
 * Commands to the window itself go to the one `getWin` names, not to the sender. Only saving a
 * picture uses the sender, as the parent of its dialog.
 */
export function buildWindowSendRegistry(deps: WindowSendDeps): SendHandlers<typeof windowRows> {
  const { getWin, log } = deps
  // `use` gets a path on this machine, never the address. An address without a path behind it ends
  // here, and `use` isn't called.
  const withFile = (url: string, use: (path: string) => void) => {
    const path = getAssetPathFromUrl(url, deps)
    if (path) use(path)
  }
  /** Nobody waits for what a send starts, so its failure goes to the log. */
  const inBackground = (what: string, work: Promise<unknown> | undefined) => {
    // There is no promise when there was no window to ask.
    work?.catch((error: unknown) => log.error(`${what}: ${ownProperties(error)}`, SOURCE))
  }

  return {
    ondragstart: (_context, url) => withFile(url, deps.startFileDrag),
    openDevTools: () => inBackground('Developer tools error', getWin()?.openDeveloperTools()),
    leftAlone() {
      // Both start without waiting for each other, so a window that can't release its memory
      // doesn't hold up the second.
      inBackground('Memory was not released', getWin()?.releaseMemory())
      inBackground('Freed memory was not given back', giveBackFreedMemory())
    },
    openUrl(_context, url) {
      if (['http:', 'https:'].includes(URL.parse(url)?.protocol ?? '')) deps.openExternal(url)
    },
    miniWindow: () => inBackground('Minimise error', getWin()?.minimize()),
    saveImage: ({ sender }, url) => inBackground('Download and save error', saveImage(deps, sender, url)),
    openImageWin: (_context, url, title, width, height) =>
      inBackground('Image window error', openImageWindow(deps, url, { title, width, height })),
    openImageWithSystem: (_context, url) => withFile(url, deps.openFileWithSystem),
    openImageInFolder: (_context, url) => withFile(url, deps.revealFileInFolder),
    setFullScreen: (_context, enable) => inBackground('Full screen error', getWin()?.setFullScreen(enable)),
  }
}

async function saveImage(deps: WindowSendDeps, sender: ShellWindow, url: string) {
  if (sender.destroyed) return
  const { canceled, filePath } = await deps.dialogs.showSaveDialog({
    title: (await userTexts())('saveImage'),
    defaultPath: join(documentsFolder(), 'example.png'),
    filters: [{ name: 'AIGC-Gennerate.png', extensions: ['png'] }],
  })
  // Closing the dialog is a choice and not a failure, so nothing is logged.
  if (canceled || !filePath) return
  // The picture is read completely before the write begins. A failed download throws while the
  // target is still untouched.
  await atomicWrite(filePath, await readImage(url, deps))
  deps.log.info(`File downloaded and saved: ${filePath}`, SOURCE)
}

/**
 * Reads the application's own media addresses from disk and fetches everything else. Either way
 * the whole picture is in memory before it is returned.
 */
async function readImage(url: string, folders: AssetFolders): Promise<Uint8Array> {
  if (url.startsWith('zmbx-media://')) {
    const path = folders.getLocalPathFromZmbxMediaUrl(url)
    if (!path) throw new Error(`No file behind ${url}`)
    return readFile(path)
  }
  const response = await fetch(url)
  // `fetch` also resolves for a 404, and its error page would otherwise be saved as the picture.
  if (!response.ok) throw new Error(`${response.status} ${response.statusText}`)
  return new Uint8Array(await response.arrayBuffer())
}

/** The picture with room for a frame and a title bar, as far as the screen goes. */
async function openImageWindow(
  deps: WindowSendDeps,
  url: string,
  image: { title: string; width: number; height: number },
) {
  // Asked first, because it caps the size: on 1920 by 1040 a picture of 800 by 600 gets 832 by
  // 648, and one of 5000 by 4000 gets the full area.
  const screen = await deps.workArea()
  const window = await deps.createWindow({
    title: image.title,
    width: Math.min(image.width + 32, screen.width),
    height: Math.min(image.height + 48, screen.height),
    frame: true,
    bridge: false,
    icon: join(deps.externalRes, 'app-ico.svg'),
  })
  await window.load(url)
}

/** The error with its message and stack, which JSON leaves out by itself. */
function ownProperties(error: unknown): string {
  // The list of names also filters nested objects, so a nested one shows just the keys that the
  // outer error has too. A thrown value that is no object is written as it is.
  return JSON.stringify(error, error instanceof Object ? Object.getOwnPropertyNames(error) : undefined, 2)
}
