/**
 * The process that reads and searches documents, seen from the main process. Parsing a large document would hold up
 * everything here, so it happens there. The worker is started again when it ends; a request it leaves unanswered
 * fails, because its successor doesn't know of it.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import {
  RETRIEVAL_IS_DOWN,
  type EmbedInquiry,
  type IndexedDocument,
  type RagSourceDocument,
  type TrevaneKmIngestConfig,
} from '../../common/types/rag.ts'
import type { Log } from '../observability/log.ts'
import type { DocumentFile } from './reading/readDocument.ts'

/** The server's key, which the main process adds. */
interface WithKey {
  apiKey?: string
}

interface RetrievalRequests {
  addDocumentToRAGList: {
    args: { document: IndexedDocument; trevaneKmConfig?: TrevaneKmIngestConfig & WithKey }
    answer: IndexedDocument
  }
  readDocumentText: { args: DocumentFile; answer: string }
  embedInputUsingRag: { args: EmbedInquiry; answer: RagSourceDocument[] }
}

/** What the worker receives: first how to work, then requests, each of which it answers under the same id. */
export type RetrievalWorkerMessage =
  | { type: 'init'; embeddingCachePath: string }
  | {
      [Type in keyof RetrievalRequests]: { type: Type; id: string; args: RetrievalRequests[Type]['args'] }
    }[keyof RetrievalRequests]

export interface RetrievalWorkerAnswer {
  type: keyof RetrievalRequests
  id: string
  returnValue?: unknown
  /** The message of the failure, in place of a value. */
  error?: string
}

/** How many chunks of a document have been embedded for its first search. */
export interface DocumentReading {
  read: number
  total: number
}

interface RetrievalWorkerDeps {
  entry: string
  embeddingCachePath: string
  isShuttingDown(): boolean
  onReading?(reading: DocumentReading): void
  logger: Pick<Log, 'info' | 'error'>
}

export interface RetrievalWorker {
  /** Starts the worker unless it runs. */
  spawnRetrievalUtilityProcess(): void
  /** Fails at once while no worker runs. */
  handleUtilityFunction<Type extends keyof RetrievalRequests>(
    type: Type,
    args: RetrievalRequests[Type]['args'],
  ): Promise<RetrievalRequests[Type]['answer']>
  kill(): void
}

const RESPAWN_DELAY_MS = 1000

export function createRetrievalWorker(deps: RetrievalWorkerDeps): RetrievalWorker {
  const { entry, embeddingCachePath, isShuttingDown, logger } = deps
  let worker: ChildProcess | undefined
  const waiting = new Map<string, { resolve(value: unknown): void; reject(error: Error): void }>()

  function spawnRetrievalUtilityProcess() {
    if (worker) {
      logger.info('Retrieval worker already runs', 'host-backend')
      return
    }
    logger.info(`Starting retrieval worker: ${entry}`, 'host-backend')
    // A debugger's port is the main process's.
    const options = process.execArgv.filter((option) => !option.startsWith('--inspect'))
    const started = spawn(process.execPath, [...options, entry], {
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      serialization: 'advanced',
      // `fork` would open a console for it where the application has none.
      windowsHide: true,
    })
    worker = started
    started.stdout?.setEncoding('utf8').on('data', (text: string) => logger.info(text.trimEnd(), 'retrieval-worker'))
    started.stderr?.setEncoding('utf8').on('data', (text: string) => logger.error(text.trimEnd(), 'retrieval-worker'))
    started.on('message', (message: RetrievalWorkerAnswer | { reading: DocumentReading }) => {
      if ('reading' in message) deps.onReading?.(message.reading)
      else settle(message)
    })
    started.on('error', (error) => {
      logger.error(`Retrieval worker: ${error}`, 'host-backend')
      // It never ran, so no exit follows.
      if (started.pid === undefined) replace(started)
    })
    started.on('exit', (code) => {
      if (code !== 0) logger.info(`Retrieval worker exited with code ${code}`, 'host-backend')
      replace(started)
    })
    started.send({ type: 'init', embeddingCachePath } satisfies RetrievalWorkerMessage)
  }

  function replace(ended: ChildProcess) {
    if (worker === ended) worker = undefined
    for (const { reject } of waiting.values()) reject(new Error(RETRIEVAL_IS_DOWN))
    waiting.clear()
    setTimeout(() => {
      if (!isShuttingDown()) spawnRetrievalUtilityProcess()
    }, RESPAWN_DELAY_MS).unref()
  }

  function settle({ type, id, returnValue, error }: RetrievalWorkerAnswer) {
    logger.info(`Retrieval worker answered ${type}`, 'host-backend')
    const call = waiting.get(id)
    waiting.delete(id)
    if (error === undefined) call?.resolve(returnValue)
    else call?.reject(new Error(error))
  }

  return {
    spawnRetrievalUtilityProcess,
    async handleUtilityFunction<Type extends keyof RetrievalRequests>(
      type: Type,
      args: RetrievalRequests[Type]['args'],
    ): Promise<RetrievalRequests[Type]['answer']> {
      if (!worker?.connected) throw new Error(RETRIEVAL_IS_DOWN)
      const { promise, resolve, reject } = Promise.withResolvers<unknown>()
      const id = randomUUID()
      waiting.set(id, { resolve, reject })
      worker.send({ type, id, args })
      return promise as Promise<RetrievalRequests[Type]['answer']>
    },
    kill() {
      worker?.kill()
      worker = undefined
    },
  }
}
