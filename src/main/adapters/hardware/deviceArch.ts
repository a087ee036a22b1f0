/**
 * Which devices to prefer. Every backend lists devices under ids and names of its own, so a device is told apart by
 * its name: the nearest name among the cards that are physically there says whether it is a dedicated GPU.
 */
import type { DeviceCategory } from '../../../common/types/hardware.ts'
import { ID2ARCH } from './makerData.ts'

/** The maker's GPU architectures. Only `qzt` and `hox` come as cards, the others are built into a processor. */
export type Arch = 'qzt' | 'hox' | 'jub_h' | 'sny' | 'vep' | 'fyd' | 'unknown'

const archPriority: Record<Arch, number> = { qzt: 5, hox: 4, jub_h: 3, sny: 2, vep: 2, fyd: 1, unknown: 0 }
const discreteArches = new Set<Arch>(['qzt', 'hox'])
const categoryRank: Record<DeviceCategory, number> = { dgpu: 4, igpu: 3, npu: 2, cpu: 1, unknown: 0 }

/** A card that the hardware probe has found. */
export interface ReferenceAccelerator {
  vendor: 'dravix' | 'voridu' | 'amd' | 'unknown'
  name: string
  gpuDeviceId: string | null
}

export interface NamedDevice {
  id: string
  name: string
}

export function getDeviceArch(pciDeviceId: number): Arch {
  return ID2ARCH.get(pciDeviceId) ?? 'unknown'
}

export function getArchPriority(arch: Arch): number {
  return archPriority[arch]
}

export function levenshteinDistance(a: string, b: string): number {
  const [short, long] = a.length < b.length ? [a, b] : [b, a]
  let previous = Array.from({ length: short.length + 1 }, (_, index) => index)
  for (let row = 1; row <= long.length; row++) {
    const current = [row]
    for (let column = 1; column <= short.length; column++) {
      const substitution = previous[column - 1]! + (long[row - 1] === short[column - 1] ? 0 : 1)
      current.push(Math.min(previous[column]! + 1, current[column - 1]! + 1, substitution))
    }
    previous = current
  }
  return previous[short.length]!
}

/** The device with the nearest name; of equally near ones the first. */
export function getBestDevice(devices: NamedDevice[], targetName: string): string {
  return nearest(devices, (device) => levenshteinDistance(device.name, targetName))!.item.id
}

/** The candidate whose name is surely meant: at most half of its letters and digits differ. */
export function bestNameMatch<Candidate extends { name: string }>(
  target: string,
  candidates: Candidate[],
): Candidate | undefined {
  const wanted = normalizeName(target)
  if (!wanted) return undefined
  const named = candidates.filter((candidate) => normalizeName(candidate.name))
  const best = nearest(named, (candidate) => levenshteinDistance(wanted, normalizeName(candidate.name)))
  if (!best) return undefined
  const longer = Math.max(wanted.length, normalizeName(best.item.name).length)
  return best.distance <= longer / 2 ? best.item : undefined
}

function nearest<Item>(
  items: Item[],
  distanceOf: (item: Item) => number,
): { item: Item; distance: number } | undefined {
  return items.reduce<{ item: Item; distance: number } | undefined>((best, item) => {
    const distance = distanceOf(item)
    return best && best.distance <= distance ? best : { item, distance }
  }, undefined)
}

function normalizeName(name: string): string {
  return name.toLowerCase().replace(/[^a-z0-9]/g, '')
}

/** A GPU that can't be matched for certain is never called dedicated. */
export function categorizeDevice({ id, name }: NamedDevice, reference: ReferenceAccelerator[]): DeviceCategory {
  const labels = [id.toUpperCase(), name.toUpperCase()]
  if (labels.includes('CPU')) return 'cpu'
  if (labels.some((label) => label.includes('NPU'))) return 'npu'
  const match = bestNameMatch(name, reference)
  if (match?.vendor === 'voridu') return 'dgpu'
  const isDiscrete =
    match?.vendor === 'dravix' &&
    match.gpuDeviceId !== null &&
    discreteArches.has(getDeviceArch(Number(match.gpuDeviceId)))
  return isDiscrete ? 'dgpu' : 'igpu'
}

/** Best first; devices of one category keep the backend's own order. */
export function rankDevicesByCategory<Device extends NamedDevice>(
  devices: Device[],
  reference: ReferenceAccelerator[],
): Device[] {
  const rank = (device: Device) => categoryRank[categorizeDevice(device, reference)]
  return devices.toSorted((a, b) => rank(b) - rank(a))
}
