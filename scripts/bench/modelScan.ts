/** Scanning 5,000 model files in 500 folders beside a bare listing of them, and how long others wait meanwhile. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setImmediate } from 'node:timers/promises'
import { scanGGUFLLMModels, scanModelLibrary } from '../../src/main/kernel/models/modelScans.ts'
import type { BenchRow } from '../bench.ts'

export async function bench(): Promise<BenchRow[]> {
  const ggufLLM = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  try {
    for (let folder = 0; folder < 500; folder += 1) {
      const repository = join(ggufLLM, `owner---repo${folder}`)
      mkdirSync(repository)
      for (let file = 0; file < 10; file += 1) writeFileSync(join(repository, `model-${file}.gguf`), '')
    }
    const paths = { ggufLLM, karvexLLM: '', embedding: '' }
    const bare = await median(() => readdir(ggufLLM, { recursive: true }))
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    const names = await median(() => scanGGUFLLMModels(paths))
    const library = await median(() => scanModelLibrary(paths, { warn: () => {} }))
    delay.disable()
    const reference = `bare listing ${milliseconds(bare)}, at most 3 times that`
    return [
      { name: 'names of 5,000 models', value: milliseconds(names), reference },
      { name: 'library of 5,000 models, with sizes', value: milliseconds(library), reference },
      { name: 'longest wait of others meanwhile', value: milliseconds(delay.max / 1e6), reference: 'at most 50 ms' },
    ]
  } finally {
    rmSync(ggufLLM, { recursive: true, force: true })
  }
}

async function median(run: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < 9; round += 1) {
    const start = performance.now()
    await run()
    times.push(performance.now() - start)
    // Calls from the window are apart, too.
    await setImmediate()
  }
  return times.sort((a, b) => a - b)[4]
}

function milliseconds(value: number): string {
  return `${value.toFixed(1)} ms`
}
