/**
 * The retrieval worker: a process of its own that reads documents and searches them, started and asked by
 * retrievalWorker.ts. The threads that read one document each run this very script, so that the worker is one
 * program wherever it is shipped.
 */
import { isMainThread, parentPort, workerData } from 'node:worker_threads'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { createDocumentReader, type ReadingResult } from './reading/documentReader.ts'
import type { RetrievalWorkerAnswer, RetrievalWorkerMessage } from './retrievalWorker.ts'
import { buildMergedGroups } from './search/mergedGroups.ts'
import { createSearch } from './search/search.ts'

type Request = Exclude<RetrievalWorkerMessage, { type: 'init' | 'stop' }>

if (isMainThread) serve()
else await readInThisThread()

function serve() {
  const readDocument = createDocumentReader(import.meta.filename)
  let search: ReturnType<typeof createSearch>
  const running = new Map<string, AbortController>()

  process.on('message', async (message: RetrievalWorkerMessage) => {
    if (message.type === 'init') {
      search = createSearch(message.embeddingCachePath)
      return
    }
    const { id, type } = message
    if (type === 'stop') return running.get(id)?.abort()
    running.set(id, new AbortController())
    let answer: RetrievalWorkerAnswer
    try {
      answer = { id, type, returnValue: await handle(message) }
    } catch (error) {
      answer = { id, type, error: extractMessage(error) }
    }
    running.delete(id)
    process.send?.(answer)
  })
  // Documents may still be read when the application has gone.
  process.on('disconnect', () => process.exit())

  async function handle({ id, type, args }: Request): Promise<unknown> {
    switch (type) {
      case 'addDocumentToRAGList': {
        const { filename, filepath, type } = args.document
        const { splitDB, hash } = await readDocument({ filename, filepath, type })
        const document = { ...args.document, splitDB, hash }
        const { trevaneKmConfig: server } = args
        return server?.embeddingServerUrl ? { ...document, ...(await buildMergedGroups(document, server)) } : document
      }
      case 'readDocumentText':
        return (await readDocument(args)).text
      case 'embedInputUsingRag':
        return search(args.inquiry, {
          signal: running.get(id)?.signal,
          isEarly: args.isEarly,
          onRead: (reading) => process.send?.({ id, reading }),
        })
    }
  }
}

async function readInThisThread() {
  const { readDocument } = await import('./reading/readDocument.ts')
  const result: ReadingResult = await readDocument(workerData).then(
    (document) => ({ document }),
    (error) => ({ error: extractMessage(error) }),
  )
  parentPort?.postMessage(result)
}
