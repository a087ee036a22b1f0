/*
 * Checks three answers about the machine: a model's VRAM inputs, whether the OEM's camera app
 * runs, and consent to plain-text secrets. Each test builds a registry from hand-made dependencies
 * and calls one handler directly. The first two are tables that compare the warnings as well as
 * the answer. The last is a single sequence over shared settings and secrets, so its steps depend
 * on their order.
 */
import { expect, test, vi } from 'vitest'
import type { RequestContext } from '../../shell/types.ts'
import { buildCameraCaptureRegistry, type CameraCaptureDeps } from './capture.ts'
import { buildHardwareRegistry, type HardwareDeps } from './hardware.ts'
import { buildSafeStorageRegistry, type SafeStorageDeps } from './safeStorage.ts'

const context = {} as RequestContext
/**
 * The size marks the source: 1 stands for the model's own file, 2 for the hub.
 */
const inputs = (weightsBytes: number) => ({ arch: {}, weightsBytes, mmprojBytes: 0 })

// The columns are the title, the two readers, the expected answer and the expected warnings.
test.each<[string, Pick<HardwareDeps, 'readLocalVramInputs' | 'readRemoteVramInputs'>, unknown, string[]]>([
  [
    'from its file',
    { readLocalVramInputs: async () => inputs(1), readRemoteVramInputs: async () => inputs(2) },
    inputs(1),
    [],
  ],
  [
    'else from the hub',
    { readLocalVramInputs: async () => undefined, readRemoteVramInputs: async () => inputs(2) },
    inputs(2),
    [],
  ],
  [
    'else not at all',
    { readLocalVramInputs: async () => undefined, readRemoteVramInputs: async () => undefined },
    null,
    [],
  ],
  [
    'not from the hub when its file is damaged',
    {
      // A throw is not the same as undefined: it leaves the chain of fallbacks, so the answer is
      // null although the hub's reader would have given inputs(2).
      readLocalVramInputs: async () => {
        throw new Error('Not a GGUF file')
      },
      readRemoteVramInputs: async () => inputs(2),
    },
    null,
    ['Could not read VRAM inputs for o/r/m.gguf: Error: Not a GGUF file'],
  ],
])('a model is read %s', async (_name, readers, answer, warnings) => {
  const warn = vi.fn()
  // The cast leaves out the other dependencies, which this handler doesn't touch.
  const registry = buildHardwareRegistry({ ...readers, warn } as Partial<HardwareDeps> as HardwareDeps)
  expect(await registry.getLlamaCppVramInputs(context, 'o/r/m.gguf')).toEqual(answer)
  expect(warn.mock.calls.flat()).toEqual(warnings)
})

// The columns are the title, the vendor, what the probe gives or throws, the expected answer and
// the number of probes. In the first row the probe would say true, but for 'dell' it is never
// asked, so the answer is false after 0 probes.
test.each<[string, string, boolean | Error, boolean, number]>([
  ["another firm's machine", 'dell', true, false, 0],
  ['the app runs', 'oskir', true, true, 1],
  ["it doesn't", 'oskir', false, false, 1],
  ['nobody knows', 'oskir', new Error('busy'), false, 1],
])("the OEM's camera app: %s", async (_name, vendor, running, answer, probes) => {
  const warn = vi.fn()
  const oskirCamvaleRunning = vi.fn(async () => {
    if (running instanceof Error) throw running
    return running
  })
  const deps: Partial<CameraCaptureDeps> = {
    settings: { oemVendorOverride: vendor },
    detectOem: async (override) => ({ vendor: override!, manufacturer: '', overridden: true }),
    oskirCamvaleRunning,
    warn,
  }
  expect(await buildCameraCaptureRegistry(deps as CameraCaptureDeps)['cameraCapture:isDirectRunning'](context)).toBe(
    answer,
  )
  expect(oskirCamvaleRunning).toHaveBeenCalledTimes(probes)
  expect(warn.mock.calls).toEqual(
    running instanceof Error ? [['Unable to inspect Oskir camera services: Error: busy']] : [],
  )
})

test('consent to plain-text secrets is remembered once, and only where they can be kept', async () => {
  const settings = { allowPlaintextSecretStorage: false }
  // Writes into the same settings object that the registry holds, so the next call sees the
  // consent as given.
  const updateSettings = vi.fn<SafeStorageDeps['updateSettings']>((changes) => {
    Object.assign(settings, changes)
    return { success: true }
  })
  const secrets = {
    // Reads the backend anew at each call, so a switch made by usePlainText shows at once.
    isAvailable: async () => secrets.backend === 'basic_text',
    usePlainText: vi.fn(),
    backend: 'none',
  }
  const { 'safeStorage:enablePlainTextEncryption': enable } = buildSafeStorageRegistry({
    settings,
    updateSettings,
    secrets,
    warn() {},
  })
  // Here usePlainText changes nothing and the backend stays 'none', so the call is refused and the
  // consent isn't stored.
  expect(await enable(context)).toEqual({
    success: false,
    error: 'Plaintext secret storage is not available on this system.',
  })
  expect(settings.allowPlaintextSecretStorage).toBe(false)
  secrets.usePlainText.mockImplementation(() => void (secrets.backend = 'basic_text'))
  expect([await enable(context), await enable(context)]).toEqual([{ success: true }, { success: true }])
  // Covers all three calls so far. The refused one and the first accepted one each called
  // usePlainText, which makes 2; the repeated one called neither mock, so the setting was written
  // once.
  expect([updateSettings.mock.calls, secrets.usePlainText.mock.calls.length]).toEqual([
    [[{ allowPlaintextSecretStorage: true }]],
    2,
  ])
  secrets.usePlainText.mockImplementation(() => {
    throw new Error('locked')
  })
  // The consent is already stored, but with the backend back at 'none' the handler tries the
  // switch again, and the text thrown there becomes the error.
  secrets.backend = 'none'
  expect(await enable(context)).toEqual({ success: false, error: 'locked' })
})
