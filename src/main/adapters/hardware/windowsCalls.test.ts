import { describe, expect, test, vi } from 'vitest'
import { buildWindowsLibrary } from '../../../../tests/fakes/windows/library.ts'
import { findWindowsDocuments } from '../../../shell/win32/documentsFolder.ts'
import { createWindowsShortcuts } from '../../../shell/win32/globalShortcuts.ts'
import { loadKoffi } from '../../../shell/win32/libraries.ts'
import { createWindowsWindows } from '../../../shell/win32/windowCapture.ts'
import { createWindowsCounters } from './metrics/windowsCounters.ts'
import { loadWindowsGpuApi } from './metrics/windowsGpuApi.ts'

const library = buildWindowsLibrary()

describe.skipIf(!library)("calls into Windows' libraries, over a stand-in with the same functions", () => {
  const libraryPath = () => library!
  const heldObjects = () => {
    const { decode, load } = loadKoffi()
    return decode(load(library!).symbol('heldObjects', 'int32'), 'int32') as number
  }

  test('adapters and counters', () => {
    const log = { info: vi.fn(), warn: vi.fn() }
    const { collectWddmGpus, wddmLastError } = createWindowsCounters({
      loadApi: () => loadWindowsGpuApi(libraryPath),
      log,
    })
    collectWddmGpus()
    expect([wddmLastError(), log.warn.mock.calls]).toEqual([undefined, []])
    expect(collectWddmGpus()).toMatchObject([
      {
        name: 'Quorvin Q200',
        vendor: 'voridu',
        dedicatedTotalMiB: 12288,
        memUsedMiB: 100,
        sharedUsedMiB: 50,
        utilPct: 30.5,
      },
      { name: 'Built in', vendor: 'unknown', memTotalMiB: 16512 },
    ])
    expect(heldObjects()).toBe(0)
  })

  test('documents', () => {
    expect(findWindowsDocuments(libraryPath)).toBe('D:\\OneDrive\\Documents')
  })

  test('windows', async () => {
    const windows = createWindowsWindows(libraryPath)
    expect(await windows.list()).toEqual([
      { id: '1', title: 'Map', program: 'Notepad' },
      { id: '3', title: 'Small', program: 'Notepad' },
    ])
    expect(await windows.screenSize()).toEqual({ width: 1920, height: 1080 })
    const png = Buffer.from((await windows.picture('1', { width: 100, height: 100 }))!)
    expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([40, 20])
    expect([
      await windows.picture('3', { width: 9, height: 9 }),
      await windows.picture('4', { width: 9, height: 9 }),
    ]).toEqual([null, null])
    expect(heldObjects()).toBe(0)
  })

  test('shortcuts', async () => {
    const { register, release } = createWindowsShortcuts(libraryPath)
    const onPress = vi.fn()
    expect(await register('Alt+Shift+X', onPress)).toBe(false)
    expect(await register('Alt+Shift+C', onPress)).toBe(true)
    await expect.poll(() => onPress).toHaveBeenCalledOnce()
    expect(await register('Alt+Shift+C', onPress)).toBe(true)
    await release('Alt+Shift+C')
    await release('Alt+Shift+C')
  })
})
