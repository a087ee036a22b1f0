/** What the window has to load before it shows anything, and how long it takes from the page's start to the workbench. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { startApp } from '../../../tests/e2e/app.ts'
import type { BenchRow } from '../../bench.ts'
import { amount, median } from '../measure.ts'

/**
 * How many times opening() reloads the window; the row shows the middle of the measured times.
 */
const ROUNDS = amount(7, 1)

export async function bench(): Promise<BenchRow[]> {
  return [
    {
      name: 'first scripts, compressed',
      value: `${Math.round(firstScriptBytes() / 1024)} KB`,
      reference: 'at most 350 KB',
    },
    await opening(),
  ]
}

/** Everything that the document names; what is loaded on demand comes later. */
function firstScriptBytes(): number {
  const window = join(import.meta.dirname, '..', '..', '..', 'dist', 'window')
  // The set counts a script once even where the document names it twice. Without a match it is
  // empty, and the row reads 0 KB.
  const scripts = new Set(readFileSync(join(window, 'index.html'), 'utf8').match(/assets\/[^"]+\.js/g))
  // Each file is compressed by itself, and the sizes are added up.
  return [...scripts].reduce((sum, script) => sum + gzipSync(readFileSync(join(window, script))).length, 0)
}

async function opening(): Promise<BenchRow> {
  const app = await startApp()
  try {
    const times: { painted: number; open: number }[] = []
    for (let round = 0; round < ROUNDS; round += 1) {
      // With 'commit' the reload returns as soon as the new document starts to arrive, so the wait
      // for the header concerns the new page.
      await app.page.reload({ waitUntil: 'commit' })
      await app.page.locator('header').waitFor()
      times.push(
        await app.page.evaluate(() => ({
          painted: performance.getEntriesByName('first-paint')[0]?.startTime ?? 0,
          open: performance.getEntriesByName('window-open')[0]?.startTime ?? performance.now(),
        })),
      )
    }
    // Each figure has its own median, so the two may come from different rounds.
    const middle = (of: 'painted' | 'open') => Math.round(median(times.map((time) => time[of])))
    return {
      name: 'window open, its stores filled',
      value: `${middle('open')} ms`,
      reference: `its empty frame ${middle('painted')} ms`,
    }
  } finally {
    // Also runs when a round fails, so that no application is left open.
    await app.stop()
  }
}
