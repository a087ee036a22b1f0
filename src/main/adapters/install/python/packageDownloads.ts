/**
 * How far uv is with the packages that it downloads. It tells which ones and how large they are, but not how much of them is
 * here: that shows in its cache, where they are unpacked as they arrive.
 */
import { setTimeout as delay } from 'node:timers/promises'

export type OnDownload = (received: number, total: number) => void

const UNITS: Record<string, number> = { B: 1, KiB: 2 ** 10, MiB: 2 ** 20, GiB: 2 ** 30 }
/** How much larger packages get when they are unpacked: 1.8 for PyTorch with its libraries, which are most of it. */
const UNPACKED = 1.8
const WORTH_TELLING = 20 * 2 ** 20

export function createPackageDownloads(onDownload: OnDownload, cacheSize: () => Promise<number>, over: AbortSignal) {
  const sizes = new Map<string, number>()
  const finished = new Set<string>()
  let farthest = 0

  /** Takes the growth of the cache since the beginning. */
  function tell(growth: number): void {
    const total = [...sizes.values()].reduce((sum, size) => sum + size, 0)
    const whole = [...finished].reduce((sum, name) => sum + (sizes.get(name) ?? 0), 0)
    farthest = Math.max(farthest, whole, Math.min(growth / UNPACKED, total * 0.99))
    if (total > WORTH_TELLING) onDownload(Math.min(farthest, total), total)
  }

  /** Looks at the cache from time to time, until the run is over. */
  async function watch(): Promise<void> {
    const before = await cacheSize()
    while (!over.aborted) {
      await delay(1000, undefined, { signal: over }).catch(() => undefined)
      if (!over.aborted) tell((await cacheSize()) - before)
    }
  }

  return {
    tell,

    hear(line: string): void {
      const [, name, size, unit] = /^Downloading (\S+) \(([\d.]+)([KMG]?i?B)\)$/.exec(line.trim()) ?? []
      if (name && sizes.size === 0) void watch()
      if (name) sizes.set(name, Number(size) * (UNITS[unit!] ?? 1))
      const [, done] = /^Downloaded (\S+)$/.exec(line.trim()) ?? []
      if (done) finished.add(done)
    },
  }
}
