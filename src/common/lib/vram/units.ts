/**
 * Converts byte counts to binary mebibytes and back without rounding, fractions included.
 */
export const MIB = 1024 ** 2
export const GIB = 1024 ** 3

export function bytesToMiB(bytes: number): number {
  return bytes / MIB
}

export function mibToBytes(mib: number): number {
  return mib * MIB
}
