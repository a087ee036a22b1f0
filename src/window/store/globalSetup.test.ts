/*
 * Covers what the window learns while it starts: the address of the required backend, whether the
 * model folder is read-only, the product mode and whether tools may be called. A fake host stands
 * in for the main process, and a test overrides only the answers it cares about. Timing tests
 * drive the polling loop with fake timers and put the real ones back at the end.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { LocalSettingsSchema, SharedUseOptionsSchema, type SetupData } from '../../common/types/settings.ts'
import { freshWindow } from '../testing/freshWindow.ts'
import { service } from '../testing/services.ts'
import { useErrors } from './errors.ts'
import { useGlobalSetup } from './globalSetup.ts'
import { useProductMode } from './productMode.ts'
import { toast } from './toast.ts'

beforeEach(() => {
  for (const channel of ['warn', 'error'] as const) vi.spyOn(console, channel).mockImplementation(() => {})
  vi.spyOn(toast, 'error').mockReturnValue({ hide() {} })
})

/**
 * The cast stands in for the fields left out here, such as the model paths.
 */
const setup = { version: '1.2.3', modelFolderReadOnly: true } as SetupData

test('set-up waits for the required backend, which an event may bring, also when the clock jumps', async () => {
  const host = freshWindow({ getInitSetting: () => setup })
  vi.useFakeTimers()
  const global = useGlobalSetup()
  const ready = global.initSetup()
  // Polls have run at 0, 100 and 200 ms by now, and none has found the backend.
  await vi.advanceTimersByTimeAsync(250)
  // A deadline taken from the wall clock would have passed with this jump of an hour. The wait
  // measures with `performance.now()`, so it goes on.
  vi.setSystemTime(Date.now() + 3_600_000)
  await vi.advanceTimersByTimeAsync(250)
  // This comes just after the poll at 500 ms, so the one at 600 ms finds the service, which is why
  // 100 ms more are enough.
  host.emit({ type: 'service', info: service('ai-backend') })
  await vi.advanceTimersByTimeAsync(100)
  await ready
  expect([global.apiHost, global.state]).toEqual([
    'http://127.0.0.1:59000',
    { version: '1.2.3', modelFolderReadOnly: true },
  ])
  vi.useRealTimers()
})

test('a model folder can be written to again once its drive is back', async () => {
  const answers = [setup, { ...setup, modelFolderReadOnly: false }]
  // The third call finds the list empty and rejects. `checkModelFolder` swallows that and keeps
  // the last answer, hence the second false.
  freshWindow({ getInitSetting: () => answers.shift() ?? Promise.reject(new Error('busy')) })
  const global = useGlobalSetup()
  const seen: boolean[] = []
  for (let check = 0; check < 3; check += 1) {
    await global.checkModelFolder()
    seen.push(global.state.modelFolderReadOnly)
  }
  expect(seen).toEqual([true, false, false])
})

test('without it set-up fails after fifteen seconds', async () => {
  freshWindow({ getInitSetting: () => setup })
  vi.useFakeTimers()
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const failure = expect(useGlobalSetup().initSetup()).rejects.toThrow('ai-backend service not found')
  // The poll at 15,000 ms still runs, as the limit is inclusive. The loop ends on waking at 15,100
  // ms, which 15,200 covers.
  await vi.advanceTimersByTimeAsync(15_200)
  await failure
  vi.useRealTimers()
})

test('the product mode comes from the machine settings, else from the hardware', async () => {
  const host = freshWindow({ getLocalSettings: () => LocalSettingsSchema.parse({ productMode: 'essentials' }) })
  const mode = useProductMode()
  // Array items are evaluated in order, so the mode and the recorded calls are read after
  // `ensureReady` has finished.
  expect([await mode.ensureReady(), mode.productMode, host.callsOf('updateLocalSettings')]).toEqual([
    'ready',
    'essentials',
    [[{ productMode: 'essentials' }]],
  ])

  // A failed probe still yields a recommendation, marked as unsuccessful, but the choice is left
  // to the user.
  freshWindow({ detectHardwareForModeRecommendation: () => Promise.reject(new Error('no probe')) })
  expect([
    await useProductMode().ensureReady(),
    useProductMode().hardwareRecommendation?.recommendedMode,
    useProductMode().hardwareRecommendation?.success,
  ]).toEqual(['needsSelection', 'studio', false])
})

test('a mode that can not be written stays chosen, and the user is told', async () => {
  freshWindow({ updateLocalSettings: () => ({ success: false, error: 'The disk is full' }) })
  await useProductMode().selectMode('voridu')
  // Lets the failed write be reported before the store is read.
  await flushPromises()
  expect([useProductMode().isVoriduModeSelected, useErrors().lastError?.code]).toEqual([true, 'settings/update-failed'])
  expect(toast.error).toHaveBeenCalledWith('The disk is full')
})

// Null means there is no Shared Use at all, so tools are allowed. Within Shared Use they need an
// explicit false: leaving the option out counts as switched off.
test.each([
  [null, true],
  [undefined, false],
  [true, false],
  [false, true],
])('tools under Shared Use, switched off: %s', (disabled, allowed) => {
  freshWindow()
  globalThis.__ZMBX_SHARED_USE__ =
    disabled === null ? null : SharedUseOptionsSchema.parse({ demoModeToolCallingDisabled: disabled })
  expect(useProductMode().toolCallingAllowed).toBe(allowed)
})
