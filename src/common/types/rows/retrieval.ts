/** Indexing documents and searching them. */
import type { EmbedInquiry, IndexedDocument, RagSourceDocument, TrevaneKmIngestConfig, WarmupRequest } from '../rag.ts'
import { invoke, send, type IpcOk, type IpcRow } from '../rows.ts'

export const retrievalRows = {
  addDocumentToRAGList: invoke<[doc: IndexedDocument, trevaneKmConfig?: TrevaneKmIngestConfig], IndexedDocument>(),
  embedInputUsingRag: invoke<[embedInquiry: EmbedInquiry], RagSourceDocument[]>(),
  /** Of documents that were read before anybody asked about them. */
  stopReadingEarly: send<[hashes: string[]]>(),
  warmupKVCacheForDocument: invoke<[request: WarmupRequest], IpcOk>(),
  cancelKmWarmup: invoke<[], IpcOk>(),
} satisfies Record<string, IpcRow>
