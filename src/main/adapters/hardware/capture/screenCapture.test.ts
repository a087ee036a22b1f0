/*
 * Runs the window capture against a fake desktop whose pictures are merely text naming the window
 * and the size asked for, so an expected data URL proves both which window was chosen and how
 * large it was requested. The cases cover listing, finding a window again, the wording of
 * failures, and the macOS permission.
 */
import { expect, test, vi } from 'vitest'
import type { DesktopWindows, Size } from '../../../../shell/desktop.ts'
import { createScreenCapture, type ScreenCaptureOptions } from './screenCapture.ts'

const png = (id: string, { width, height }: Size) => `data:image/png;base64,${btoa(`${id} ${width}x${height}`)}`

/**
 * The options are spread last, so a case can replace the windows or the platform. Windows 1 and 4
 * share a title and a program, 2 has a blank title, and 3 yields no picture.
 */
function desktop(screenSize: Size, options: Partial<ScreenCaptureOptions> = {}) {
  const windows: DesktopWindows = {
    list: async () => [
      { id: '1', title: 'Map', program: 'atlas' },
      { id: '2', title: '  ', program: 'atlas' },
      { id: '3', title: 'Hidden', program: 'atlas' },
      { id: '4', title: 'Map', program: 'atlas' },
    ],
    picture: async (id, { width, height }) => (id === '3' ? null : Buffer.from(`${id} ${width}x${height}`)),
    screenSize: async () => screenSize,
  }
  return createScreenCapture({ windows, platform: 'linux', programName: () => 'chromium', ...options })
}
const small = { width: 1920, height: 1080 }

test("windows with a title are offered, also those that can't be seen now", async () => {
  const thumbnail = { width: 320, height: 200 }
  expect(await desktop(small).listCaptureWindows()).toEqual([
    { id: '1', name: 'Map', program: 'atlas', thumbnailDataUrl: png('1', thumbnail) },
    { id: '3', name: 'Hidden', program: 'atlas', thumbnailDataUrl: null },
    { id: '4', name: 'Map', program: 'atlas', thumbnailDataUrl: png('4', thumbnail) },
  ])
})

// The id goes before the title: 4 is found although its name is out of date. The unknown id 99
// falls back to the first window titled "Map", which is 1. A 3840x2160 screen is cut per side to
// 2560x1600, while 1920x1080 stays as it is.
test.each<[string, Size, object, string]>([
  ['by its id', small, { id: '4', name: 'Old' }, png('4', small)],
  ['by its title after a restart', small, { id: '99', name: 'Map' }, png('1', small)],
  [
    'no larger than a model can use',
    { width: 3840, height: 2160 },
    { id: '1', name: 'Map' },
    png('1', { width: 2560, height: 1600 }),
  ],
])('a window is captured %s', async (_name, screen, target, picture) => {
  expect(await desktop(screen).captureWindow(target as never)).toBe(picture)
})

const needsPermission =
  /^Screen Recording permission is required.*enable Zembrix \(in development: chromium\), then fully quit/
/**
 * The listing fails before any picture is asked for. On Linux its own message comes through; on
 * macOS the permission text replaces it, even when the status is "granted".
 */
const broken: DesktopWindows = {
  list: () => Promise.reject(new Error('no display')),
  picture: vi.fn(),
  screenSize: vi.fn(),
}

// For "bank", both id and title match window 1, but windows of other programs are dropped first,
// so nothing is left to find.
test.each<[string, Partial<ScreenCaptureOptions>, unknown, string | RegExp]>([
  ['no target', {}, undefined, 'captureWindow: invalid target window'],
  ['a target without an id', {}, { name: 'Map' }, 'captureWindow: invalid target window'],
  [
    'a closed window',
    {},
    { id: '9', name: 'Gone' },
    'Window "Gone" is no longer available. Ask the user to re-select the window to capture.',
  ],
  [
    'the id and the title of another program by now',
    {},
    { id: '1', name: 'Map', program: 'bank' },
    'Window "Map" is no longer available. Ask the user to re-select the window to capture.',
  ],
  [
    'a minimised one',
    {},
    { id: '3', name: 'Hidden' },
    'Window "Hidden" could not be captured (it may be minimized or hidden).',
  ],
  ['a desktop that refuses', { windows: broken }, { id: '1', name: 'Map' }, 'no display'],
  [
    'macOS without permission',
    { platform: 'darwin', permission: () => 'denied' },
    { id: '1', name: 'Map' },
    needsPermission,
  ],
  [
    'macOS until a restart',
    { platform: 'darwin', permission: () => 'granted', windows: broken },
    { id: '1', name: 'Map' },
    needsPermission,
  ],
])('%s is told in words', async (_name, options, target, message) => {
  await expect(desktop(small, options).captureWindow(target as never)).rejects.toThrow(message)
})

test('only macOS has a permission, and a page for it', () => {
  const openSettings = vi.fn(async () => {})
  const [linux, mac] = [desktop(small, { openSettings }), desktop(small, { openSettings, platform: 'darwin' })]
  linux.openScreenCaptureSettings()
  // The empty call list shows that Linux opened nothing, so this must be checked before the macOS
  // call below.
  expect([linux.getScreenCaptureStatus(), mac.getScreenCaptureStatus(), openSettings.mock.calls]).toEqual([
    'granted',
    'unknown',
    [],
  ])
  mac.openScreenCaptureSettings()
  expect(openSettings).toHaveBeenCalledWith(
    'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture',
  )
})
