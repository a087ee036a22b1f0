/**
 * Reading 1,000 pages and searching 100,000 chunks, both asked as the application asks: in the retrieval worker, from
 * a process that has other things to do.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { IndexedDocument } from '../../src/common/types/rag.ts'
import { createRetrievalWorker } from '../../src/main/kernel/retrievalWorker.ts'
import { createDocumentIndex, type DocumentIndex } from '../../src/main/rag/documentIndex.ts'
import { findBestChunks } from '../../src/main/rag/search/bestChunks.ts'
import { EmbeddingCache } from '../../src/main/rag/search/embeddingCache.ts'
import { writePdf } from '../../src/main/rag/testing/writePdf.ts'
import type { BenchRow } from '../bench.ts'

const DIMENSIONS = 768
const CHUNKS = 100_000
const PAGES = 1000

export async function bench(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  const worker = createRetrievalWorker({
    entry: join(import.meta.dirname, '../../dist/retrievalWorker.js'),
    embeddingCachePath: folder,
    isShuttingDown: () => true,
    logger: { info() {}, error: text => console.error(text) },
  })
  const server = createServer((_request, response) => {
    response.end(JSON.stringify({ data: [{ index: 0, embedding: [...vectorOf(0)] }] }))
  }).listen(0, '127.0.0.1')
  worker.spawnRetrievalUtilityProcess()
  try {
    const index = createDocumentIndex(worker.handleUtilityFunction)
    return [...await benchReading(index, folder), ...await benchSearch(index, folder, server.address() as AddressInfo)]
  } finally {
    worker.kill()
    server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function benchReading({ ingestDocument }: DocumentIndex, folder: string): Promise<BenchRow[]> {
  const filepath = join(folder, 'book.pdf')
  const lines = Array.from({ length: 45 }, (_, line) => `Line ${line} says what a line of a usual book says, and then some more words.`)
  writeFileSync(filepath, writePdf(Array.from({ length: PAGES }, () => lines)))
  const stub: IndexedDocument = { filename: 'book.pdf', filepath, type: 'pdf', splitDB: [], hash: '', isChecked: true }
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const time = await measure(() => ingestDocument(stub))
  delay.disable()
  return [
    { name: `${PAGES} pages of a PDF document, ready to be searched`, value: milliseconds(time), reference: 'at most 5 s' },
    { name: 'longest wait of the main process meanwhile', value: milliseconds(delay.max / 1e6), reference: 'at most 50 ms' },
  ]
}

/** The vectors come from the disk, as after a restart; a real server would need minutes to make them. */
async function benchSearch({ retrieveChunks }: DocumentIndex, folder: string, { port }: AddressInfo): Promise<BenchRow[]> {
  const texts = Array.from({ length: CHUNKS }, (_, chunk) => `Chunk ${chunk} `.padEnd(500, 'of a long document '))
  const rows = new Float32Array(CHUNKS * DIMENSIONS)
  for (let chunk = 0; chunk < CHUNKS; chunk += 1) rows.set(vectorOf(chunk), chunk * DIMENSIONS)
  await (await EmbeddingCache.open(folder, 'model', DIMENSIONS)).add(texts, rows)
  const library: IndexedDocument = {
    filename: 'library.txt', filepath: '/library.txt', type: 'txt', hash: 'library', isChecked: true,
    splitDB: texts.map((pageContent, line) => ({ pageContent, metadata: { source: '/library.txt', loc: { lines: { from: line, to: line } } } })),
  }
  const search = () => retrieveChunks({
    prompt: 'Which?', ragList: [library], backendBaseUrl: `http://127.0.0.1:${port}`, embeddingModel: 'model', useGroupRetrieval: false,
  })
  const first = await measure(search)
  const later = await median(search)
  const bare = await median(async () => findBestChunks(vectorOf(0), rows, 6))
  return [
    { name: 'first search over 100,000 chunks', value: milliseconds(first), reference: 'sends them and reads their vectors' },
    { name: 'every later search', value: milliseconds(later), reference: `comparing the vectors alone ${milliseconds(bare)}; at most 200 ms` },
  ]
}

/** Of length 1, and each a little further from the first. */
function vectorOf(chunk: number): Float32Array {
  const vector = new Float32Array(DIMENSIONS)
  const angle = chunk / CHUNKS
  vector[0] = Math.cos(angle)
  vector[1 + (chunk % (DIMENSIONS - 1))] = Math.sin(angle)
  return vector
}

async function median(run: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < 9; round += 1) times.push(await measure(run))
  return times.sort((a, b) => a - b)[4]!
}

async function measure(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await run()
  return performance.now() - start
}

function milliseconds(value: number): string {
  return `${value.toFixed(0)} ms`
}
