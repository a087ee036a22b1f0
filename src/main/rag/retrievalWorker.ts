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
  /** `isEarly`: nobody waits for it. */
  embedInputUsingRag: { args: { inquiry: EmbedInquiry & WithKey; isEarly?: boolean }; answer: RagSourceDocument[] }
}

/** What the worker receives: first how to work, then requests, each of which it answers under the same id unless it is stopped. */
export type RetrievalWorkerMessage =
  | { type: 'init'; embeddingCachePath: string }
  | { type: 'stop'; id: string }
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

export interface RetrievalCaller {
  /** Ends the work, not only the wait for it. */
  signal?: AbortSignal
  /** Documents are read before their first search. */
  onReading?(reading: DocumentReading): void
}

interface RetrievalWorkerDeps {
  entry: string
  embeddingCachePath: string
  isShuttingDown(): boolean
  logger: Pick<Log, 'info' | 'error'>
}

export interface RetrievalWorker {
  /** Starts the worker unless it runs. */
  spawnRetrievalUtilityProcess(): void
  /** Fails at once while no worker runs. */
  handleUtilityFunction<Type extends keyof RetrievalRequests>(
    type: Type,
    args: RetrievalRequests[Type]['args'],
    caller?: RetrievalCaller,
  ): Promise<RetrievalRequests[Type]['answer']>
  kill(): void
}

const RESPAWN_DELAY_MS = 1000

export function createRetrievalWorker(deps: RetrievalWorkerDeps): RetrievalWorker {
  const { entry, embeddingCachePath, isShuttingDown, logger } = deps
  let worker: ChildProcess | undefined
  const waiting = new Map<
    string,
    Pick<RetrievalCaller, 'onReading'> & Pick<PromiseWithResolvers<unknown>, 'resolve' | 'reject'>
  >()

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
    started.on('message', (message: RetrievalWorkerAnswer | { id: string; reading: DocumentReading }) => {
      if ('reading' in message) waiting.get(message.id)?.onReading?.(message.reading)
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
      { signal, onReading }: RetrievalCaller = {},
    ): Promise<RetrievalRequests[Type]['answer']> {
      signal?.throwIfAborted()
      if (!worker?.connected) throw new Error(RETRIEVAL_IS_DOWN)
      const asked = worker
      const { promise, resolve, reject } = Promise.withResolvers<unknown>()
      const id = randomUUID()
      waiting.set(id, { resolve, reject, onReading })
      asked.send({ type, id, args })
      const stop = () => asked.connected && asked.send({ type: 'stop', id })
      signal?.addEventListener('abort', stop)
      promise.catch(() => {}).finally(() => signal?.removeEventListener('abort', stop))
      return promise as Promise<RetrievalRequests[Type]['answer']>
    },
    kill() {
      worker?.kill()
      worker = undefined
    },
  }
}
