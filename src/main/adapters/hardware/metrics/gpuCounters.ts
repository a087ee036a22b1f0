/**
 * The rules by which the operating system's GPU counters become the figures that Windows' own Task Manager shows, and by which
 * the GPU tools complete them. Adapters have no name in the counters; a key made of their identifier joins the two.
 */
import { DISCRETE_DEDICATED_MIB, namesOverlap } from '../../../../common/lib/compute/figures.ts'
import type { GpuSample, GpuVendor } from '../../../../common/types/compute.ts'
import { DRAVIX_PCI_VENDOR } from '../makerData.ts'

/** What the name of a counter's instance says. */
interface PdhGpuInstance {
  /** Of an instance that counts one process only. */
  processId?: number
  high: number
  low: number
  /** Which of the adapters under one identifier. */
  phys: number
  engine?: number
  engineType?: string
}

export interface CounterValue {
  name: string
  value: number
}

const VORIDU_PCI_VENDOR = 0x10de
const INSTANCE_NAME = /^(?:pid_(\d+)_)?luid_0x([\da-f]+)_0x([\da-f]+)(?:_phys_(\d+))?(?:_eng_(\d+)_engtype_(.*))?$/is

export function parsePdhGpuInstance(name: string): PdhGpuInstance | undefined {
  const parts = INSTANCE_NAME.exec(name.trim().replace(/^\\+/, ''))
  if (!parts) return undefined
  const [, processId, high, low, phys = '0', engine, engineType] = parts
  return {
    ...(processId !== undefined && { processId: Number(processId) }),
    high: Number.parseInt(high!, 16),
    low: Number.parseInt(low!, 16),
    phys: Number(phys),
    ...(engine !== undefined && { engine: Number(engine), engineType }),
  }
}

/** Equal for the signed halves of the adapter list and the hexadecimal ones of the counters. */
export function luidKey(high: number, low: number, phys = 0): string {
  return [high >>> 0, low >>> 0, phys].join(':')
}

export function vendorFromPciId(vendorId: number): GpuVendor {
  if (vendorId === Number.parseInt(DRAVIX_PCI_VENDOR, 16)) return 'dravix'
  return vendorId === VORIDU_PCI_VENDOR ? 'voridu' : 'unknown'
}

/**
 * The memory in use and its capacity: of a card its own memory; of a GPU in the processor, whose own part is small, the
 * shared memory as well.
 */
export function applyGpuMemoryRollup(gpu: GpuSample): GpuSample {
  const { dedicatedUsedMiB, dedicatedTotalMiB, sharedUsedMiB, sharedTotalMiB } = gpu
  if (dedicatedTotalMiB === undefined && sharedTotalMiB === undefined) return gpu
  if ((dedicatedTotalMiB ?? 0) >= DISCRETE_DEDICATED_MIB) {
    return { ...gpu, memUsedMiB: dedicatedUsedMiB, memTotalMiB: dedicatedTotalMiB }
  }
  return {
    ...gpu,
    memUsedMiB: sumOfKnown(dedicatedUsedMiB, sharedUsedMiB),
    memTotalMiB: sumOfKnown(dedicatedTotalMiB, sharedTotalMiB) || undefined,
  }
}

/** How busy each adapter's busiest engine is, in percent. The counters tell each process's share of each engine. */
export function aggregatePdhEngineUtil(rows: readonly CounterValue[]): Map<string, number> {
  const engines = new Map<string, { adapter: string; sum: number }>()
  for (const { name, value } of rows) {
    const instance = parsePdhGpuInstance(name)
    if (instance?.engine === undefined || !Number.isFinite(value)) continue
    const adapter = luidKey(instance.high, instance.low, instance.phys)
    const key = `${adapter}:${instance.engine}:${instance.engineType}`
    engines.set(key, { adapter, sum: (engines.get(key)?.sum ?? 0) + Math.max(0, value) })
  }
  const busiest = new Map<string, number>()
  for (const { adapter, sum } of engines.values())
    busiest.set(adapter, Math.min(100, Math.max(busiest.get(adapter) ?? 0, sum)))
  return busiest
}

/** The counters' rows with the clock and the power that only a tool knows. Memory and load stay the counters'. */
export function overlaySmiOntoWddm(counterRows: GpuSample[], toolRows: GpuSample[]): GpuSample[] {
  if (counterRows.length === 0) return toolRows
  return counterRows.map((row) => {
    const tool = toolRows.find(({ name }) => namesOverlap(name, row.name))
    return { ...row, freqMHz: tool?.freqMHz ?? row.freqMHz, powerW: tool?.powerW ?? row.powerW }
  })
}

export function omitSmiUtilization(rows: GpuSample[]): GpuSample[] {
  return rows.map(({ utilPct: _utilPct, ...row }) => row)
}

/** Nothing when neither is known. */
function sumOfKnown(one?: number, other?: number): number | undefined {
  return one === undefined && other === undefined ? undefined : (one ?? 0) + (other ?? 0)
}
