/** Document retrieval: the worker that reads and searches, and who asks it. */
import { join } from 'node:path'
import { isPackaged } from '../kernel/build/buildInfo.ts'
import { builtFiles } from '../kernel/build/builtFiles.ts'
import { emitFailure } from '../kernel/events/eventBus.ts'
import { appShutdown } from '../kernel/lifecycle/shutdown.ts'
import { writableConfigRoot } from '../kernel/resources/resourcesRoot.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { readRagDocumentSection } from '../persist/ragDocumentFiles.ts'
import { createDocumentIndex } from '../rag/documentIndex.ts'
import { createEmbeddingServers } from '../rag/embeddingServers.ts'
import { createRetrievalWorker } from '../rag/retrievalWorker.ts'
import { createTurnRetrieval } from '../rag/turnRetrieval.ts'
import { buildRetrievalRegistry } from '../rows/retrieval.ts'
import { services } from './backends.ts'

/** Started last, once the window shows something, and ended by `kill`. */
export const retrievalWorker = createRetrievalWorker({
  entry: isPackaged() ? join(builtFiles, 'retrievalWorker.js') : join(import.meta.dirname, '..', 'rag', 'worker.ts'),
  embeddingCachePath: join(writableConfigRoot(), 'embeddingCache'),
  isShuttingDown: appShutdown.isShuttingDown,
  logger: log,
})

/**
 * The index reaches the worker through this one function, passed bare, so it has to work without
 * `this`.
 */
const documentIndex = createDocumentIndex(retrievalWorker.handleUtilityFunction)
/**
 * The services are looked up at each use: this line runs when the module loads, when `services()`
 * can still be `undefined`.
 */
const embeddingServers = createEmbeddingServers((id) => services()?.getService(id))

/**
 * Built on the same `documentIndex` as the retrieval for turns below, so the window's calls and a
 * chat turn go through one index and one worker.
 */
export const retrievalRegistry = buildRetrievalRegistry(documentIndex)

/**
 * What a chat turn calls for its documents; the handlers pass it to the chat engine. Of two equal
 * names in the spreads, the one from `documentIndex` would win.
 */
export const retrieveRagForTurn = createTurnRetrieval({
  ...embeddingServers,
  ...documentIndex,
  loadDocuments: readRagDocumentSection,
  // Logged under 'chat', since the warning belongs to a turn and not to the worker.
  warn: (message) => log.warn(message, 'chat'),
  emitFailure,
})
