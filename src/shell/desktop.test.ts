/*
 * Checks the access to other programs' windows and keys against an X server that the test starts
 * for itself, and the refusal where there is none to use. DISPLAY has to be set before openDesktop
 * is called, since that call picks the implementation from the environment. Pictures are judged by
 * unpacking the PNG and comparing single pixels.
 */
import { inflateSync } from 'node:zlib'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { hasXServer, startXServer } from '../../tests/fakes/xServer.ts'
import { openDesktop } from './desktop.ts'

afterEach(() => void vi.unstubAllEnvs())

const [SHIFT, ALT, CAPS_LOCK, C] = [0xffe1, 0xffe9, 0xffe5, 0x63]

/** Size, and the colours at places given as parts of it. */
function lookAt(png: Uint8Array | null, ...places: [number, number][]) {
  const file = Buffer.from(png!)
  const [width, height] = [file.readUInt32BE(16), file.readUInt32BE(20)]
  const data = file.indexOf('IDAT')
  // A chunk's length stands in the four bytes before its name. Only the first IDAT is unpacked, so
  // the picture has to fit in one.
  const rows = inflateSync(file.subarray(data + 4, data + 4 + file.readUInt32BE(data - 4)))
  const colours = places.map(([x, y]) => {
    // Each row starts with a filter byte, then has three bytes a pixel. At 400x200, [0.1, 0.1] is
    // row 20, column 40: 20 * 1201 + 1 + 120 = 24141. The bytes are read as they stand, which
    // needs rows without a filter.
    const at = Math.floor(y * height) * (width * 3 + 1) + 1 + Math.floor(x * width) * 3
    return rows.subarray(at, at + 3).toString('hex')
  })
  return [`${width}x${height}`, ...colours]
}

describe.skipIf(!hasXServer)('on an X desktop', () => {
  test('windows are listed by title and captured whole, whatever covers them', async () => {
    const screen = await startXServer()
    const lower = await screen.open({ title: 'Löwer', colour: 0x0040ff, x: 0, y: 0, width: 400, height: 200 })
    await screen.open({ title: 'Upper', colour: 0xff8000, x: 100, y: 50, width: 400, height: 200 })
    await screen.open({ colour: 0, x: 0, y: 0, width: 10, height: 10 })
    vi.stubEnv('DISPLAY', screen.display)
    const { windows } = openDesktop('linux')

    expect(await windows.screenSize()).toEqual({ width: 800, height: 600 })
    expect((await windows.list()).map(({ title }) => title)).toEqual(['Löwer', 'Upper', ''])
    const whole = await windows.picture(String(lower), { width: 2560, height: 1600 })
    // The second place is pixel 360, 180, which lies under the upper window. The size stays
    // 400x200, as a picture is never enlarged to fit.
    expect(lookAt(whole, [0.1, 0.1], [0.9, 0.9])).toEqual(['400x200', '0040ff', '0040ff'])
    // The height decides: 50 / 200 is less than 320 / 400, so both sides shrink to a quarter.
    expect(lookAt(await windows.picture(String(lower), { width: 320, height: 50 }), [0.5, 0.5])).toEqual([
      '100x50',
      '0040ff',
    ])

    const interrupted = windows.picture(String(lower), { width: 9, height: 9 })
    // By the time that another program has the list, the picture is under way.
    await windows.list()
    await screen.hide(lower)
    // Null in three cases: hidden while the picture was being taken, hidden before it was asked
    // for, and an id that belongs to no window.
    expect([
      await interrupted,
      await windows.picture(String(lower), { width: 9, height: 9 }),
      await windows.picture('12345', { width: 9, height: 9 }),
    ]).toEqual([null, null, null])
  })

  test('a shortcut works everywhere, for one program at a time', async () => {
    const screen = await startXServer()
    vi.stubEnv('DISPLAY', screen.display)
    // Each call has shortcuts of its own, so the two stand for two programs that compete for the
    // same keys.
    const [mine, other] = [1, 2].map(() => openDesktop('linux').shortcuts)
    const [onPress, onOther, onLater] = [vi.fn(), vi.fn(), vi.fn()]
    expect(await mine!.register('Alt+Shift+C', onPress)).toBe(true)
    expect(await other!.register('Alt+Shift+C', onOther)).toBe(false)

    await screen.press(ALT, C)
    await screen.press(ALT, SHIFT, C)
    await screen.press(CAPS_LOCK)
    await screen.press(ALT, SHIFT, C)
    // Two of the three presses count: the first lacks Shift, and the last must work although Caps
    // Lock was pressed before it.
    await expect.poll(() => onPress).toHaveBeenCalledTimes(2)

    // The same program may register its keys again; the new callback replaces the old one, whose
    // count stays at 2.
    expect(await mine!.register('Alt+Shift+C', onLater)).toBe(true)
    await screen.press(ALT, SHIFT, C)
    await expect.poll(() => onLater).toHaveBeenCalledOnce()
    await mine!.release('Alt+Shift+C')
    await mine!.release('Alt+Shift+C')
    // Asked until it succeeds, so the test doesn't rely on the server having freed the keys the
    // moment release resolves.
    await expect.poll(() => other!.register('Alt+Shift+C', onOther)).toBe(true)
    await other!.release('Alt+Shift+C')
    expect([onPress.mock.calls.length, onOther.mock.calls.length]).toEqual([2, 0])
  })
})

test.each<[string, NodeJS.Platform, string | undefined, string | undefined]>([
  ['Wayland alone', 'linux', undefined, 'wayland-0'],
  ['no display', 'linux', undefined, undefined],
  ['another system', 'darwin', ':0', undefined],
])('%s refuses both, and says so', async (_name, platform, display, wayland) => {
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', wayland)
  const { shortcuts, windows } = openDesktop(platform)
  expect(await shortcuts.register('Alt+Shift+C', () => {})).toBe(false)
  await expect(windows.list()).rejects.toThrow(
    "This desktop doesn't let Zembrix capture the windows of other programs.",
  )
})
