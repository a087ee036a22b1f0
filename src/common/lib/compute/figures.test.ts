/*
 * Checks the figures from single numbers up to a whole conversation: rounding and units, the
 * choice of the GPU, the rows shown for it, and the price of the measured energy. The GPUs are
 * built with just the fields that a case needs, because a missing figure takes a different path
 * from a zero.
 */
import { expect, test } from 'vitest'
import type { GpuSample } from '../../types/compute.ts'
import {
  computeDetailSections,
  displayGpuName,
  estimateConversationEnergy,
  formatEnergyWh,
  formatMib,
  formatUsd,
  pickPrimaryGpu,
} from './figures.ts'

const gpu = (name: string, fields: Partial<GpuSample> = {}): GpuSample => ({
  id: name,
  name,
  vendor: 'dravix',
  ...fields,
})
const host = { memUsedMiB: 900, memTotalMiB: 16384 }
const system = { title: 'System', rows: [{ label: 'RAM', value: '900 MB / 16.0 GB' }] }

test.each([
  [formatMib, 254, '254 MB'],
  [formatMib, 32563.2, '31.8 GB'],
  [formatMib, NaN, '—'],
  [formatEnergyWh, 0.004, '4.0 mWh'],
  [formatEnergyWh, 0.15, '0.150 Wh'],
  [formatEnergyWh, 12, '12.00 Wh'],
  [formatUsd, 0.0007, '$0.0007'],
  [formatUsd, 0.35, '$0.350'],
  [formatUsd, 7, '$7.00'],
])('%o shows %d as %s', (format, value, text) => {
  expect(format(value)).toBe(text)
})

test('a figure is about the GPU that was named, else the largest card, else the busiest one', () => {
  // With 2048 MiB of its own it stays below the 3072 that make a card, so it loses to the 8188
  // although it has more in use.
  const built = gpu('Arc(TM) built in', { dedicatedTotalMiB: 2048, memUsedMiB: 1749 })
  const card = gpu('Card 8 GB', { dedicatedTotalMiB: 8188, memUsedMiB: 1278 })
  const busy = gpu('Busy', { memUsedMiB: 2500 })
  const picks = [
    [built, card],
    [card, built],
    [gpu('Small card', { dedicatedTotalMiB: 4096 }), card],
    [built, busy],
    [],
  ]
  // The blank hint names nobody: trimmed it is empty, and an empty name matches none.
  expect(picks.map((gpus) => pickPrimaryGpu(gpus, ' ')?.name)).toEqual([
    'Card 8 GB',
    'Card 8 GB',
    'Card 8 GB',
    'Busy',
    undefined,
  ])
  expect([pickPrimaryGpu([card, built], 'built'), pickPrimaryGpu([built, card], 'Vulkan0: card 8 gb')]).toEqual([
    built,
    card,
  ])
})

test('the details of a GPU name what it reports, and nothing twice', () => {
  // The used memory equals the dedicated figure, so a "Memory" row would repeat it.
  const split = gpu(' Arc(TM)   A770(r) ', {
    dedicatedUsedMiB: 2048,
    dedicatedTotalMiB: 8192,
    sharedUsedMiB: 100,
    memUsedMiB: 2048,
    utilPct: 12.4,
  })
  expect(computeDetailSections(split, host)).toEqual([
    {
      title: 'Arc A770',
      rows: [
        { label: 'Dedicated', value: '2.0 GB / 8.0 GB' },
        { label: 'Shared', value: '100 MB' },
        { label: 'Load', value: '12%' },
      ],
    },
    system,
  ])
  // Without its trademark the name is empty, hence the title "GPU".
  expect(computeDetailSections(gpu('(C)', { memUsedMiB: 2048, memTotalMiB: 8192 }), host)[0]).toEqual({
    title: 'GPU',
    rows: [{ label: 'Memory', value: '2.0 GB / 8.0 GB' }],
  })
  expect([computeDetailSections(gpu('Silent'), host), computeDetailSections(undefined, host)]).toEqual([
    [system],
    [system],
  ])
  expect(displayGpuName('A (TM)  B')).toBe('A B')
})

test('a conversation costs what its measured answers took', () => {
  const turn = (wattHours: number, outputTokens: number, role: 'user' | 'assistant' = 'assistant') => ({
    role,
    metadata: { energy: { wattHours, outputTokens } },
  })
  // Only the first turn counts: the others lack a measurement, come from the user or have no
  // output tokens. 2 Wh cost $0.0007, which over 100 tokens makes $7 per million.
  expect(
    estimateConversationEnergy([turn(2, 100), { role: 'assistant' }, turn(5, 5, 'user'), turn(3, 0)]),
  ).toMatchObject({
    measuredTurns: 1,
    energyWh: 2,
    outputTokens: 100,
    costPerMillionOutputTokensUsd: expect.closeTo(7),
  })
  expect(estimateConversationEnergy([turn(1, 0)])).toBeUndefined()
})
