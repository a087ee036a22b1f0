/** Scanning 5,000 model files in 500 folders beside a bare listing of them, and how long others wait meanwhile. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { scanGGUFLLMModels, scanModelLibrary } from '../../src/main/models/modelScans.ts'
import type { BenchRow } from '../bench.ts'
import { medianOf, ms, timeOf } from './measure.ts'

export async function bench(): Promise<BenchRow[]> {
  const ggufLLM = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  try {
    for (let folder = 0; folder < 500; folder += 1) {
      // 500 folders of ten empty files each. Their content plays no part in the measurement, and
      // empty files are quick to make.
      const repository = join(ggufLLM, `owner---repo${folder}`)
      mkdirSync(repository)
      for (let file = 0; file < 10; file += 1) writeFileSync(join(repository, `model-${file}.gguf`), '')
    }
    const paths = { ggufLLM, karvexLLM: '', embedding: '' }
    const log = { warn: () => {} }
    // The yardstick for both scans: it walks the same tree, but does nothing with the 5,500 names
    // of files and folders it finds.
    const bare = await medianOf(() => timeOf(() => readdir(ggufLLM, { recursive: true })))
    // Started after the bare listing and stopped after the second scan, so the longest wait
    // belongs to the scans and the short pauses between their rounds.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    const names = await medianOf(() => timeOf(() => scanGGUFLLMModels(paths, log)))
    const library = await medianOf(() => timeOf(() => scanModelLibrary(paths, log)))
    // The histogram counts in nanoseconds, so a maximum of 12,000,000 is shown as 12.0 ms. It
    // covers every round of both scans: one slow round is enough to raise it, while the medians
    // above would hide it.
    delay.disable()
    const reference = `bare listing ${ms(bare)}, at most 3 times that`
    return [
      { name: 'names of 5,000 models', value: ms(names), reference },
      { name: 'library of 5,000 models, with sizes', value: ms(library), reference },
      { name: 'longest wait of others meanwhile', value: ms(delay.max / 1e6), reference: 'at most 50 ms' },
    ]
  } finally {
    rmSync(ggufLLM, { recursive: true, force: true })
  }
}
