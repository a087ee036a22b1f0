/** Document retrieval: the process that reads and searches documents, and what a chat turn gets from them. */
import { join } from 'node:path'
import { isPackaged } from '../kernel/build/buildInfo.ts'
import { builtFiles } from '../kernel/build/builtFiles.ts'
import { emitFailure } from '../kernel/events/eventBus.ts'
import { appShutdown } from '../kernel/lifecycle/shutdown.ts'
import { writableConfigRoot } from '../kernel/resources/resourcesRoot.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { createDocumentIndex } from './documentIndex.ts'
import { createEmbeddingServers, type FindEmbeddingHost } from './embeddingServers.ts'
import { createRetrievalWorker } from './retrievalWorker.ts'
import { createTurnRetrieval, type TurnRetrievalDeps } from './turnRetrieval.ts'

export interface RetrievalDeps extends Pick<TurnRetrievalDeps, 'loadDocuments'> {
  service: FindEmbeddingHost
}

export type Retrieval = ReturnType<typeof createRetrieval>

export function createRetrieval({ service, loadDocuments }: RetrievalDeps) {
  /** Started last, once the window shows something, and ended by `kill`. */
  const worker = createRetrievalWorker({
    entry: isPackaged() ? join(builtFiles, 'retrievalWorker.js') : join(import.meta.dirname, 'worker.ts'),
    embeddingCachePath: join(writableConfigRoot(), 'embeddingCache'),
    isShuttingDown: appShutdown.isShuttingDown,
    logger: log,
  })
  const documentIndex = createDocumentIndex(worker.handleUtilityFunction)
  const embeddingServers = createEmbeddingServers(service)
  const retrieveRagForTurn = createTurnRetrieval({
    ...embeddingServers,
    ...documentIndex,
    loadDocuments,
    warn: (message) => log.warn(message, 'chat'),
    emitFailure,
  })
  return { worker, documentIndex, embeddingServers, retrieveRagForTurn }
}
