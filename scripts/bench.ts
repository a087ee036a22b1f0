/**
 * Runs the benchmarks in scripts/bench/. Each prints its figure beside a reference that was measured in the same run.
 * With --short each only runs once through little data, so that the tests notice a broken one.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { buildIfChanged } from './buildIfChanged.ts'
import { installRequirements } from './requirements.ts'

export interface BenchRow {
  name: string
  value: string
  reference: string
}

const folder = join(import.meta.dirname, 'bench')
const wanted = process.argv.slice(2).filter((word) => !word.startsWith('--'))
await installRequirements()
await buildIfChanged()

for (const file of readdirSync(folder)
  .filter((name) => name.endsWith('.ts'))
  .sort()) {
  const name = file.replace(/\.ts$/, '')
  if (wanted.length > 0 && !wanted.includes(name)) continue
  const { bench } = (await import(join(folder, file))) as { bench?: () => Promise<BenchRow[]> }
  if (!bench) continue
  console.log(`\n${name}`)
  for (const row of await bench()) console.log(`  ${row.name.padEnd(56)} ${row.value.padStart(16)}   ${row.reference}`)
}
