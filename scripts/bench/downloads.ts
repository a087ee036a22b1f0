/** How long a model takes that the hub sends at a limited speed over each connection, beside aria2c with as many of them. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startHub } from '../../tests/fakes/hub/hub.ts'
import { startAiBackend } from '../../tests/services/startAiBackend.ts'
import type { BenchRow } from '../bench.ts'
import { amount } from './measure.ts'

const MEGABYTE = 1_000_000
const SIZE = amount(240, 20) * MEGABYTE
const ONE = 'maker/one/large.bin'
/**
 * A quarter each, such as 60 MB of 240, so that both repositories have the same total and their
 * times can be compared.
 */
const SHARDS = Object.fromEntries([1, 2, 3, 4].map((shard) => [`shard-${shard}.bin`, SIZE / 4]))

export async function bench(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  const hub = await startHub({ 'maker/one': { files: { 'large.bin': SIZE } }, 'maker/several': { files: SHARDS } })
  const service = await startAiBackend(hub.url)

  async function download(repo_id: string): Promise<string> {
    return seconds(async () => {
      const wanted = [{ repo_id, type: 'ggufLLM', backend: 'llama_cpp', model_path: join(folder, 'models') }]
      // The download runs by being read to its end. Failures arrive as messages, not as
      // exceptions, so they are thrown here; otherwise a broken download would pass for a quick
      // one.
      for await (const { type, message } of service.download(wanted))
        if (type === 'error') throw new Error(`${message}`)
    })
  }

  async function aria2c(): Promise<string> {
    const address = `${hub.url}/maker/one/resolve/main/large.bin`
    // Up to eight connections to the server and eight parts, none split below 1 MB, and no space
    // reserved on the disk beforehand.
    const args = ['-q', '-x8', '-s8', '-k1M', '--file-allocation=none', '-d', folder, '-o', 'reference.bin', address]
    const time = await seconds(async () => {
      // If aria2c isn't installed, `once` rejects with the error event. The catch below turns that
      // into the text of the reference, so the other figures are still shown.
      const [code] = (await once(spawn('aria2c', args, { stdio: 'ignore' }), 'exit')) as [number]
      if (code !== 0) throw new Error(`aria2c ended with ${code}`)
    }).catch((error: Error) => error.message)
    // The next run has to start from nothing. After a failure there may be no file, which `force`
    // allows.
    rmSync(join(folder, 'reference.bin'), { force: true })
    return `aria2c: ${time}`
  }

  try {
    const rows: BenchRow[] = []
    for (const limit of [20, undefined]) {
      for (const [name, repository] of [
        ['one file', ONE],
        ['four files', 'maker/several'],
      ] as const) {
        const files = repository === ONE ? [ONE] : Object.keys(SHARDS).map((shard) => `${repository}/${shard}`)
        // The large file is included in the round of four files too, because aria2c fetches it for
        // every row and must meet the same limit.
        for (const file of [ONE, ...files]) hub.behave(file, limit ? { bytesPerSecond: limit * MEGABYTE } : undefined)
        const speed = limit ? `${limit} MB/s a connection` : 'no limit'
        const value = await download(repository)
        // The download has ended before aria2c starts, so the two don't compete.
        rows.push({ name: `${SIZE / MEGABYTE} MB in ${name}, ${speed}`, value, reference: await aria2c() })
        // Otherwise the next round would find the files of this one already in place.
        rmSync(join(folder, 'models'), { recursive: true, force: true })
      }
    }
    return rows
  } finally {
    // The service goes first, since it loads from the hub and writes into the folder.
    await service.stop()
    hub.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function seconds(work: () => Promise<void>): Promise<string> {
  const start = performance.now()
  await work()
  return `${((performance.now() - start) / 1000).toFixed(2)} s`
}
