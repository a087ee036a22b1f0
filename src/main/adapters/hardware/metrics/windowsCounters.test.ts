import { expect, test } from 'vitest'
import { createWindowsCounters } from './windowsCounters.ts'
import type { AdapterDescription, CounterArray, WindowsGpuApi } from './windowsGpuApi.ts'

const MIB = 1024 ** 2
/**
 * Instance names carry the adapter's identifier as two unsigned halves. They must agree with the
 * luidHigh and luidLow of the descriptions below, or the usage finds no adapter.
 */
const CARD = 'luid_0x00000000_0x0000A1B2_phys_0'
/**
 * The high half 0xFFFFFFFF is -1 when read as a signed number, which is how the built-in adapter's
 * description gives it.
 */
const BUILT_IN = 'luid_0xFFFFFFFF_0x00000005_phys_0'

const adapter = (name: string, fields: Partial<AdapterDescription> = {}): AdapterDescription => ({
  result: 0,
  name,
  vendorId: 0x10de,
  dedicatedBytes: 12288 * MIB,
  sharedBytes: 16384 * MIB,
  luidHigh: 0,
  luidLow: 0xa1b2,
  flags: 0,
  ...fields,
})
/**
 * The space at the end is deliberate: the rows are expected to carry the trimmed name.
 */
const card = adapter('Quorvin Q200 ')
const builtIn = adapter('Built in', { vendorId: 0x1234, dedicatedBytes: 128 * MIB, luidHigh: -1, luidLow: 5 })

/** Windows as recorded: adapters, and what each counter says. Notes every object that is still held. */
function recordedWindows(
  adapters: AdapterDescription[],
  counters: Record<string, CounterArray['items']>,
  overrides: Partial<WindowsGpuApi> = {},
) {
  // Handles are numbered by kind: 1 is the factory, adapters start at 2, the query is 100 and
  // counters start at 201. Only the first three kinds are tracked here.
  const held = new Set<bigint>()
  const paths: string[] = []
  const hold = (object: bigint) => {
    held.add(object)
    return { result: 0, object }
  }
  const api: WindowsGpuApi = {
    initializeCom: () => 0,
    createFactory: () => hold(1n),
    // Past the last adapter comes a code with its top bit set; "| 0" makes it negative, as a
    // signed 32-bit result would be.
    enumerateAdapter: (_factory, index) =>
      index < adapters.length ? hold(BigInt(index + 2)) : { result: 0x887a0002 | 0, object: null },
    describeAdapter: (adapter) => adapters[Number(adapter) - 2]!,
    release: (object) => void held.delete(object),
    openQuery: () => ({ status: 0, handle: hold(100n).object }),
    // push returns the new length, so the first path gets handle 201 and readCounterArray finds it
    // again at index 0.
    addEnglishCounter: (_query, path) => ({ status: 0, handle: BigInt(200 + paths.push(path)) }),
    collectQueryData: () => 0,
    readCounterArray(counter, size) {
      // A recording is picked by a word in the counter's path, such as "Shared" in "Shared Usage".
      // A counter without a recording has no items.
      const items = Object.entries(counters).find(([word]) => paths[Number(counter) - 201]!.includes(word))?.[1] ?? []
      // Without items the size is 0 as well, so the reader stops after this first call.
      return size === 0 ? { status: 0x800007d2 | 0, size: items.length * 24, items: [] } : { status: 0, size, items }
    },
    closeQuery: (query) => void held.delete(query),
    ...overrides,
  }
  const lines: string[] = []
  const log = { info: (line: string) => void lines.push(line), warn: (line: string) => void lines.push(line) }
  return { held, lines, ...createWindowsCounters({ loadApi: () => api, log }) }
}

const value = (name: string, amount: number, status = 0) => ({ name, status, value: amount })
/**
 * The last Shared value has a status other than 0 and must be dropped; if it were kept, it would
 * replace the 4200 MiB before it. The two Engine values are two processes on the same card.
 */
const counters = {
  Dedicated: [value(CARD, 8000 * MIB), value(BUILT_IN, 80 * MIB)],
  Shared: [value(CARD, 200 * MIB), value(BUILT_IN, 4200 * MIB), value(BUILT_IN, 1, 3)],
  Engine: [value(`pid_7_${CARD}_eng_0_engtype_3D`, 35), value(`pid_8_${CARD}_eng_0_engtype_3D`, 40)],
}

test('adapters and counters become one row each; the load comes with the second sample', () => {
  const software = [
    adapter('Microsoft BASIC RENDER Driver'),
    adapter('Remote', { flags: 2 }),
    adapter(' '),
    adapter('Gone', { result: -1 }),
  ]
  // The four entries to be skipped stand before and between the real ones, which shows that ids
  // count the adapters kept, not their places in the system's list.
  const windows = recordedWindows([software[0]!, card, ...software.slice(1), builtIn], counters)
  // For the card only dedicated memory counts. For the built-in adapter both kinds are added: 80 +
  // 4200 = 4280 used of 128 + 16384 = 16512.
  const rows = [
    {
      id: '0',
      name: 'Quorvin Q200',
      vendor: 'voridu',
      dedicatedTotalMiB: 12288,
      sharedTotalMiB: 16384,
      dedicatedUsedMiB: 8000,
      sharedUsedMiB: 200,
      memUsedMiB: 8000,
      memTotalMiB: 12288,
    },
    {
      id: '1',
      name: 'Built in',
      vendor: 'unknown',
      dedicatedTotalMiB: 128,
      sharedTotalMiB: 16384,
      dedicatedUsedMiB: 80,
      sharedUsedMiB: 4200,
      memUsedMiB: 4280,
      memTotalMiB: 16512,
    },
  ]
  expect(windows.collectWddmGpus()).toEqual(rows)
  // The load is 35 + 40 = 75. The built-in adapter has no engine values, so its row stays as it
  // was.
  expect(windows.collectWddmGpus()).toEqual([{ ...rows[0], utilPct: 75 }, rows[1]])
  // One line after two collections: the adapters are listed once and remembered.
  expect(windows.lines).toEqual(['wddm: DXGI enumerated 2 adapter(s): Quorvin Q200, Built in'])
  // The query stays open, every adapter was given back.
  expect([...windows.held]).toEqual([100n])
})

test('of many adapters the first sixteen are asked', () => {
  const windows = recordedWindows(
    Array.from({ length: 20 }, () => card),
    {},
  )
  expect(windows.collectWddmGpus()).toHaveLength(16)
})

// The last column tells which handles may remain. A query that lacks a counter is closed again,
// while one that merely failed to collect stays open for the next attempt.
test.each<[string, Partial<WindowsGpuApi>, string, bigint[]]>([
  [
    "adapters can't be listed",
    { createFactory: () => ({ result: 0x80004002 | 0, object: null }) },
    'CreateDXGIFactory1 0x80004002',
    [],
  ],
  ["the counters can't be opened", { openQuery: () => ({ status: -5, handle: null }) }, 'PdhOpenQueryW -5', []],
  [
    'there are no GPU counters',
    { addEnglishCounter: () => ({ status: 0xc0000bb8 | 0, handle: null }) },
    'PdhAddEnglishCounterW \\GPU Adapter Memory(*)\\Dedicated Usage → -1073738824',
    [],
  ],
  ["they can't be collected", { collectQueryData: () => -3 }, 'PdhCollectQueryData -3', [100n]],
])('without rows when %s, which the log says once', (_name, overrides, failure, held) => {
  const windows = recordedWindows([card], counters, overrides)
  // The last error stays undefined because it tells of libraries that didn't load, and here they
  // did.
  expect([windows.collectWddmGpus(), windows.collectWddmGpus(), windows.wddmLastError()]).toEqual([[], [], undefined])
  expect(windows.lines.filter((line) => line.startsWith('wddm probe'))).toEqual([`wddm probe failed: ${failure}`])
  expect([...windows.held]).toEqual(held)
})

// The status -1 is neither success nor a request for a larger buffer, so usage is missing while
// the totals from the adapter's description remain.
test("a counter that can't be read leaves its figures out", () => {
  const windows = recordedWindows([card], counters, { readCounterArray: () => ({ status: -1, size: 24, items: [] }) })
  expect(windows.collectWddmGpus()).toEqual([
    {
      id: '0',
      name: 'Quorvin Q200',
      vendor: 'voridu',
      dedicatedTotalMiB: 12288,
      sharedTotalMiB: 16384,
      memTotalMiB: 12288,
    },
  ])
})

test('a thread that was set up otherwise is good enough, and another failure only a warning', () => {
  const changedMode = recordedWindows([card], counters, { initializeCom: () => 0x80010106 | 0 })
  const denied = recordedWindows([card], counters, { initializeCom: () => 0x80070005 | 0 })
  expect([changedMode.collectWddmGpus().length, denied.collectWddmGpus().length]).toEqual([1, 1])
  // The changed mode leaves just the line about the adapters; the other failure is logged ahead of
  // it.
  expect([changedMode.lines.length, denied.lines[0]]).toEqual([1, 'wddm: CoInitializeEx failed: 0x80070005'])
})

test('missing libraries are looked for once', () => {
  let attempts = 0
  const lines: string[] = []
  const { collectWddmGpus, wddmLastError } = createWindowsCounters({
    loadApi() {
      attempts += 1
      throw new Error('no pdh.dll')
    },
    log: { info() {}, warn: (line) => void lines.push(line) },
  })
  expect([collectWddmGpus(), collectWddmGpus(), wddmLastError(), attempts, lines]).toEqual([
    [],
    [],
    'no pdh.dll',
    1,
    ['wddm: failed to load DXGI/PDH: no pdh.dll'],
  ])
})
