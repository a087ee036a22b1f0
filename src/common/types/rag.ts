/**
 * Document retrieval on the wire: documents with their chunks, searches, and the knowledge-manager mode, which groups
 * consecutive chunks so that the language server can reuse its cache. A warm-up and a later question must produce the
 * same text byte for byte; that is why the two functions at the end are shared by everybody.
 */
import type { ChatModelConfig, ChatToolSpec } from './chat.ts'

export const validFileExtensions = ['txt', 'doc', 'docx', 'md', 'pdf'] as const
export type ValidFileExtension = (typeof validFileExtensions)[number]

/** How requests fail while the process that reads and searches documents is gone; the next one follows a second later. */
export const RETRIEVAL_IS_DOWN = 'Utility process is not running'

/**
 * Why a document can't be searched, as the retrieval worker begins to say it behind the document's name. The window
 * recognises them and says them in its own language.
 */
export const documentProblems = {
  protected: 'is protected with a password. Add a copy without one',
  scanned: 'holds no text. Scanned pages need text recognition first',
  empty: 'holds no text',
  tooOld: 'is older than Word 97. Save it as .docx',
  tooLarge: 'is too large to be searched. Split it into several documents',
  damaged: 'is damaged',
} as const

/** A stretch of a document. KM groups carry `groupId` and their bounds in place of `loc`. */
export interface DocumentChunk {
  pageContent: string
  metadata: {
    source?: string
    loc?: { pageNumber?: number; lines?: { from: number; to: number } }
    pdf?: { totalPages?: number }
    groupId?: string
    startChunkIdx?: number
    endChunkIdx?: number
    [key: string]: unknown
  }
}

/** One retrieved chunk as the window reads it. */
export interface RagSourceDocument {
  pageContent?: string
  metadata?: {
    source?: string
    loc?: { pageNumber?: number; lines?: { from: number; to: number } }
    [key: string]: unknown
  }
}

/** Bounds only: its text is derived from the chunks when it is needed. */
export interface MergedGroup {
  groupId: string
  startChunkIdx: number
  /** Inclusive. */
  endChunkIdx: number
}

/** What the groups were built under; groups built under anything else are stale. */
export interface MergedGroupsMeta {
  chunkSize: number
  chunkOverlap: number
  maxTokensPerGroup: number
  chunkCount: number
  /** Chat models on which a warm-up of these groups was completed. */
  warmedModels?: string[]
}

export interface IndexedDocument {
  filename: string
  filepath: string
  type: ValidFileExtension
  splitDB: DocumentChunk[]
  /** SHA-256 of the file's bytes: the document's identity, wherever it lies. Empty until it is indexed. */
  hash: string
  isChecked: boolean
  mergedGroups?: MergedGroup[]
  mergedGroupsMeta?: MergedGroupsMeta
}

/**
 * The list of indexed documents as the window reads and writes it. Their texts are long: when it is written, the hash of a
 * document stands for one that the file has.
 */
export interface RagDocumentSection {
  ragList: unknown[]
}

/** Somebody else has changed the file: it has to be written whole. */
export const DOCUMENT_NOT_STORED = 'a document that was named by its hash is not in the file'

export interface EmbedInquiry {
  prompt: string
  /** The question before, without which a follow-up says little. */
  previousPrompt?: string
  ragList: IndexedDocument[]
  backendBaseUrl: string
  /** The server's key, which the main process adds. */
  apiKey?: string
  embeddingModel: string
  /** Standard retrieval: chunks over all documents, 6 when absent. */
  maxResults?: number
  useGroupRetrieval: boolean
  /** KM retrieval: chunks of each document, 2 when absent. */
  perDocResults?: number
}

interface WarmupGroup {
  groupId: string
  content: string
}

/** Model and tools are those of the turns to come: only a prompt that begins as theirs has been read for them. */
export interface WarmupRequest {
  groups: WarmupGroup[]
  model: ChatModelConfig
  tools: ChatToolSpec[]
}

export interface TrevaneKmIngestConfig {
  embeddingServerUrl: string
}

export const TREVANE_KM_RAG_PREFIX =
  '/no_think You are a helpful AI assistant. Use the provided document context to answer questions accurately. ' +
  'If the context does not contain relevant information, say so.'

export const GROUP_SEPARATOR = '\n\n'

/** The cacheable head of every KM system prompt. */
export function trevaneKmContextPrefix(ragContext: string): string {
  return `${TREVANE_KM_RAG_PREFIX}\n\nDocument context:\n\n${ragContext}`
}

/** A group's text. */
export function deriveGroupContent(
  splitDB: readonly Pick<DocumentChunk, 'pageContent'>[],
  group: Pick<MergedGroup, 'startChunkIdx' | 'endChunkIdx'>,
): string {
  return splitDB
    .slice(group.startChunkIdx, group.endChunkIdx + 1)
    .map((chunk) => chunk.pageContent)
    .join(GROUP_SEPARATOR)
}
