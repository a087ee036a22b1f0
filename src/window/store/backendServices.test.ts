/*
 * Plays the main process to the backend services store and checks two sides: the list and settings
 * that the store shows, and the calls it makes, often in their order. Tests begin with one opening
 * step that creates the store in a fresh window with scripted answers and lets its first reads
 * settle. Then they emit service events, swap answers or change store fields as a user would.
 * Settings are written after a delay, so tests that wait for a write move a fake clock.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { LocalSettingsSchema } from '../../common/types/settings.ts'
import { freshWindow } from '../testing/freshWindow.ts'
import { kernelSnapshot, type Answers } from '../testing/hostApi.ts'
import { service } from '../testing/services.ts'
import { useBackendServices } from './backendServices.ts'

beforeEach(() => {
  for (const channel of ['info', 'warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {})
})

/**
 * Creating the store already starts its reads and the event stream without awaiting them, so the
 * flush is what lets them finish. The list is read through a function because the store installs a
 * new array on every change.
 */
async function open(answers: Answers = {}) {
  const host = freshWindow(answers)
  const backends = useBackendServices()
  await flushPromises()
  return { host, backends, listed: () => backends.info.map(({ serviceName, status }) => `${serviceName} ${status}`) }
}

test('the list follows the snapshot and the events, and an early empty answer wipes nothing', async () => {
  const { host, backends, listed } = await open({ getServices: () => [service('ai-backend')] })
  // The answer to getServices is not used yet: the store asks for it by itself only when the
  // kernel snapshot fails.
  expect(backends.serviceInfoUpdateReceived).toBe(false)
  await backends.hydrateFromMain()
  host.emit({ type: 'service', info: service('whisper-backend', { status: 'starting' }) })
  host.emit({ type: 'service', info: service('ai-backend', { status: 'failed' }) })
  // An empty list makes applyServiceSnapshot return early, so both entries must survive with the
  // states their events gave them.
  host.answer({ getServices: () => [] })
  await backends.hydrateFromMain()
  expect(listed()).toEqual(['ai-backend failed', 'whisper-backend starting'])
  host.answer({ getServices: () => [service('llamacpp-backend')] })
  await backends.hydrateFromMain()
  // Services of the new answer come first, then the held ones it lacks: one new and two kept make
  // three.
  expect(listed()).toEqual(['llamacpp-backend running', 'ai-backend failed', 'whisper-backend starting'])
})

test('without a snapshot the main process is asked for the list', async () => {
  const { listed } = await open({
    'kernel:getSnapshot': () => Promise.reject(new Error('not yet')),
    getServices: () => [service('ai-backend')],
  })
  expect(listed()).toEqual(['ai-backend running'])
})

test('a start hands over the launch settings first, and its answer counts at once', async () => {
  const services = [service('llamacpp-backend', { status: 'stopped' })]
  const { host, backends, listed } = await open({
    'kernel:getSnapshot': () => kernelSnapshot({ services }),
    startService: () => 'running',
    getLlamaCppDefaultParameters: () => '--gpu',
    stopService: () => Promise.reject(new Error('no answer')),
  })
  host.calls.length = 0
  expect(await backends.startService('llamacpp-backend')).toBe('running')
  // The push of the launch settings is awaited before the start is asked for, so the service can't
  // start ahead of them.
  expect(host.calls).toEqual([
    ['detectTrevaneSsd'],
    [
      'updateServiceSettings',
      { serviceName: 'llamacpp-backend', llamaCppParameters: '--gpu', llamaCppBuildVariant: 'standard' },
    ],
    ['startService', 'llamacpp-backend'],
  ])
  // A rejected stop throws before applyStatus runs, so the entry keeps the running state that the
  // start's answer gave it without any event.
  await expect(backends.stopService('llamacpp-backend')).rejects.toThrow('no answer')
  expect(listed()).toEqual(['llamacpp-backend running'])
})

test('a backend that does not get ready says why', async () => {
  const { backends, listed } = await open({
    ensureBackendReadiness: (_, model) =>
      model === 'good'
        ? { success: true, service: service('karvex-backend') }
        : { success: false, error: model === 'big' ? 'Too big' : '' },
    getSpeechServerUrl: () => ({ success: false, error: 'not running' }),
  })
  await backends.ensureBackendReadiness('karvex-backend', 'good')
  // The list was empty; the record inside the answer is added just as an event's would be.
  expect(listed()).toEqual(['karvex-backend running'])
  await expect(backends.ensureBackendReadiness('karvex-backend', 'big')).rejects.toThrow('Too big')
  await expect(backends.ensureBackendReadiness('karvex-backend', 'bad')).rejects.toThrow(
    'Failed to ensure backend readiness',
  )
  expect(await backends.getSpeechServerUrl()).toBeNull()
})

test('a service that gets another device starts again when it has stopped, not before', async () => {
  const stopped = Promise.withResolvers<'stopped'>()
  const { host, backends } = await open({
    getServices: () => [service('comfyui-backend')],
    selectDevice: () => undefined,
    stopService: () => stopped.promise,
    startService: () => 'running',
  })
  await backends.hydrateFromMain()
  const switched = backends.switchDevice('comfyui-backend', 'GPU1')
  await flushPromises()
  // One stop is out and no start yet, which shows that switchDevice waits for the answer and
  // doesn't merely send the two in order.
  expect([host.callsOf('stopService').length, host.callsOf('startService')]).toEqual([1, []])
  stopped.resolve('stopped')
  await switched
  expect(host.callsOf('startService')).toEqual([['comfyui-backend']])
})

test('another backend at work frees the one before it, and never fails for it', async () => {
  const { host, backends } = await open({ startService: () => 'running', stopService: () => 'stopped' })
  // Nothing has been used yet, so there is no previous backend to free. The next reset names the
  // backend that was itself used last, which is left alone too.
  await backends.resetLastUsedInferenceBackend('karvex-backend')
  backends.updateLastUsedBackend('karvex-backend')
  await backends.resetLastUsedInferenceBackend('karvex-backend')
  expect(host.callsOf('stopService')).toEqual([])
  await backends.resetLastUsedInferenceBackend('comfyui-backend')
  expect([host.callsOf('stopService'), host.callsOf('startService')]).toEqual([
    [['karvex-backend']],
    [['karvex-backend']],
  ])
  // lastUsedBackend is still karvex-backend, because the reset never writes it, so another stop is
  // tried. Its failure is caught inside; the check is that the await below doesn't throw.
  host.answer({ stopService: () => Promise.reject(new Error('busy')) })
  await backends.resetLastUsedInferenceBackend('comfyui-backend')
})

const stored = LocalSettingsSchema.parse({
  comfyUiParameters: '--comfy',
  llamaCppBuildVariant: 'ssd-offload',
  versionOverrides: { 'llamacpp-backend': { version: 'b1' } },
  lastSelectedDevicePerBackend: { 'llamacpp-backend': 'GPU1', 'karvex-backend:stt': 'CPU' },
})

test('launch settings come from the machine settings and go back only when they change', async () => {
  const { host, backends } = await open({
    getBackendLaunchSettings: () => stored,
    detectTrevaneSsd: () => ({ detected: true }),
  })
  await backends.init()
  await flushPromises()
  const { comfyUiParameters, llamaCppBuildVariant, versionState, lastSelectedDeviceIdPerBackend: devices } = backends
  expect([
    comfyUiParameters,
    llamaCppBuildVariant,
    versionState['llamacpp-backend'].uiOverride,
    devices['llamacpp-backend'],
    devices['whisper-backend'],
  ]).toEqual(['--comfy', 'ssd-offload', { version: 'b1' }, 'GPU1', null])
  // Taking over the stored values must not count as a change, or opening a window would write them
  // straight back.
  expect(host.callsOf('updateLocalSettings')).toEqual([])

  vi.useFakeTimers()
  backends.versionState['llamacpp-backend'].uiOverride = undefined
  backends.karvexKvCacheU4 = true
  await vi.advanceTimersByTimeAsync(300)
  vi.useRealTimers()
  // Both changes fall into one delay and go out in a single write, together with the untouched
  // settings. The removed override leaves versionOverrides empty, and the devices are not part of
  // this record.
  expect(host.callsOf('updateLocalSettings')).toEqual([
    [
      {
        versionOverrides: {},
        comfyUiParameters: '--comfy',
        llamaCppParameters: null,
        llamaCppBuildVariant: 'ssd-offload',
        llamaCppOffloadDrive: null,
        karvexKvCacheU4: true,
      },
    ],
  ])
  expect(host.callsOf('updateServiceSettings')).toContainEqual([
    { serviceName: 'karvex-backend', ksrvKvCachePrecision: 'u4' },
  ])
})

test("the partner's build gives way on a computer without the partner's drive", async () => {
  const { backends } = await open({ getBackendLaunchSettings: () => stored })
  await backends.init()
  await flushPromises()
  expect(backends.llamaCppBuildVariant).toBe('standard')
})

test('when the settings could not be read, only what the user changes is written', async () => {
  const { host, backends } = await open({ getBackendLaunchSettings: () => Promise.reject(new Error('gone')) })
  await backends.init()
  vi.useFakeTimers()
  backends.comfyUiParameters = '--fast'
  await vi.advanceTimersByTimeAsync(300)
  vi.useRealTimers()
  // After a good read the whole record is written. Here the other fields hold values that never
  // came from the main process, and sending them could overwrite what is stored.
  expect(host.callsOf('updateLocalSettings')).toEqual([[{ comfyUiParameters: '--fast' }]])
})

test('a version that was picked outlasts a failed read and the next pick', async () => {
  const picked = { ...stored, versionOverrides: { 'comfyui-backend': { version: 'v1' } } }
  const { host, backends } = await open({ getBackendLaunchSettings: () => Promise.reject(new Error('gone')) })
  await backends.init()
  host.answer({ getBackendLaunchSettings: () => picked })
  vi.useFakeTimers()
  for (const version of ['b1', 'b2']) {
    backends.versionState['llamacpp-backend'].uiOverride = { version }
    await vi.advanceTimersByTimeAsync(700)
  }
  vi.useRealTimers()
  // versionOverrides is written as one record, so with only this window's picks v1 would be lost.
  // The second pick replaces b1 under the same key.
  expect(host.callsOf('updateLocalSettings').at(-1)).toMatchObject([
    { versionOverrides: { 'comfyui-backend': { version: 'v1' }, 'llamacpp-backend': { version: 'b2' } } },
  ])
})

test('a change is sent before a window that closes is gone', async () => {
  const { host, backends } = await open({ getBackendLaunchSettings: () => stored })
  await backends.init()
  backends.llamaCppParameters = '--threads 4'
  // No timer is moved and nothing is awaited before the check, so the write has to go out while
  // the event is handled; a closing window would not live to see the delay end.
  window.dispatchEvent(new Event('beforeunload'))
  expect(host.callsOf('updateLocalSettings')).toMatchObject([[{ llamaCppParameters: '--threads 4' }]])
})

test('the installed version of llama.cpp is that of the build in use', async () => {
  const llamaCpp = service('llamacpp-backend', {
    llamaCppStandardInstalledVersion: { version: 'b1' },
    llamaCppTrevaneInstalledVersion: { version: 't1' },
  })
  const { host, backends } = await open({ detectTrevaneSsd: () => ({ detected: true }) })
  host.emit({ type: 'service', info: llamaCpp })
  expect(backends.versionState['llamacpp-backend'].installed).toEqual({ version: 'b1' })
  // No new event follows, so the version has to be taken again from the record already held.
  backends.llamaCppBuildVariant = 'ssd-offload'
  await flushPromises()
  expect(backends.versionState['llamacpp-backend'].installed).toEqual({ version: 't1' })
})
