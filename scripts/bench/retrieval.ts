/**
 * Reading 1,000 pages and searching 100,000 chunks, both asked as the application asks: in the retrieval worker, from
 * a process that has other things to do.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { json } from 'node:stream/consumers'
import type { IndexedDocument } from '../../src/common/types/rag.ts'
import { createDocumentIndex, type DocumentIndex } from '../../src/main/rag/documentIndex.ts'
import { readPdf } from '../../src/main/rag/reading/pdf/readPdf.ts'
import { createRetrievalWorker } from '../../src/main/rag/retrievalWorker.ts'
import { findBestChunks } from '../../src/main/rag/search/bestChunks.ts'
import { EmbeddingCache } from '../../src/main/rag/search/embeddingCache.ts'
import { writePdf } from '../../src/main/rag/testing/writePdf.ts'
import type { BenchRow } from '../bench.ts'
import { amount, medianOf, ms, timeOf } from './measure.ts'

const DIMENSIONS = 768
/**
 * The short form changes the amounts but not the names of the search rows, which go on saying
 * 100,000.
 */
const CHUNKS = amount(100_000, 1000)
const PAGES = amount(1000, 10)

export async function bench(): Promise<BenchRow[]> {
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-bench-'))
  // Runs the built worker from dist, so changes to its source show here after a build.
  const worker = createRetrievalWorker({
    entry: join(import.meta.dirname, '../../dist/retrievalWorker.js'),
    embeddingCachePath: folder,
    isShuttingDown: () => true,
    logger: { info() {}, error: (text) => console.error(text) },
  })
  const server = createServer(async (request, response) => {
    const { input } = (await json(request)) as { input: string[] }
    // Stands in for the embedding server and gives each text the vector of chunk 0, which makes
    // that chunk the best match for the question. The spread matters: JSON would write a typed
    // array as an object with numbered keys.
    response.end(JSON.stringify({ data: input.map((_, index) => ({ index, embedding: [...vectorOf(0)] })) }))
  }).listen(0, '127.0.0.1')
  worker.spawnRetrievalUtilityProcess()
  try {
    // The port is chosen by the system and known only from here on. Nothing may be awaited between
    // `listen` and this line, or the event could pass unheard and the wait would never end.
    await once(server, 'listening')
    const index = createDocumentIndex(worker.handleUtilityFunction)
    const { port } = server.address() as AddressInfo
    // The second part starts when the first is done, so reading and searching don't disturb each
    // other.
    return [...(await benchReading(index, folder)), ...(await benchSearch(index, folder, port))]
  } finally {
    // The worker uses the folder for its embeddings, so it is stopped before the folder is
    // removed.
    worker.kill()
    server.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function benchReading({ ingestDocument }: DocumentIndex, folder: string): Promise<BenchRow[]> {
  const filepath = join(folder, 'book.pdf')
  const lines = Array.from({ length: 45 }, (_, line) => `Line ${line} says what a line says, and some more words.`)
  // Every page has the same 45 lines, which makes 45,000 lines for 1,000 pages.
  const book = writePdf(Array.from({ length: PAGES }, () => lines))
  writeFileSync(filepath, book)
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const time = await timeOf(() =>
    ingestDocument({ filename: 'book.pdf', filepath, type: 'pdf', splitDB: [], hash: '', isChecked: true }),
  )
  // Stopped before the bare reading, which runs in this very process and would otherwise be
  // counted as a wait.
  delay.disable()
  const bare = await timeOf(() => readPdf(book))
  return [
    { name: `${PAGES} pages of a PDF document`, value: ms(time), reference: `${ms(bare)} for PDFium alone` },
    { name: 'longest wait of the main process meanwhile', value: ms(delay.max / 1e6), reference: 'at most 50 ms' },
  ]
}

/** The vectors come from the disk, as after a restart; a real server would need minutes to make them. */
async function benchSearch({ retrieveChunks }: DocumentIndex, folder: string, port: number): Promise<BenchRow[]> {
  // The number at the front makes each text different; the filling brings all of them to 500
  // characters.
  const texts = Array.from({ length: CHUNKS }, (_, chunk) => `Chunk ${chunk} `.padEnd(500, 'of a long document '))
  // One flat array with a row for each chunk: chunk 2 starts at 2 × 768 = 1,536. The full size
  // takes 307,200,000 bytes, at four for each number.
  const rows = new Float32Array(CHUNKS * DIMENSIONS)
  for (let chunk = 0; chunk < CHUNKS; chunk += 1) rows.set(vectorOf(chunk), chunk * DIMENSIONS)
  // Has to be finished before the first search. The folder, the name 'model' and the texts are the
  // same as those the search uses below, so it can find the vectors there.
  await (await EmbeddingCache.open(folder, 'model', DIMENSIONS)).add(texts, rows)
  const source = '/library.txt'
  const splitDB = texts.map((pageContent, line) => ({
    pageContent,
    metadata: { source, loc: { lines: { from: line, to: line } } },
  }))
  const library: IndexedDocument = {
    filename: 'library.txt',
    filepath: source,
    type: 'txt',
    hash: 'library',
    isChecked: true,
    splitDB,
  }
  const search = () =>
    retrieveChunks({
      prompt: 'Which?',
      ragList: [library],
      useGroupRetrieval: false,
      backendBaseUrl: `http://127.0.0.1:${port}`,
      embeddingModel: 'model',
    })
  // Timed once and by itself, because it can't be repeated: the searches after it find the worker
  // prepared.
  const first = await timeOf(search)
  const later = await medianOf(() => timeOf(search))
  // The same comparison over the same rows, but in this process, without the worker, the request
  // for the question's vector or the way between them.
  const bare = await medianOf(() => timeOf(() => findBestChunks(vectorOf(0), rows, 6)))
  return [
    { name: 'first search over 100,000 chunks', value: ms(first), reference: 'sends them and reads their vectors' },
    { name: 'every later one', value: ms(later), reference: `${ms(bare)} for the comparison alone; at most 200 ms` },
  ]
}

/** Of length 1, and each a little further from the first. */
function vectorOf(chunk: number): Float32Array {
  const vector = new Float32Array(DIMENSIONS)
  // Angles run from 0 to just below 1 radian, where the cosine falls steadily, so similarity to
  // chunk 0 shrinks with the number. Of 100,000, chunk 50,000 has the angle 0.5 and a similarity
  // of about 0.88.
  const angle = chunk / CHUNKS
  vector[0] = Math.cos(angle)
  // The place moves through 1 to 767 and never meets 0, so the cosine isn't overwritten. The
  // squares of the two numbers add up to 1.
  vector[1 + (chunk % (DIMENSIONS - 1))] = Math.sin(angle)
  return vector
}
