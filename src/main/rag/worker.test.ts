/*
 * Runs the real retrieval worker as its own process and asks it to read and search small
 * documents. Each test gets a temporary folder, which holds the documents that lie in files and
 * the worker's embedding cache, and a worker that is killed when the test finishes. Documents are
 * ingested first, since a search takes the indexed documents that ingesting returns. Only the
 * search needs an embedding server, and a fake one stands in for it.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startLlamaServer } from '../../../tests/fakes/llama-server/start.ts'
import { temporaryFolder } from '../../../tests/fakes/tree.ts'
import type { IndexedDocument, ValidFileExtension } from '../../common/types/rag.ts'
import { createDocumentIndex } from './documentIndex.ts'
import { createRetrievalWorker } from './retrievalWorker.ts'
import { writePdf } from './testing/writePdf.ts'

function startWorker(folder: string) {
  const errors: string[] = []
  const worker = createRetrievalWorker({
    entry: join(import.meta.dirname, 'worker.ts'),
    embeddingCachePath: join(folder, 'cache'),
    isShuttingDown: () => true,
    logger: { info() {}, error: (text) => void errors.push(text) },
  })
  worker.spawnRetrievalUtilityProcess()
  onTestFinished(() => worker.kill())
  // The index functions are bound to this one worker, so a test with two workers must call each
  // through its own result.
  return { worker, errors, ...createDocumentIndex(worker.handleUtilityFunction) }
}

function writeDocument(folder: string, filename: string, content: string | Uint8Array): IndexedDocument {
  const filepath = join(folder, filename)
  writeFileSync(filepath, content)
  // Takes what follows the first dot, so a test's file name may hold only one: "ice.pdf" gives
  // "pdf", but "a.b.pdf" would give "b".
  const type = filename.split('.')[1] as ValidFileExtension
  return { filename, filepath, type, splitDB: [], hash: '', isChecked: true }
}

test('documents that are read at once come back to their callers, and a broken one harms none', async () => {
  const folder = temporaryFolder()
  const { ingestDocument } = startWorker(folder)
  const documents = [
    writeDocument(folder, 'broken.pdf', '%PDF-1.7'),
    writeDocument(folder, 'ice.pdf', writePdf([['Ice is cold']])),
    writeDocument(folder, 'sun.txt', 'The sun is warm'),
  ]
  // All three readings are begun before any is awaited. With Promise.all the broken document's
  // rejection would hide the other two answers.
  const answers = await Promise.allSettled(documents.map((document) => ingestDocument(document)))
  const indexed = (document: IndexedDocument, pageContent: string) => ({
    ...document,
    hash: expect.stringMatching(/^[0-9a-f]{64}$/),
    splitDB: [expect.objectContaining({ pageContent })],
  })
  expect(answers.map((answer) => (answer.status === 'fulfilled' ? answer.value : answer.reason.message))).toEqual([
    "“broken.pdf” is damaged or isn't a PDF document.",
    indexed(documents[1]!, 'Ice is cold'),
    indexed(documents[2]!, 'The sun is warm'),
  ])
})

test('a document that lies in no file is read whole, page by page', async () => {
  const { readDocumentText } = startWorker(temporaryFolder())
  const pdf = writePdf([['Page 1 of 2'], ['2 lamps']])
  // Pages are joined by a blank line, and a line that reads like a page number stays in the text.
  expect(await readDocumentText(Buffer.from(pdf), 'lamps.pdf', 'pdf')).toBe('Page 1 of 2\n\n2 lamps')
})

test('a search finds the passage again when the worker was started anew', async () => {
  const folder = temporaryFolder()
  const server = await startLlamaServer({}, ['--embedding'])
  onTestFinished(server.stop)
  const first = startWorker(folder)
  const document = await first.ingestDocument(writeDocument(folder, 'ice.md', 'Ice is cold'))
  const inquiry = {
    prompt: 'cold ice',
    ragList: [document],
    useGroupRetrieval: false,
    backendBaseUrl: server.baseUrl,
    embeddingModel: 'm',
  }
  // The second search repeats the first in the same worker; the third, below, goes to a new
  // process over the same cache folder.
  const passages = [await first.retrieveChunks(inquiry), await first.retrieveChunks(inquiry)]
  first.worker.kill()
  const second = startWorker(folder)
  passages.push(await second.retrieveChunks(inquiry))

  // The document has a single passage, so each of the three searches must return exactly its
  // splitDB.
  expect(passages).toEqual([document.splitDB, document.splitDB, document.splitDB])
  expect([...first.errors, ...second.errors]).toEqual([])
})
