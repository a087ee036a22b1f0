/**
 * Reads documents in threads of their own. A damaged or malicious file can keep its reader busy for ever or fill the
 * memory; then that thread ends, and neither the searches in this process nor other documents notice.
 */
import { Worker } from 'node:worker_threads'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import { documentProblems } from '../../../common/types/rag.ts'
import type { DocumentFile, ReadDocument } from './readDocument.ts'

export type ReadingResult = { document: ReadDocument } | { error: string }

interface ReaderLimits {
  /** How many documents are read at the same time; further ones wait. */
  readers: number
  megabytes: number
}

const MEGABYTE = 1024 * 1024
const TIME_LIMIT_MS = 10 * 60_000
const MEMORY_CHECK_MS = 200

/** `entry` is a script that hands its thread's `workerData` to `readDocument` and posts the `ReadingResult`. */
export function createDocumentReader(
  entry: string,
  limits: ReaderLimits = { readers: 2, megabytes: 2048 },
): (file: DocumentFile) => Promise<ReadDocument> {
  const waiting: (() => void)[] = []
  let free = limits.readers

  return async (file) => {
    if (free > 0) free -= 1
    else await new Promise<void>((resolve) => waiting.push(resolve))
    try {
      return await readInThread(entry, file, limits)
    } finally {
      const next = waiting.shift()
      if (next) next()
      else free += 1
    }
  }
}

async function readInThread(entry: string, file: DocumentFile, limits: ReaderLimits): Promise<ReadDocument> {
  const { promise, resolve, reject } = Promise.withResolvers<ReadDocument>()
  const fail = (reason: string) => reject(new Error(`“${file.filename}” ${reason}.`))
  const thread = new Worker(entry, {
    workerData: file,
    resourceLimits: { maxOldGenerationSizeMb: limits.megabytes },
  })
  thread.on('message', (result: ReadingResult) => {
    if ('document' in result) resolve(result.document)
    else reject(new Error(result.error))
  })
  thread.on('error', (error) => {
    console.error(`A document reader failed: ${error}`)
    fail(hasErrorCode(error, 'ERR_WORKER_OUT_OF_MEMORY') ? documentProblems.tooLarge : "can't be read")
  })
  thread.on('exit', () => fail("can't be read"))
  const timeLimit = setTimeout(() => fail('takes too long to be read'), TIME_LIMIT_MS)
  // The thread's own limit leaves out what lies beside its JavaScript objects: files, unpacked archives, PDFium.
  const memoryCheck = setInterval(() => {
    thread.getHeapStatistics().then(
      ({ external_memory: bytes }) => bytes > limits.megabytes * MEGABYTE && fail(documentProblems.tooLarge),
      () => {},
    )
  }, MEMORY_CHECK_MS)
  try {
    return await promise
  } finally {
    clearTimeout(timeLimit)
    clearInterval(memoryCheck)
    await thread.terminate()
  }
}
