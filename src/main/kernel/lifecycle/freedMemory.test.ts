/*
 * Measures, on Linux, whether resident memory falls once most of a large allocation has been
 * dropped.
 */
import { expect, test } from 'vitest'
import { giveBackFreedMemory } from './freedMemory.ts'

test.runIf(process.platform === 'linux')(
  'what was freed goes back to the system, also from between what is still used',
  async () => {
    const used = allocateAndFreeMost()
    const before = process.memoryUsage.rss()
    await giveBackFreedMemory()
    expect([used.length, before - process.memoryUsage.rss() > 100e6]).toEqual([1000, true])
  },
)

function allocateAndFreeMost() {
  // About 180 MB, of which every 200th buffer stays: the 1000 survivors lie scattered among the
  // freed ones.
  return Array.from({ length: 200_000 }, () => Buffer.allocUnsafeSlow(900)).filter((_, index) => index % 200 === 0)
}
