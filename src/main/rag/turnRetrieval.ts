/** What a chat turn gets from the user's documents: passages for its prompt, and their sources. */
import { randomUUID } from 'node:crypto'
import { abortable } from '../../common/lib/abortable.ts'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { augmentSystemPrompt, formatRagSources } from '../../common/lib/chat/retrievedContext.ts'
import { codedTextOf, labelled, told, type SaidLabel } from '../../common/lib/codedTexts.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { TurnSearch } from '../../common/types/chat.ts'
import type { KernelActivity } from '../../common/types/kernel.ts'
import type { EmbedInquiry, IndexedDocument, RagDocumentSection, RagSourceDocument } from '../../common/types/rag.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import type { SearchPatiently } from './patientSearch.ts'
import type { DocumentReading, RetrievalCaller } from './retrievalWorker.ts'

export interface TurnRetrievalDeps extends Pick<EventBus, 'emitFailure' | 'emitActivity'> {
  ensureEmbeddingServerReady(serviceId: string, embeddingModel: string): Promise<void>
  getEmbeddingServerUrl(serviceId: string, embeddingModel: string): string | null | undefined
  retrieveChunks(inquiry: EmbedInquiry, caller: RetrievalCaller): Promise<RagSourceDocument[]>
  searchPatiently: SearchPatiently
  /** null: none were ever stored. */
  loadDocuments(): Promise<RagDocumentSection | null>
  warn(message: string): void
}

/** What retrieval makes of a turn's prompt. */
interface PreparedRag {
  systemPrompt: string
  /** null: the turn answers without documents. */
  sourceText: string | null
}

/** Fails only when the signal fires: a turn goes on without its documents. */
export type RetrieveRagForTurn = (
  request: TurnSearch,
  systemPrompt: string,
  signal: AbortSignal,
) => Promise<PreparedRag>

export function createTurnRetrieval(deps: TurnRetrievalDeps): RetrieveRagForTurn {
  const { ensureEmbeddingServerReady, getEmbeddingServerUrl, retrieveChunks, searchPatiently, loadDocuments } = deps

  async function findPassages(request: TurnSearch, caller: RetrievalCaller): Promise<RagSourceDocument[]> {
    const { query, documentHashes, embeddingServiceName, embeddingModel, maxResults, perDocResults } = request
    const documents = (await loadDocuments())?.ragList.filter(isIndexedDocument) ?? []
    // The stored marks are those of the conversation on screen, not of this one.
    const ragList = documents
      .filter(({ hash }) => documentHashes.includes(hash))
      .map((document) => ({ ...document, isChecked: true }))
    // Nothing is awaited behind it: another conversation may want another model there.
    await ensureEmbeddingServerReady(embeddingServiceName, embeddingModel)
    const backendBaseUrl = getEmbeddingServerUrl(embeddingServiceName, embeddingModel)
    if (!backendBaseUrl) throw new Error('Embedding server not running')
    const inquiry = {
      prompt: query,
      previousPrompt: request.previousQuery,
      ragList,
      backendBaseUrl,
      embeddingModel,
      maxResults,
      perDocResults,
      useGroupRetrieval: request.useGroupRetrieval,
    }
    return retrieveChunks(inquiry, caller)
  }

  /** A long document takes minutes without a graphics card, and whoever waits sees how far it is. */
  async function showingReading<Result>(
    { conversationKey }: TurnSearch,
    work: (onReading: (reading: DocumentReading) => void) => Promise<Result>,
  ): Promise<Result> {
    const id = randomUUID()
    let activity: (KernelActivity & SaidLabel) | undefined
    const show = ({ read, total }: DocumentReading) => {
      const action = activity ? 'update' : 'begin'
      activity = {
        id,
        category: 'rag',
        ...labelled('doing/read-documents', { read, total }),
        progress: read / total,
        scope: { kind: 'chat', conversationKey },
        state: 'active',
      }
      deps.emitActivity(action, activity)
    }
    try {
      return await work(show)
    } finally {
      if (activity) deps.emitActivity('end', { ...activity, state: 'done' })
    }
  }

  /** Document sets that were searched before: a "Thanks!" matches nothing either, and nobody wants to read that. */
  const searched = new Set<string>()

  return async (request, systemPrompt, signal) => {
    try {
      const passages = await showingReading(request, (onReading) =>
        abortable(
          searchPatiently(request.embeddingModel, () => findPassages(request, { signal, onReading }), signal),
          signal,
          'Stopped',
        ),
      )
      const documents = request.documentHashes.join()
      if (passages.length === 0 && !searched.has(documents)) reportNothingFound()
      searched.add(documents)
      const contents = passages.flatMap(({ pageContent }) => pageContent || [])
      return {
        systemPrompt: augmentSystemPrompt(systemPrompt, contents, request.useGroupRetrieval),
        sourceText: formatRagSources(passages) || null,
      }
    } catch (error) {
      if (signal.aborted) throw error
      reportFailure(error)
      return { systemPrompt, sourceText: null }
    }
  }

  /* Whoever asks about documents would take an answer without them for theirs. */

  function reportNothingFound() {
    deps.emitFailure({
      category: 'inference',
      code: 'inference/nothing-in-documents',
      severity: 'info',
      ...told('documents/nothing-found'),
    })
  }

  function reportFailure(error: unknown) {
    const reason = extractMessage(error)
    deps.warn(`RAG retrieval failed; continuing without it: ${reason}`)
    deps.emitFailure({
      category: 'inference',
      code: 'inference/documents-not-searched',
      severity: 'warning',
      ...told('documents/not-searched', { reason: codedTextOf(error) ?? reason }),
      technicalMessage: reason,
    })
  }
}

/** The store doesn't look into its documents. */
function isIndexedDocument(value: unknown): value is IndexedDocument {
  return isRecord(value) && typeof value.hash === 'string' && Array.isArray(value.splitDB)
}
