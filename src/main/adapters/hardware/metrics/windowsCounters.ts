/**
 * GPU rows on Windows, from the display adapters and the performance counters of the operating system: alike for every vendor
 * and without a program to run. The calls block for a moment, and the load is a rate, so it is missing in the first answer.
 * A machine without the counters, or without the libraries, gives no rows; the log says why, once.
 */
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { bytesToMiB } from '../../../../common/lib/vram/units.ts'
import type { GpuSample } from '../../../../common/types/compute.ts'
import type { Handle } from '../../../../shell/win32/libraries.ts'
import {
  aggregatePdhEngineUtil,
  applyGpuMemoryRollup,
  luidKey,
  parsePdhGpuInstance,
  vendorFromPciId,
  type CounterValue,
} from './gpuCounters.ts'
import type { WindowsGpuApi } from './windowsGpuApi.ts'

interface WindowsCountersOptions {
  /** Loads the system's libraries; fails where they are missing. */
  loadApi(): WindowsGpuApi
  log: { info(message: string): void; warn(message: string): void }
}

/**
 * What is kept of an adapter after its object has been released: plain values that need no handle.
 */
interface DxgiAdapter {
  name: string
  vendorId: number
  dedicatedTotalMiB: number
  sharedTotalMiB: number
  /**
   * Made by luidKey, like the keys of the usage maps, so that an adapter finds its own counter
   * values.
   */
  key: string
}

/**
 * The three counters belong to the query and can't be used once it is closed.
 */
interface CounterQuery {
  handle: Handle
  dedicated: Handle
  shared: Handle
  engine: Handle
  /** It has been collected before, so rates are known. */
  isPrimed: boolean
}

/**
 * Counts places in the system's list, so skipped adapters use them up too.
 */
const MOST_ADAPTERS = 16
const SOFTWARE_ADAPTER = 2
/**
 * Written unsigned, so a signed result has to go through ">>> 0" before it is compared. The same
 * holds for PDH_MORE_DATA.
 */
const RPC_E_CHANGED_MODE = 0x80010106
const PDH_MORE_DATA = 0x800007d2

const COUNTERS = {
  dedicated: '\\GPU Adapter Memory(*)\\Dedicated Usage',
  shared: '\\GPU Adapter Memory(*)\\Shared Usage',
  engine: '\\GPU Engine(*)\\Utilization Percentage',
}

/**
 * Keeps the libraries, the adapters and the open query between calls, since a rate needs an
 * earlier sample of the same query. A failed load is final for this instance; a failed listing or
 * query is tried again at the next collection.
 */
export function createWindowsCounters({ loadApi, log }: WindowsCountersOptions) {
  let api: WindowsGpuApi | undefined
  let loadError: string | undefined
  let adapters: DxgiAdapter[] | undefined
  let query: CounterQuery | undefined
  const warned = new Set<string>()

  // The whole text is the key, so a different failure is still logged.
  function warnOnce(message: string): void {
    if (warned.has(message)) return
    warned.add(message)
    log.warn(message)
  }

  /** Never fails. */
  function collectWddmGpus(): GpuSample[] {
    const libraries = load()
    if (!libraries) return []
    try {
      // Assigned only when the listing succeeds. An empty list counts as success and isn't asked
      // for again.
      adapters ??= listAdapters(libraries)
      query ??= openQuery(libraries)
      return readGpus(libraries, adapters, query)
    } catch (error) {
      warnOnce(`wddm probe failed: ${extractMessage(error)}`)
      return []
    }
  }

  function load(): WindowsGpuApi | undefined {
    // Compared with undefined because an error's message may be empty, and that too must prevent
    // another load.
    if (api || loadError !== undefined) return api
    try {
      const loaded = loadApi()
      // The code may arrive as -2147417850; unsigned it is 0x80010106 and can be compared with the
      // constant.
      const result = loaded.initializeCom() >>> 0
      // Neither case stops the load: a thread already set up in another mode passes silently,
      // anything else is only logged.
      if (failed(result) && result !== RPC_E_CHANGED_MODE) warnOnce(`wddm: CoInitializeEx failed: ${hex(result)}`)
      return (api = loaded)
    } catch (error) {
      loadError = extractMessage(error)
      warnOnce(`wddm: failed to load DXGI/PDH: ${loadError}`)
      return undefined
    }
  }

  function listAdapters(libraries: WindowsGpuApi): DxgiAdapter[] {
    const { result, object: factory } = libraries.createFactory()
    if (failed(result) || !factory) throw new Error(`CreateDXGIFactory1 ${hex(result)}`)
    try {
      const found = enumerate(libraries, factory)
      log.info(`wddm: DXGI enumerated ${found.length} adapter(s): ${found.map(({ name }) => name).join(', ')}`)
      return found
    } finally {
      // Also runs when the enumeration throws. The entries found hold no reference to the factory.
      libraries.release(factory)
    }
  }

  return { collectWddmGpus, wddmLastError: () => loadError }
}

function enumerate(api: WindowsGpuApi, factory: Handle): DxgiAdapter[] {
  const found: DxgiAdapter[] = []
  for (let index = 0; index < MOST_ADAPTERS; index += 1) {
    const { result, object: adapter } = api.enumerateAdapter(factory, index)
    // A failure here means the end of the list, whereas an adapter that can't be described is
    // merely skipped.
    if (failed(result) || !adapter) break
    try {
      const description = api.describeAdapter(adapter)
      // Leaving by continue still passes through finally, so a skipped adapter is released as
      // well.
      if (failed(description.result)) continue
      const name = description.name.trim()
      if (description.flags & SOFTWARE_ADAPTER || !name || /basic render/i.test(name)) continue
      found.push({
        name,
        vendorId: description.vendorId,
        dedicatedTotalMiB: bytesToMiB(description.dedicatedBytes),
        sharedTotalMiB: bytesToMiB(description.sharedBytes),
        key: luidKey(description.luidHigh, description.luidLow),
      })
    } finally {
      api.release(adapter)
    }
  }
  return found
}

/** Stays open only with all its counters. */
function openQuery(api: WindowsGpuApi): CounterQuery {
  const { status, handle } = api.openQuery()
  // PDH statuses must be exactly 0 and are logged as signed decimals; the DXGI results go through
  // failed and hex instead.
  if (status !== 0 || !handle) throw new Error(`PdhOpenQueryW ${status | 0}`)
  const add = (path: string): Handle => {
    const counter = api.addEnglishCounter(handle, path)
    if (counter.status === 0 && counter.handle) return counter.handle
    // The handle hasn't reached the caller yet, so nobody else could close it. If the third
    // counter fails, this also ends the two already added.
    api.closeQuery(handle)
    throw new Error(`PdhAddEnglishCounterW ${path} → ${counter.status | 0}`)
  }
  return {
    handle,
    dedicated: add(COUNTERS.dedicated),
    shared: add(COUNTERS.shared),
    engine: add(COUNTERS.engine),
    isPrimed: false,
  }
}

function readGpus(api: WindowsGpuApi, adapters: DxgiAdapter[], query: CounterQuery): GpuSample[] {
  // One collection feeds all three counters, so their values belong to the same sample.
  const status = api.collectQueryData(query.handle)
  if (status !== 0) throw new Error(`PdhCollectQueryData ${status | 0}`)
  // Read before it is set, so the first successful collection reports no load. A failed one throws
  // earlier and leaves the flag as it was.
  const { isPrimed } = query
  query.isPrimed = true

  const dedicated = usageByLuid(readCounterArray(api, query.dedicated))
  const shared = usageByLuid(readCounterArray(api, query.shared))
  const load = isPrimed ? aggregatePdhEngineUtil(readCounterArray(api, query.engine)) : new Map<string, number>()
  // The id is the place in the remembered list and therefore stays the same between calls. An
  // adapter missing from a map gets undefined for that figure, not 0.
  return adapters.map(({ key, name, vendorId, dedicatedTotalMiB, sharedTotalMiB }, index) =>
    applyGpuMemoryRollup({
      id: String(index),
      name,
      vendor: vendorFromPciId(vendorId),
      dedicatedTotalMiB,
      sharedTotalMiB,
      dedicatedUsedMiB: dedicated.get(key),
      sharedUsedMiB: shared.get(key),
      utilPct: load.get(key),
    }),
  )
}

/** The first call tells the size of the second one's buffer. A counter that can't be read has no rows. */
function readCounterArray(api: WindowsGpuApi, counter: Handle): CounterValue[] {
  // With size 0 the expected answer is PDH_MORE_DATA, not success. It may come as -2147481646,
  // hence the unsigned comparison.
  const { status, size } = api.readCounterArray(counter, 0)
  if ((status !== 0 && status >>> 0 !== PDH_MORE_DATA) || size === 0) return []
  const answer = api.readCounterArray(counter, size)
  if (answer.status !== 0) return []
  // Each instance has a status of its own, so one bad value costs only its own row.
  return answer.items.filter((item) => item.status === 0 && item.name !== '' && Number.isFinite(item.value))
}

/**
 * Bytes become MiB: 8000 * 1024² gives 8000. Names that can't be parsed are skipped, and of two
 * rows with the same key the later one wins.
 */
function usageByLuid(rows: CounterValue[]): Map<string, number> {
  return new Map(
    rows.flatMap(({ name, value }): [string, number][] => {
      const instance = parsePdhGpuInstance(name)
      return instance ? [[luidKey(instance.high, instance.low, instance.phys), bytesToMiB(value)]] : []
    }),
  )
}

/**
 * Failure is the top bit of the 32-bit code. 0x887a0002 is positive as a plain number and becomes
 * negative through "| 0"; 0 and positive codes are successes.
 */
function failed(result: number): boolean {
  return (result | 0) < 0
}

/**
 * Without ">>> 0" a code such as -2147467262 would print as -7fffbffe; with it the log shows
 * 0x80004002.
 */
function hex(result: number): string {
  return `0x${(result >>> 0).toString(16)}`
}
