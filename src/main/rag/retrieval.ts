/** Document retrieval: the process that reads and searches documents, and what a chat turn gets from them. */
import { join } from 'node:path'
import { isPackaged } from '../kernel/build/buildInfo.ts'
import { builtFiles } from '../kernel/build/builtFiles.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import { appShutdown } from '../kernel/lifecycle/shutdown.ts'
import { writableConfigRoot } from '../kernel/resources/resourcesRoot.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { createDocumentIndex } from './documentIndex.ts'
import { createEarlyReading } from './earlyReading.ts'
import { createEmbeddingServers, type FindEmbeddingHost } from './embeddingServers.ts'
import { createRetrievalWorker } from './retrievalWorker.ts'
import { createTurnRetrieval, type RetrieveRagForTurn, type TurnRetrievalDeps } from './turnRetrieval.ts'

interface RetrievalDeps extends Pick<TurnRetrievalDeps, 'loadDocuments'> {
  events: Pick<EventBus, 'emitActivity' | 'emitFailure'>
  service: FindEmbeddingHost
}

export type Retrieval = ReturnType<typeof createRetrieval>

/**
 * Connects the worker, the index, the embedding servers and the two ways of reading: early, after
 * a document is added, and for a turn's search. The worker isn't spawned here. Until the caller
 * does that, requests passed to it fail at once instead of waiting.
 */
export function createRetrieval({ events, service, loadDocuments }: RetrievalDeps) {
  /** Started last, once the window shows something, and ended by `kill`. */
  const worker = createRetrievalWorker({
    entry: isPackaged() ? join(builtFiles, 'retrievalWorker.js') : join(import.meta.dirname, 'worker.ts'),
    embeddingCachePath: join(writableConfigRoot(), 'embeddingCache'),
    isShuttingDown: appShutdown.isShuttingDown,
    logger: log,
  })
  // The function can be handed on by itself, since it keeps its state in a closure and doesn't use
  // `this`.
  const documentIndex = createDocumentIndex(worker.handleUtilityFunction)
  const embeddingServers = createEmbeddingServers(service)
  const warn = (message: string) => log.warn(message, 'chat')
  const early = createEarlyReading({ ...embeddingServers, ...documentIndex, warn })
  const searchForTurn = createTurnRetrieval({
    ...embeddingServers,
    ...documentIndex,
    loadDocuments,
    warn,
    emitFailure: events.emitFailure,
    emitActivity: events.emitActivity,
  })
  // Early reading hears of a search only after it has succeeded; if the search throws,
  // `hasSearched` is not called.
  const retrieveRagForTurn: RetrieveRagForTurn = async (request, ...rest) => {
    const prepared = await searchForTurn(request, ...rest)
    early.hasSearched(request)
    return prepared
  }
  const ingestDocument: typeof documentIndex.ingestDocument = async (...args) => {
    const document = await documentIndex.ingestDocument(...args)
    // Not awaited, so the caller has its document without waiting for the early reading to end.
    void early.readEarly(document)
    return document
  }
  // `ingestDocument` must come after the spread, or the plain one would replace the wrapper and
  // nothing would be read early. The parts created above hold the plain index, without the
  // wrapper.
  return {
    worker,
    documentIndex: { ...documentIndex, ingestDocument, stopReadingEarly: early.stopReading },
    embeddingServers,
    retrieveRagForTurn,
  }
}
