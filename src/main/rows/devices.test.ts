/*
 * Checks the hardware probes with fake detection, fake disk listings and three product modes, so
 * that no real machine is looked at. Each test builds its handlers through `probes`, replacing
 * just the dependencies it is about. The first half follows GPU ids to a recommended mode, the
 * second follows disk JSON to a yes or no and counts how often the disks are listed.
 */
import { expect, test, vi } from 'vitest'
import { LocalSettingsSchema, ProductModeFileSchema } from '../../common/types/settings.ts'
import type { RequestContext } from '../../shell/types.ts'
import { buildDevicesRegistry, type DevicesDeps } from './devices.ts'

const context = {} as RequestContext
const ui = { i18n: { titleOne: '', titleTwo: '', description: '', supportedHardware: '' } }
/**
 * The given values are spread last, so they replace the priority of 0.
 */
const mode = (values: object) => ProductModeFileSchema.parse({ ui, priority: 0, ...values })
/**
 * The array order differs from `displayOrder`, so the expected catalogue of studio, essentials,
 * voridu shows that it gets sorted. The ids 0xAB12 and 0xab12 differ in case and must still count
 * as the same card.
 */
const modes = [
  mode({ mode: 'essentials', displayOrder: 2, priority: 5, recommendForDravixDeviceIds: ['0xAB12'] }),
  mode({ mode: 'studio', displayOrder: 1, priority: 5, recommendForDravixDeviceIds: ['0xab12', '0xcd34'] }),
  mode({ mode: 'voridu', displayOrder: 3, priority: 9, recommendForVoridu: true }),
]

function probes(changes: Partial<DevicesDeps>) {
  return buildDevicesRegistry({
    settings: LocalSettingsSchema.parse({}),
    loadProductModeConfigs: () => modes,
    log: { info: () => {}, warn: () => {} },
    detectGpuHardwareDevices: async () => ({ detected: [], hasVoridu: false }),
    classifyDetectedDevices: (devices) => devices.map((device) => ({ ...device, category: 'dgpu' })),
    ...changes,
  })
}

// In the first case both modes have priority 5, and studio wins with display order 1 against 2. In
// the second, studio's 5 for the card loses to voridu's 9.
test.each([
  ['a GPU that two modes want equally goes to the one listed first', ['0xAB12'], false, 'studio'],
  ['the highest priority wins', ['0xcd34'], true, 'voridu'],
  ['an unknown GPU goes to studio', ['0xffff'], false, 'studio'],
])('%s', async (_, ids, hasVoridu, recommendedMode) => {
  const detected = ids.map((gpuDeviceId) => ({ device: gpuDeviceId, name: 'GPU', gpuDeviceId }))
  const answer = await probes({
    detectGpuHardwareDevices: async () => ({ detected, hasVoridu }),
  }).detectHardwareForModeRecommendation(context)
  expect(answer).toEqual({
    success: true,
    recommendedMode,
    // What no card speaks for bears no badge.
    isEarned: !ids.includes('0xffff'),
    hasVoriduGpu: hasVoridu,
    detectedDevices: detected.map((device) => ({ ...device, category: 'dgpu' })),
    modeCatalog: ['studio', 'essentials', 'voridu'].map((name) => ({ mode: name, experimental: false, ui })),
  })
})

test('a failed probe still lists the modes', async () => {
  const detectGpuHardwareDevices = async () => {
    throw new Error('no tool')
  }
  const answer = await probes({ detectGpuHardwareDevices }).detectHardwareForModeRecommendation(context)
  expect(answer).toMatchObject({
    success: false,
    recommendedMode: 'studio',
    detectedDevices: [],
    modeCatalog: [{}, {}, {}],
  })
})

// A single disk comes as a bare object and several as an array. A null version must not spoil the
// rest of the list, the prefix counts in either case but just at the start, and text that isn't
// JSON means no.
test.each([
  ['{"DeviceId":"0","FirmwareVersion":"kplz1234"}', true],
  ['[{"FirmwareVersion":null},{"FirmwareVersion":"KPLZ"}]', true],
  ['[{"FirmwareVersion":"XKPLZ"}]', false],
  ['', false],
  ['Get-PhysicalDisk : no', false],
])('disks %s hold the partner’s SSD: %s', async (disks, detected) => {
  const handlers = probes({ platform: 'win32', listDisks: async () => disks })
  expect(await handlers.detectTrevaneSsd(context)).toEqual({ detected })
})

test('whoever asks for the SSD while the disks are looked at gets the same answer', async () => {
  const listDisks = vi.fn(async () => '{"FirmwareVersion":"KPLZ"}')
  const { detectTrevaneSsd } = probes({ platform: 'win32', listDisks })
  // Both calls start before the first listing has settled, so they share its promise.
  expect(await Promise.all([detectTrevaneSsd(context), detectTrevaneSsd(context)])).toEqual([
    { detected: true },
    { detected: true },
  ])
  expect(listDisks).toHaveBeenCalledOnce()
  await detectTrevaneSsd(context)
  // The shared promise is dropped once it settles: one listing for the pair and one for this later
  // call make two.
  expect(listDisks).toHaveBeenCalledTimes(2)
})
