/**
 * Pictures of other programs' windows: for the settings, where the user binds the screenshot tool to one window, and for the
 * tool itself. What a failure says is read by the user and by the model alike.
 */
import type {
  ScreenCapturePermission,
  ScreenshotWindow,
  ScreenshotWindowSource,
} from '../../../../common/types/hardware.ts'
import type { DesktopWindow, DesktopWindows, Size } from '../../../../shell/desktop.ts'
import { appLoggerInstance } from '../../../observability/appLogger.ts'
import { spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'

export interface ScreenCaptureOptions {
  windows: DesktopWindows
  platform?: NodeJS.Platform
  /** What macOS says about this program. */
  permission?(): ScreenCapturePermission['status']
  /** The program under which macOS lists a development run. */
  programName(): string
  /** Opens a page of the system's settings. */
  openSettings?(address: string): Promise<unknown>
}

const THUMBNAIL: Size = { width: 320, height: 200 }
/** Legible for a model that looks at pictures, and no larger. */
const LARGEST: Size = { width: 2560, height: 1600 }
/** Each holds its whole window in memory for a moment. */
const PICTURES_AT_ONCE = 4
const MAC_PERMISSION_PAGE = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'

export function createScreenCapture({
  windows,
  platform = process.platform,
  permission = () => 'unknown',
  programName,
  openSettings = openOnMac,
}: ScreenCaptureOptions) {
  const isMac = platform === 'darwin'
  const getScreenCaptureStatus = () => (isMac ? permission() : 'granted')

  const permissionMissing = () =>
    'Screen Recording permission is required to capture windows. On macOS, open System Settings → Privacy & Security → ' +
    `Screen Recording, enable Zembrix (in development: ${programName()}), then fully quit and restart the app — newly granted ` +
    'permission does not apply to the already-running process.'

  /** On macOS a capture mostly fails because the permission came while the application ran. */
  async function permitted<Answer>(capture: () => Promise<Answer>): Promise<Answer> {
    if (getScreenCaptureStatus() !== 'granted') throw new Error(permissionMissing())
    try {
      return await capture()
    } catch (error) {
      throw isMac ? new Error(permissionMissing(), { cause: error }) : error
    }
  }

  async function listCaptureWindows(): Promise<ScreenshotWindowSource[]> {
    const titled = (await permitted(windows.list)).filter(({ title }) => title.trim() !== '')
    const sources: ScreenshotWindowSource[] = []
    while (sources.length < titled.length) {
      const next = titled.slice(sources.length, sources.length + PICTURES_AT_ONCE)
      sources.push(
        ...(await Promise.all(
          next.map(async ({ id, title, program }) => ({
            id,
            name: title,
            program,
            thumbnailDataUrl: await permitted(() => pictureOf(id, THUMBNAIL)),
          })),
        )),
      )
    }
    return sources
  }

  async function captureWindow(target: ScreenshotWindow): Promise<string> {
    if (typeof target?.id !== 'string') throw new Error('captureWindow: invalid target window')
    const { id, name } = target
    const open = (await permitted(windows.list)).filter(({ program }) => program === (target.program ?? program))
    const source = open.find((window) => window.id === id) ?? open.find(({ title }) => title === name)
    if (!source)
      throw new Error(`Window "${name}" is no longer available. Ask the user to re-select the window to capture.`)
    const picture = await permitted(() => fullPictureOf(source))
    if (!picture) throw new Error(`Window "${name}" could not be captured (it may be minimized or hidden).`)
    return picture
  }

  async function fullPictureOf({ id }: DesktopWindow): Promise<string | null> {
    const screen = await windows.screenSize()
    return pictureOf(id, {
      width: Math.min(screen.width, LARGEST.width),
      height: Math.min(screen.height, LARGEST.height),
    })
  }

  async function pictureOf(id: string, size: Size): Promise<string | null> {
    const png = await windows.picture(id, size)
    return png && `data:image/png;base64,${Buffer.from(png).toString('base64')}`
  }

  return {
    getScreenCaptureStatus,
    listCaptureWindows,
    captureWindow,
    openScreenCaptureSettings(): void {
      if (isMac)
        openSettings(MAC_PERMISSION_PAGE).catch((error) =>
          appLoggerInstance.warn(`Could not open the settings: ${error}`, 'host-backend'),
        )
    },
  }
}

function openOnMac(address: string): Promise<unknown> {
  return spawnProcessAsync('open', [address])
}
