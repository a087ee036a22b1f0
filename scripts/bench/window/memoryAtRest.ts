/** What the application's two processes take when nobody has asked anything of them for a while. */
import { readFile } from 'node:fs/promises'
import type { App } from '../../../tests/e2e/app.ts'
import { processesOf } from '../../../tests/e2e/leftovers.ts'
import { amount } from '../measure.ts'

const PAUSE_MS = amount(35_000, 0)

export async function memoryAtRest({ page, process: main, folders }: App): Promise<{ page: string; main: string }> {
  await page.waitForTimeout(PAUSE_MS)
  const pages = processesOf(folders).filter((line) => line.includes('--type=renderer'))
  const ofPages = await Promise.all(pages.map((line) => privateMemory(parseInt(line))))
  return { page: `${Math.max(...ofPages)} MB`, main: `${await privateMemory(main.pid!)} MB` }
}

/** Megabytes that no other process shares. */
async function privateMemory(pid: number): Promise<number> {
  const rows = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8')
  const kilobytes = Array.from(rows.matchAll(/^Private_(?:Clean|Dirty):\s+(\d+)/gm), ([, size]) => Number(size))
  return Math.round(kilobytes.reduce((sum, size) => sum + size, 0) / 1024)
}
