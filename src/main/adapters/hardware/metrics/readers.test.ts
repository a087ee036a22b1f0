/*
 * Checks how raw readings become GPU samples and trace figures, using literal text and numbers, so
 * no GPU, tool process or Windows counter is needed. Tool output is read from single cells up to
 * whole rows, with a device catalogue filling what a dump leaves out. Counter instance names are
 * taken apart into adapter keys, and engine load is added up under those keys. The rest covers
 * which memory counts as a GPU's own, how tool rows complete counter rows, and what is rounded for
 * traces.
 */
import { expect, test } from 'vitest'
import { namesOverlap } from '../../../../common/lib/compute/figures.ts'
import type { GpuSample } from '../../../../common/types/compute.ts'
import {
  aggregatePdhEngineUtil,
  applyGpuMemoryRollup,
  luidKey,
  omitSmiUtilization,
  overlaySmiOntoWddm,
  parsePdhGpuInstance,
} from './gpuCounters.ts'
import {
  detectXpuDialect,
  parseOptionalNumber,
  parseQueryGpuCsv,
  parseVexmonDiscoveryCsv,
  parseVexmonDumpCsv,
  parseVoriduSmiCsv,
} from './toolReaders.ts'
import { computeAttributes, computeMetadata } from './traceFigures.ts'

// A cell counts only when it holds a finite number: thousands separators and a unit are dropped,
// so "1,024 MiB" is 1024, while "Infinity" is as good as empty.
test.each([
  ['', undefined],
  [undefined, undefined],
  ['N/A', undefined],
  ['[n/a]', undefined],
  [' 12.5 ', 12.5],
  ['1,024 MiB', 1024],
  ['Infinity', undefined],
])('the cell "%s" says %s', (cell, value) => {
  expect(parseOptionalNumber(cell)).toBe(value)
})

// A quoted comma belongs to the name, and a cell without a number leaves its field out instead of
// making it 0. The cut line "2, Quorvin" and the empty end after the last CRLF give no row.
test("the VORIDU tool's answer, with cells that it can't fill and a line that was cut", () => {
  expect(
    parseVoriduSmiCsv(
      [
        '0, Quorvin Q200, GPU-1, 37, 8192, 24576, 120.50, 2100',
        '1, "Q100, mobile", GPU-2, [N/A], 5, N/A, [N/A], [N/A]',
        '2, Quorvin',
        '',
      ].join('\r\n'),
    ),
  ).toEqual([
    {
      id: '0',
      name: 'Quorvin Q200',
      vendor: 'voridu',
      utilPct: 37,
      memUsedMiB: 8192,
      memTotalMiB: 24576,
      powerW: 120.5,
      freqMHz: 2100,
    },
    { id: '1', name: 'Q100, mobile', vendor: 'voridu', memUsedMiB: 5 },
  ])
})

// The least detailed query returns bare numbers, so id and name come from counting. Rows without a
// figure are dropped before the count: 2048 stands on the third line but gets id 1.
test('answers without numbers and names get both', () => {
  expect(parseQueryGpuCsv('4096\n[N/A]\n2048\n', ['memory.used'], 'dravix')).toEqual([
    { id: '0', name: 'Dravix GPU 0', vendor: 'dravix', memUsedMiB: 4096 },
    { id: '1', name: 'Dravix GPU 1', vendor: 'dravix', memUsedMiB: 2048 },
  ])
})

/**
 * Holds the awkward cases together: a quoted comma, a device without name or size, a line whose id
 * is no number, and id 0 listed twice.
 */
const discovery =
  'Device ID,Device Name,Memory Physical Size\n0,"Dravix A7, 16 GB",16 GiB\n1,,N/A\nx,y,z\n2,B5,4096 MiB\n0,A7,16.5 GiB\n'

test("the maker's devices", () => {
  // The later line for id 0 wins, and 16.5 GiB becomes 16.5 × 1024 = 16896 MiB. A Map keeps the
  // place of a key that is set again, so 0 still comes first.
  expect([...parseVexmonDiscoveryCsv(discovery)]).toEqual([
    ['0', { name: 'A7', memTotalMiB: 16896 }],
    ['1', { name: 'Dravix GPU 1' }],
    ['2', { name: 'B5', memTotalMiB: 4096 }],
  ])
  // The header is optional: a first line that already describes a device must not be lost.
  expect([...parseVexmonDiscoveryCsv('0,A7,16 GiB').keys()]).toEqual(['0'])
})

test('a dump is read by its header, and the newest sample of a device counts', () => {
  // The columns stand in a different order from the one the metrics are requested in, so reading
  // them by position would mix up the figures.
  const header =
    'Timestamp, DeviceId, GPU Memory Utilization (%), GPU Utilization (%), GPU Power (W), GPU Frequency (MHz), GPU Memory Used (MiB)'
  const rows = [
    '06:00, 0, 50, 1, 2, 3, 4',
    '06:00, 1, 2.03, N/A, 5, 600, 82.44',
    '06:01, 0, 50.0, 64.0, 80, 2000, 8192.0',
  ]
  // Device 0 takes its total from the catalogue. Device 1 has none there, so it is worked out from
  // use and share: 82.44 / 0.0203 ≈ 4061.08 MiB. The warning above the header is skipped.
  expect(parseVexmonDumpCsv(['warning: slow', header, ...rows].join('\n'), parseVexmonDiscoveryCsv(discovery))).toEqual(
    [
      {
        id: '0',
        name: 'A7',
        vendor: 'dravix',
        utilPct: 64,
        powerW: 80,
        freqMHz: 2000,
        memUsedMiB: 8192,
        memTotalMiB: 16896,
      },
      {
        id: '1',
        name: 'Dravix GPU 1',
        vendor: 'dravix',
        powerW: 5,
        freqMHz: 600,
        memUsedMiB: 82.44,
        memTotalMiB: expect.closeTo(4061.08),
      },
    ],
  )
  // Without a header nothing says which column is which, so there are no rows rather than guessed
  // ones.
  expect(parseVexmonDumpCsv(rows.join('\n'))).toEqual([])
})

test('the help text tells how a build is asked', () => {
  expect([
    detectXpuDialect('  --query-gpu=<fields>  Single-shot query'),
    detectXpuDialect('  dump  Dump statistics'),
  ]).toEqual(['query-gpu', 'dump'])
})

// Both halves of the LUID are hexadecimal: 0x17AB2 is 96946. A missing phys part reads as 0 and an
// engine type may be empty or contain spaces, but unknown text at the end rejects the whole name.
test.each([
  ['luid_0x00000000_0x00017AB2_phys_0', { high: 0, low: 96946, phys: 0 }],
  ['\\\\LUID_0xffffffff_0x1', { high: 0xffffffff, low: 1, phys: 0 }],
  [
    'pid_4820_luid_0x0_0x17ab2_phys_1_eng_3_engtype_Video Decode',
    {
      processId: 4820,
      high: 0,
      low: 96946,
      phys: 1,
      engine: 3,
      engineType: 'Video Decode',
    },
  ],
  [
    'pid_4820_luid_0x0_0x1_phys_0_eng_0_engtype_',
    { processId: 4820, high: 0, low: 1, phys: 0, engine: 0, engineType: '' },
  ],
  ['_Total', undefined],
  ['luid_0x0_0x1_phys_0_more', undefined],
])('the counter instance %s', (name, instance) => {
  expect(parsePdhGpuInstance(name)).toEqual(instance)
})

// The high half may arrive signed or unsigned. -1 and 0xffffffff are the same 32 bits and must
// give one key, or one adapter would be counted as two.
test('an adapter has one key, whichever list names it', () => {
  expect(luidKey(-1, 5)).toBe(luidKey(0xffffffff, 5, 0))
})

/**
 * The adapter number is put behind 0x as decimal digits, so it matches the expected key only below
 * 10.
 */
const engine = (adapter: number, number: number, type: string, process: number, value: number) => ({
  name: `pid_${process}_luid_0x0_0x${adapter}_phys_0_eng_${number}_engtype_${type}`,
  value,
})

test('an adapter is as busy as its busiest engine, which all processes share', () => {
  // Processes on one engine add up, then the busiest engine stands for the adapter: engine 0 of
  // adapter 1 reaches 35 + 40 = 75, so the copy engine's 88 wins. Adapter 2 sums to 130 and is
  // capped at 100. An instance without an engine, or with NaN alone, gives no entry.
  expect([
    ...aggregatePdhEngineUtil([
      engine(1, 0, '3D', 100, 35),
      engine(1, 0, '3D', 200, 40),
      engine(1, 1, 'Copy', 100, 88),
      engine(1, 0, '3D', 300, -50),
      engine(2, 0, 'Compute', 1, 70),
      engine(2, 0, 'Compute', 2, 60),
      { name: 'luid_0x0_0x3_phys_0', value: 9 },
      engine(4, 0, '3D', 1, NaN),
    ]),
  ]).toEqual([
    ['0:1:0', 88],
    ['0:2:0', 100],
  ])
})

const gpu = (fields: Partial<GpuSample>): GpuSample => ({ id: '0', name: 'Quorvin Q200', vendor: 'unknown', ...fields })

// From 3072 MiB of dedicated memory a GPU counts as a card, and shared memory is left out. Below
// that both are added: 80 + 4200 = 4280 used of 128 + 16384 = 16512. A missing dedicated figure
// counts as 0 in that sum, but a card without one stays without.
test.each<[string, Partial<GpuSample>, number | undefined, number | undefined]>([
  [
    'a GPU in the processor',
    { dedicatedTotalMiB: 128, dedicatedUsedMiB: 80, sharedTotalMiB: 16384, sharedUsedMiB: 4200 },
    4280,
    16512,
  ],
  [
    'a card',
    { dedicatedTotalMiB: 12288, dedicatedUsedMiB: 8000, sharedTotalMiB: 16000, sharedUsedMiB: 200 },
    8000,
    12288,
  ],
  ['the smallest card', { dedicatedTotalMiB: 3072, sharedTotalMiB: 10, sharedUsedMiB: 1 }, undefined, 3072],
  ['one MiB less', { dedicatedTotalMiB: 3071, sharedTotalMiB: 10, sharedUsedMiB: 1 }, 1, 3081],
  ['a row of a tool', { memUsedMiB: 5, memTotalMiB: 6 }, 5, 6],
])('the memory of %s', (_name, fields, memUsedMiB, memTotalMiB) => {
  expect(applyGpuMemoryRollup(gpu(fields))).toEqual({ ...gpu(fields), memUsedMiB, memTotalMiB })
})

test('a tool completes the counters and never replaces them', () => {
  const tool = gpu({ memUsedMiB: 9001, utilPct: 99, freqMHz: 2400, powerW: 12 })
  const counted = gpu({ name: 'quorvin q200 graphics', memUsedMiB: 3090, memTotalMiB: 16512 })
  const other = gpu({ id: '1', name: 'Basic', utilPct: 4 })
  // Rows are matched by overlapping names, whatever their case. The counter's 3090 MiB stays, and
  // the tool's 99 % isn't taken over even though the counter row has no utilisation.
  expect(overlaySmiOntoWddm([counted, other], [tool])).toEqual([{ ...counted, freqMHz: 2400, powerW: 12 }, other])
  expect(overlaySmiOntoWddm([], [tool])).toEqual([tool])
  expect(omitSmiUtilization([tool])).toEqual([gpu({ memUsedMiB: 9001, freqMHz: 2400, powerW: 12 })])
  // A blank name must match nothing, or it would pair with whichever GPU comes along.
  expect([namesOverlap(' ', 'a'), namesOverlap('A ', 'a')]).toEqual([false, true])
})

test('traces get rounded figures, and those of the GPU only when it did the work', () => {
  const stats = {
    sampleCount: 2,
    gpuName: 'Q',
    gpuUtilPeakPct: 12.34,
    gpuMemPeakMiB: 5,
    hostMemLastMiB: 0.25,
    hostMemPeakMiB: 7,
  }
  // Figures keep one decimal: 0.25 becomes 0.3 and 12.34 becomes 12.3. With the flag off, the GPU
  // figures are left out although the stats contain them.
  const host = { 'zmbx.host.mem_used_mib': 0.3, 'zmbx.host.mem_peak_mib': 7 }
  expect(computeAttributes(stats, false)).toEqual(host)
  expect(computeAttributes(stats, true)).toEqual({
    ...host,
    'zmbx.gpu.name': 'Q',
    'zmbx.gpu.util_peak_pct': 12.3,
    'zmbx.gpu.mem_peak_mib': 5,
  })
  expect([computeMetadata(stats, false), computeMetadata(stats, true)]).toEqual([
    { hostMemPeakMib: 7 },
    { hostMemPeakMib: 7, gpuUtilPeak: 12.3, gpuMemPeakMib: 5 },
  ])
})
