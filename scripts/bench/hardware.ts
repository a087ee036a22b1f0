/**
 * What sampling the machine costs this process, beside the tools' own time, and how long judging a long list of models
 * takes.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { estimateLlamaCppVram } from '../../src/common/lib/vram/estimate.ts'
import { createComputeMetricsSampler } from '../../src/main/adapters/hardware/metrics/sampler.ts'
import type { BenchRow } from '../bench.ts'
import { amount } from './measure.ts'

const REAL_INTERVAL_MS = 2000
const MEASURE_MS = amount(5000, 200)

export async function bench(): Promise<BenchRow[]> {
  // What the process uses while it merely waits, over an equally long time, to be taken off the
  // busy figure.
  const idle = await cpuTimeOf(async () => {})
  let samples = 0
  // Far more often than in real use: 5 seconds give room for about 100 samples instead of two or
  // three, so their small cost stands out.
  const sampler = createComputeMetricsSampler({ intervalMs: 50, log: { info() {}, warn() {} } })
  sampler.setComputeMetricsSink(() => void (samples += 1))
  const busy = await cpuTimeOf(async () => sampler.startComputeMetricsSampler())
  sampler.stopComputeMetricsSampler()
  // The cost of one sample as a part of the real interval. With 400 ms busy, 100 ms idle and 100
  // samples, one costs 3 ms, which is 0.15 % of 2,000 ms. A difference below zero is noise and
  // counts as none.
  const share = (Math.max(0, busy - idle) / samples / REAL_INTERVAL_MS) * 100

  const arch = {
    blockCount: 64,
    embeddingLength: 5120,
    headCount: 40,
    headCountKv: 8,
    vocabSize: 150_000,
    slidingWindow: 1024,
  }
  const start = performance.now()
  // 300 estimates stand for 100 models at three sizes. The context size differs in every call, so
  // no two have the same input.
  for (let model = 0; model < 300; model += 1)
    estimateLlamaCppVram({ arch, weightsBytes: 1e10, contextSize: 8192 + model })
  const judging = performance.now() - start
  return [
    { name: 'sampling every 2 seconds', value: `${share.toFixed(2)} % of a core`, reference: 'at most 0.5 %' },
    { name: 'judging 100 models at three context sizes', value: `${judging.toFixed(1)} ms`, reference: 'at most 5 ms' },
  ]
}

/**
 * Counts the processor time of this process, not that of tools it starts. The work only sets
 * things going; what it causes falls into the wait that follows. The microseconds are returned as
 * milliseconds.
 */
async function cpuTimeOf(work: () => Promise<void>): Promise<number> {
  const before = process.cpuUsage()
  await work()
  await delay(MEASURE_MS)
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}
