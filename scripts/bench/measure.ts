/** What the benchmarks share: how they take times, and a home folder of their own. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'

/** The tests run every benchmark once in a short form, which tells whether it still works and measures nothing. */
const isShort = process.argv.includes('--short')

export const amount = (whole: number, short: number) => (isShort ? short : whole)

export async function timeOf(run: () => unknown): Promise<number> {
  const start = performance.now()
  await run()
  return performance.now() - start
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
}

export async function medianOf(measure: () => Promise<number>, rounds = amount(9, 1)): Promise<number> {
  const values: number[] = []
  for (let round = 0; round < rounds; round += 1) {
    values.push(await measure())
    // Calls from the window are apart, too.
    await setImmediate()
  }
  return median(values)
}

export function ms(time: number): string {
  return `${time.toFixed(1)} ms`
}

/** The user's data goes below an empty home folder, which is thrown away. */
export async function inEmptyHome<Result>(run: () => Promise<Result>): Promise<Result> {
  const home = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  const { HOME, USERPROFILE } = process.env
  Object.assign(process.env, { HOME: home, USERPROFILE: '' })
  try {
    return await run()
  } finally {
    // An absent variable can't be assigned: it would become the text "undefined".
    for (const [name, value] of Object.entries({ HOME, USERPROFILE })) {
      if (value === undefined) delete process.env[name]
      else process.env[name] = value
    }
    rmSync(home, { recursive: true, force: true })
  }
}
