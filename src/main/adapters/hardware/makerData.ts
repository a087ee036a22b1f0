/**
 * What the probes must know about the makers of the hardware. Every value in this file is a placeholder of the right
 * form: whoever ships a release puts the makers' published ids and names in their place. Code and tests read only
 * this file, so nothing else changes with them.
 */
import type { Arch } from './deviceArch.ts'

/** PCI vendor id of the maker's cards, as four hexadecimal digits. */
export const DRAVIX_PCI_VENDOR = 'd7a1'

/** The maker's name as the PCI database spells it. */
export const DRAVIX_COMPANY_NAME = 'Dravix Corporation'

/** The PC maker whose branding the application carries on its machines, as the firmware spells it. */
export const OSKIR_COMPANY_NAME = 'Oskir Inc.'

const deviceIds: Record<Exclude<Arch, 'unknown'>, number[]> = {
  hox: consecutive(0x1000, 37),
  qzt: consecutive(0x2000, 14),
  fyd: consecutive(0x3000, 4),
  vep: consecutive(0x4000, 3),
  jub_h: consecutive(0x5000, 2),
  sny: consecutive(0x6000, 2),
}

/** The architecture of every known card by its PCI device id. */
export const ID2ARCH: ReadonlyMap<number, Arch> = new Map(
  Object.entries(deviceIds).flatMap(([arch, ids]) => ids.map((id): [number, Arch] => [id, arch as Arch])),
)

function consecutive(first: number, count: number): number[] {
  return Array.from({ length: count }, (_, index) => first + index)
}
