/*
 * These tests pin down two reductions of a list of samples: the peaks and last values of a window,
 * and the energy between two times. Small builders make snapshots with just the fields that
 * matter, so a figure left out is undefined, as when a GPU doesn't report it.
 */
import { expect, test } from 'vitest'
import type { ComputeSnapshot, GpuSample } from '../../types/compute.ts'
import { integrateGpuEnergyWh, summarizeWindow } from './summaries.ts'

const gpu = (fields: Partial<GpuSample>): GpuSample => ({ id: '0', name: 'A', vendor: 'voridu', ...fields })
const sample = (ts: number, used: number, ...gpus: GpuSample[]): ComputeSnapshot => ({
  ts,
  source: 'voridu-smi',
  host: { memUsedMiB: used, memTotalMiB: 16 },
  gpus,
})

test('a window has its peaks and its last values, of the GPU that is meant', () => {
  expect(summarizeWindow([])).toEqual({ sampleCount: 0 })
  expect(summarizeWindow([sample(0, 5)])).toEqual({
    sampleCount: 1,
    hostMemPeakMiB: 5,
    hostMemLastMiB: 5,
    hostMemTotalMiB: 16,
  })
  // Its figures are the highest, so they would surface as 900 and 100 if the hint were ignored.
  // The last sample has no GPU, so the GPU's last values come from the second one, while the
  // host's come from the third.
  const other = gpu({ name: 'B', memUsedMiB: 900, utilPct: 100 })
  expect(
    summarizeWindow(
      [
        sample(0, 9, other, gpu({ utilPct: 80, memUsedMiB: 3 })),
        sample(1, 7, other, gpu({ memUsedMiB: 5, memTotalMiB: 8 })),
        sample(2, 6),
      ],
      'a',
    ),
  ).toEqual({
    sampleCount: 3,
    gpuName: 'A',
    gpuUtilPeakPct: 80,
    gpuMemPeakMiB: 5,
    gpuMemLastMiB: 5,
    gpuMemTotalMiB: 8,
    hostMemPeakMiB: 9,
    hostMemLastMiB: 6,
    hostMemTotalMiB: 16,
  })
})

const power = (ts: number, ...watts: (number | undefined)[]) =>
  sample(ts, 0, ...watts.map((powerW, index) => gpu({ name: 'AB'[index], powerW })))

// Times are in milliseconds: 100 W for 1800 ms and 200 W for the next 1800 ms make 540,000,
// divided by 3,600,000 is 0.15 Wh. That row is also out of order, so it needs the sorting.
test.each<[string, ComputeSnapshot[], [number, number, string?], number | undefined]>([
  ['each reading until the next', [power(1800, 200), power(0, 100)], [0, 3600], 0.15],
  ['one from before the start', [power(0, 50)], [1000, 4600], 0.05],
  [
    'gaps left out',
    [power(0, undefined), power(1000, 100), power(2000, undefined), power(3000, 100)],
    [0, 4000],
    200 / 3600,
  ],
  ['no reading', [power(0, undefined), power(1000, -5), power(2000, NaN)], [0, 4000], undefined],
  ['no time', [power(0, 50)], [1000, 1000], undefined],
  ['readings from later', [power(5000, 50)], [0, 4000], undefined],
  ['the GPU that was named', [power(0, 20, 80)], [0, 3600, 'b'], 0.08],
])('energy counts %s', (_name, snapshots, [start, end, hint], wattHours) => {
  const energy = integrateGpuEnergyWh(snapshots, start, end, hint)
  expect(energy).toEqual(wattHours === undefined ? undefined : expect.closeTo(wattHours))
})
