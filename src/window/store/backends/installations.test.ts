/*
 * Installs through the backend services store while the test plays the main process, which answers
 * the request on one side and pushes progress records on another. The last record ends a run;
 * without one, a timer does so 2000 ms after the request has settled, so the clock is fake from
 * the start. The tests cover both ends, a stop by the user before and after the request goes out,
 * and which error is shown afterwards.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SetupProgress } from '../../../common/types/services.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers, FakeHostApi } from '../../testing/hostApi.ts'
import { service } from '../../testing/services.ts'
import { useBackendServices } from '../backendServices.ts'

const NAME = 'llamacpp-backend'
let host: FakeHostApi
let backends: ReturnType<typeof useBackendServices>

beforeEach(() => {
  vi.useFakeTimers()
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

/**
 * The plain answers let the requests of an installation succeed, but no progress record comes
 * unless a test pushes it. A test's own answers are spread last and so replace them.
 */
async function open(answers: Answers = {}) {
  host = freshWindow({
    stopService: () => 'stopped',
    setUpService: () => undefined,
    detectDevices: () => undefined,
    ...answers,
  })
  backends = useBackendServices()
  await flushPromises()
}

const step = (status: SetupProgress['status'], more: Partial<SetupProgress> = {}): SetupProgress => ({
  serviceName: NAME,
  step: 'download',
  status,
  debugMessage: '',
  ...more,
})

test('who asks twice gets one installation, which may tell its end after its request was answered', async () => {
  await open({ resolveBackendVersion: () => ({ version: 'b2' }) })
  const results = Promise.all([
    backends.setUpService(NAME, { version: 'b1', releaseTag: 'x' }),
    backends.setUpService(NAME),
  ])
  await flushPromises()
  host.push('serviceSetUpProgress', step('executing'))
  expect(backends.latestSetupProgress.get(NAME)).toEqual(step('executing'))
  await vi.advanceTimersByTimeAsync(500)
  host.push('serviceSetUpProgress', step('success'))
  const [first, second] = await results
  // Goes past the grace timer, which must find its collector gone. The result holds the same logs
  // array, so a failed record added late would show as a third entry.
  await vi.advanceTimersByTimeAsync(5000)

  expect(first).toEqual({
    success: true,
    logs: [step('executing'), step('success')],
    errorDetails: null,
    stopped: false,
  })
  expect(second).toBe(first)
  expect([host.callsOf('setUpService'), backends.latestSetupProgress.size]).toEqual([[[NAME]], 0])
  expect(host.callsOf('updateServiceSettings').at(-1)).toEqual([
    { serviceName: NAME, llamaCppParameters: '', llamaCppBuildVariant: 'standard', version: 'b1', releaseTag: 'x' },
  ])
  const last = host.calls
    .map(([channel]) => channel)
    .filter((channel) => ['stopService', 'setUpService', 'detectDevices'].includes(String(channel)))
  // No stop comes first, since this backend serves while it is being installed. Devices are
  // detected only after a success.
  expect(last).toEqual(['setUpService', 'detectDevices'])
})

test('an installation that begins before the release is known waits for it', async () => {
  const release = Promise.withResolvers<{ version: string }>()
  await open({ resolveBackendVersion: () => release.promise })
  void backends.setUpService(NAME)
  await flushPromises()
  expect(host.callsOf('setUpService')).toEqual([])
  release.resolve({ version: 'b2' })
  await flushPromises()
  expect(host.callsOf('updateServiceSettings').at(-1)).toMatchObject([{ version: 'b2' }])
})

test('an installation that is stopped while it waits for the release never begins', async () => {
  const release = Promise.withResolvers<{ version: string }>()
  await open({ resolveBackendVersion: () => release.promise })
  const result = backends.setUpService(NAME)
  await flushPromises()
  // The installation request has not gone out yet, so what counts is the mark that the stop leaves
  // on the run; install looks at it once the release is known.
  await backends.stopSetUp(NAME)
  release.resolve({ version: 'b2' })
  await flushPromises()
  expect(host.callsOf('setUpService')).toEqual([])
  expect(await result).toEqual({ success: false, logs: [], errorDetails: null, stopped: true })
})

test.each<[string, Answers, string, object | null]>([
  ['says nothing', {}, 'Installation ended without reporting a result', null],
  [
    'refuses',
    { setUpService: () => Promise.reject(new Error('gone')) },
    'Installation request failed: gone',
    { stderr: 'gone' },
  ],
])('an installation has an end although the main process %s', async (_, answers, debugMessage, errorDetails) => {
  await open(answers)
  const result = backends.setUpService(NAME)
  // The grace begins when the request settles, answered or refused, so both cases end at 2000 ms.
  await vi.advanceTimersByTimeAsync(2000)
  expect(await result).toEqual({
    success: false,
    errorDetails,
    stopped: false,
    logs: [step('failed', { step: 'setup failed', debugMessage, ...(errorDetails && { errorDetails }) })],
  })
})

test('what went wrong is kept until the next try, and the service itself knows better', async () => {
  await open({ uninstall: () => undefined })
  const failed = backends.setUpService(NAME)
  await flushPromises()
  host.push('serviceSetUpProgress', step('failed', { errorDetails: { hint: 'Free some space.' } }))
  await failed
  expect(backends.getServiceErrorDetails(NAME)).toEqual({ hint: 'Free some space.' })
  host.emit({ type: 'service', info: service(NAME, { errorDetails: { exitCode: 2 } }) })
  expect(backends.getServiceErrorDetails(NAME)).toEqual({ exitCode: 2 })
  // This record has no error of its own, so the kept hint would show again; uninstalling has to
  // drop it for the result to be null.
  host.emit({ type: 'service', info: service(NAME) })
  await backends.uninstallService(NAME)
  expect([backends.getServiceErrorDetails(NAME), host.callsOf('uninstall')]).toEqual([null, [[NAME]]])
})

test('an installation that the user stops has not failed', async () => {
  await open()
  const result = backends.setUpService(NAME)
  await flushPromises()
  // Counted beforehand, because some backends are also stopped before they are installed and only
  // the stop asked for here matters.
  const stops = host.callsOf('stopService').length
  void backends.stopSetUp(NAME)
  expect(host.callsOf('stopService').length).toBe(stops + 1)
  // A failed record after a stop gives stopped as true, and its details are not kept as a failure.
  host.push('serviceSetUpProgress', step('failed', { errorDetails: { stderr: 'killed' } }))
  expect([(await result).stopped, backends.getServiceErrorDetails(NAME)]).toEqual([true, null])
})
