/**
 * Runs the benchmarks in scripts/bench/. Each prints its figure beside a reference that was measured in the same run.
 * With --short each only runs once through little data, so that the tests notice a broken one; that measures nothing, so they run side by
 * side.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { pathToFileURL } from 'node:url'
import { buildIfChanged } from './buildIfChanged.ts'
import { installRequirements, usePython } from './requirements.ts'

export interface BenchRow {
  name: string
  value: string
  reference: string
}

const folder = join(import.meta.dirname, 'bench')
const wanted = process.argv.slice(2).filter((word) => !word.startsWith('--'))
await installRequirements()
usePython()
await buildIfChanged()

/** Files by name; those in `window/` run in the browser, whose types they need. */
const files = new Map(
  [folder, join(folder, 'window')].flatMap((place) =>
    readdirSync(place)
      .filter((file) => file.endsWith('.ts'))
      .map((file) => [file.replace(/\.ts$/, ''), join(place, file)]),
  ),
)
const names = [...files.keys()].filter((name) => wanted.length === 0 || wanted.includes(name)).sort()

if (process.argv.includes('--short') && names.length > 1) await runSideBySide(names)
else for (const name of names) await run(name)

async function run(name: string): Promise<void> {
  const { bench } = (await import(pathToFileURL(files.get(name)!).href)) as { bench?: () => Promise<BenchRow[]> }
  if (!bench) return
  console.log(`\n${name}`)
  for (const row of await bench()) console.log(`  ${row.name.padEnd(56)} ${row.value.padStart(16)}   ${row.reference}`)
}

/** Each in a process of its own: they change what a process has only once, such as its home folder. */
async function runSideBySide(waiting: string[]): Promise<void> {
  async function runNext(): Promise<void> {
    const name = waiting.shift()
    if (!name) return
    const child = spawn(process.execPath, [import.meta.filename, name, '--short'], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const [output, [code]] = await Promise.all([text(child.stdout), once(child, 'close')])
    process.stdout.write(output)
    if (code !== 0) {
      console.error(`${name} failed`)
      process.exitCode = 1
    }
    await runNext()
  }
  const atATime = Math.max(1, Math.min(4, Math.floor(availableParallelism() / 2)))
  await Promise.all(Array.from({ length: atATime }, runNext))
}
