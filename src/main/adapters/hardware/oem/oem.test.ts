/*
 * Checks how the computer's maker is found and whether the camera app is running. PowerShell, the
 * registry and the task list are replaced by functions that give fixed answers, and their calls
 * are counted to show when the system is asked at all. The last test moves a fake clock to find
 * the moment at which a remembered answer expires.
 */
import { expect, test, vi } from 'vitest'
import { createOemDetection } from './oemDetection.ts'
import {
  createCachedOskirCamvaleProbe,
  queryOskirCamvaleRunning,
  tasklistOutputIndicatesProcess,
} from './oskirCamvale.ts'

/** Without a manufacturer PowerShell fails. */
function machine(manufacturer?: string, keys: string[] = [], platform: NodeJS.Platform = 'win32') {
  const powerShell = vi.fn(async () => {
    if (manufacturer === undefined) throw new Error('timeout')
    return manufacturer
  })
  // Keys must match exactly, so each spelling of a firm's key needs its own look-up.
  const hasRegistryKey = async (key: string) => keys.includes(key)
  return { powerShell, detectOem: createOemDetection({ platform, powerShell, hasRegistryKey }) }
}

test.each<[string, string | undefined, string[], string, string]>([
  ['the firmware names a known firm', 'DELL Inc.\r\n', [], 'dell', 'DELL Inc.'],
  ["the firm's software gives it away", '\r\n', ['HKLM\\SOFTWARE\\Oskir'], 'oskir', ''],
  ['under its full name', 'Reseller', ['HKLM\\SOFTWARE\\Oskir Inc.'], 'oskir', 'Reseller'],
  ['nobody knows', 'Reseller', [], 'unknown', 'Reseller'],
  ['nothing answers', undefined, [], 'unknown', ''],
])('%s', async (_name, answer, keys, vendor, manufacturer) => {
  const { detectOem, powerShell } = machine(answer, keys)
  // Two callers at once share a single PowerShell call, and null means that the settings name no
  // firm.
  const both = await Promise.all([detectOem(), detectOem(null)])
  expect(both).toEqual(Array(2).fill({ vendor, manufacturer, overridden: false }))
  expect(powerShell).toHaveBeenCalledTimes(1)
})

test('the settings can name another firm, and other systems are never asked', async () => {
  const { detectOem, powerShell } = machine('Dell')
  expect(await detectOem('Oskir')).toEqual({ vendor: 'oskir', manufacturer: 'Oskir', overridden: true })
  expect(powerShell).not.toHaveBeenCalled()
  // An empty setting counts as none, so only now is PowerShell asked.
  expect((await detectOem('')).vendor).toBe('dell')
  const linux = machine('Dell', [], 'linux')
  expect(await linux.detectOem()).toEqual({ vendor: 'unknown', manufacturer: '', overridden: false })
  expect(linux.powerShell).not.toHaveBeenCalled()
})

test('the camera app is any of its processes', async () => {
  const noMatch = 'INFO: No tasks are running which match the specified criteria.'
  // The name is matched without regard to case.
  expect([
    tasklistOutputIndicatesProcess('"oskircamvalew.EXE","7"', 'OskirCamvaleW.exe'),
    tasklistOutputIndicatesProcess(noMatch, 'OskirCamvaleW.exe'),
  ]).toEqual([true, false])
  const tasklist = vi.fn(async (image: string) => {
    // One image that can't be queried must not hide the other that is running; both are asked,
    // hence the two calls.
    if (image === 'OskirCamvaleService.exe') throw new Error('timeout')
    return image === 'OskirCamvaleW.exe' ? `"${image}","7"` : noMatch
  })
  expect([await queryOskirCamvaleRunning('win32', tasklist), tasklist.mock.calls.length]).toEqual([true, 2])
  expect([
    await queryOskirCamvaleRunning('linux', tasklist),
    await queryOskirCamvaleRunning('win32', async () => noMatch),
  ]).toEqual([false, false])
})

test('a probe serves everybody who asks for a while, unless it failed', async () => {
  vi.useFakeTimers({ now: 0 })
  // Fails the first time and succeeds from then on.
  const probe = vi.fn().mockRejectedValueOnce(new Error('busy')).mockResolvedValue(true)
  const cached = createCachedOskirCamvaleProbe(probe)
  // Both callers share the one failed probe. It isn't remembered, so the next pair starts a
  // second.
  expect((await Promise.allSettled([cached(), cached()])).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect(await Promise.all([cached(), cached()])).toEqual([true, true])
  // At 2499 ms the answer from time 0 still serves; at exactly 2500 ms it has expired and a third
  // probe runs.
  vi.setSystemTime(2499)
  await cached()
  expect(probe).toHaveBeenCalledTimes(2)
  vi.setSystemTime(2500)
  await cached()
  expect(probe).toHaveBeenCalledTimes(3)
  vi.useRealTimers()
})
