/*
 * Checks when the store asks the host whether the phone is running as a webcam, by counting calls
 * under fake timers. Each test opens a fresh window whose maker and platform it chooses, then
 * acquires and releases the store as a viewer would.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import { useOskirPhoneWebcam } from './oskirPhoneWebcam.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const open = (vendor: 'oskir' | 'unknown', platform = 'win32') =>
  freshWindow({
    detectOem: () => ({ vendor, manufacturer: '', overridden: false }),
    getPlatform: () => platform,
    'cameraCapture:isDirectRunning': () => true,
  })

test('the phone is asked about while somebody shows it, and no longer', async () => {
  const host = open('oskir')
  const webcam = useOskirPhoneWebcam()
  webcam.acquire()
  webcam.acquire()
  // One question at once, then one at 3000 and one at 6000 ms: three, as the second viewer starts
  // no poll of its own.
  await vi.advanceTimersByTimeAsync(6000)
  webcam.release()
  expect([webcam.directActive, host.callsOf('cameraCapture:isDirectRunning').length]).toEqual([true, 3])
  webcam.release()
  await vi.advanceTimersByTimeAsync(9000)
  expect([webcam.directActive, host.callsOf('cameraCapture:isDirectRunning').length]).toEqual([false, 3])

  // Gone before the first answer.
  webcam.acquire()
  // The poll is still waiting here; finding no viewer afterwards, it must set no interval.
  webcam.release()
  await vi.advanceTimersByTimeAsync(9000)
  expect([webcam.directActive, vi.getTimerCount()]).toEqual([false, 0])
})

test.each([
  ['unknown', 'win32'],
  ['oskir', 'linux'],
] as const)('on a computer by %s with %s nobody asks', async (vendor, platform) => {
  const host = open(vendor, platform)
  useOskirPhoneWebcam().acquire()
  await vi.advanceTimersByTimeAsync(9000)
  expect(host.callsOf('cameraCapture:isDirectRunning')).toEqual([])
})
