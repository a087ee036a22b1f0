import { expect, test, vi } from 'vitest'
import { createOemDetection } from './oemDetection.ts'
import {
  createCachedOskirCamvaleProbe,
  queryOskirCamvaleRunning,
  tasklistOutputIndicatesProcess,
} from './oskirCamvale.ts'

/** PowerShell as recorded: what it answers to commands that hold a word; anything else fails. */
function machine(answers: Record<string, string>, platform: NodeJS.Platform = 'win32') {
  const powerShell = vi.fn(async (command: string) => {
    const answer = Object.entries(answers).find(([word]) => command.includes(word))?.[1]
    if (answer === undefined) throw new Error('timeout')
    return answer
  })
  return { powerShell, detectOem: createOemDetection({ platform, powerShell }) }
}

test.each<[string, Record<string, string>, string, string, number]>([
  ['the firmware names a known firm', { Manufacturer: 'DELL Inc.\r\n' }, 'dell', 'DELL Inc.', 1],
  [
    "the firm's software gives it away",
    { Manufacturer: '\r\n', "'HKLM:\\SOFTWARE\\Oskir'": 'True\r\n' },
    'oskir',
    '',
    2,
  ],
  ['under its full name', { Manufacturer: 'Reseller', 'Oskir Inc': 'True', Oskir: 'False' }, 'oskir', 'Reseller', 3],
  ['nobody knows', { Manufacturer: 'Reseller', Oskir: 'False' }, 'unknown', 'Reseller', 3],
  ['nothing answers', {}, 'unknown', '', 3],
])('%s', async (_name, answers, vendor, manufacturer, commands) => {
  const { detectOem, powerShell } = machine(answers)
  const both = await Promise.all([detectOem(), detectOem(null)])
  expect(both).toEqual(Array(2).fill({ vendor, manufacturer, overridden: false }))
  expect(powerShell).toHaveBeenCalledTimes(commands)
})

test('the settings can name another firm, and other systems are never asked', async () => {
  const { detectOem, powerShell } = machine({ Manufacturer: 'Dell' })
  expect(await detectOem('Oskir')).toEqual({ vendor: 'oskir', manufacturer: 'Oskir', overridden: true })
  expect(powerShell).not.toHaveBeenCalled()
  expect((await detectOem('')).vendor).toBe('dell')
  const linux = machine({}, 'linux')
  expect(await linux.detectOem()).toEqual({ vendor: 'unknown', manufacturer: '', overridden: false })
  expect(linux.powerShell).not.toHaveBeenCalled()
})

test('the camera app is any of its processes', async () => {
  const noMatch = 'INFO: No tasks are running which match the specified criteria.'
  expect([
    tasklistOutputIndicatesProcess('"oskircamvalew.EXE","7"', 'OskirCamvaleW.exe'),
    tasklistOutputIndicatesProcess(noMatch, 'OskirCamvaleW.exe'),
  ]).toEqual([true, false])
  const tasklist = vi.fn(async (image: string) => {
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
  const probe = vi.fn().mockRejectedValueOnce(new Error('busy')).mockResolvedValue(true)
  const cached = createCachedOskirCamvaleProbe(probe)
  expect((await Promise.allSettled([cached(), cached()])).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect(await Promise.all([cached(), cached()])).toEqual([true, true])
  vi.setSystemTime(2499)
  await cached()
  expect(probe).toHaveBeenCalledTimes(2)
  vi.setSystemTime(2500)
  await cached()
  expect(probe).toHaveBeenCalledTimes(3)
  vi.useRealTimers()
})
