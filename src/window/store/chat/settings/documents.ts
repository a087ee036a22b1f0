/**
 * The documents that chats can search. The list is shared; which of them a conversation searches belongs to that
 * conversation, and the check marks show the choice of the one on screen. Part of the chat settings store.
 */
import { computed, shallowRef, type ShallowRef } from 'vue'
import {
  DOCUMENT_NOT_STORED,
  type EmbedInquiry,
  type IndexedDocument,
  type RagDocumentSection,
  type RagSourceDocument,
  type TrevaneKmIngestConfig,
} from '../../../../common/types/rag.ts'
import { answerOf } from '../../../lib/answers.ts'
import { makeFileBackedPreference, type FileBackedPreferencesApi } from '../../preferences/fileBackedPreference.ts'
import { backendToService } from '../backends.ts'
import { useConversations } from '../conversations.ts'
import { STORAGE_KEY, type LiveSettings } from './live.ts'

const SECTION = 'textInference'

export type DocumentToIndex = Pick<IndexedDocument, 'filename' | 'filepath' | 'type' | 'isChecked'>

/** Runs the indexing of one document, in the partner's retrieval mode with what comes before and after it. */
type IndexWithWarmup = (index: (config?: TrevaneKmIngestConfig) => Promise<IndexedDocument>) => Promise<IndexedDocument>

export function setUpDocuments({ inference }: LiveSettings) {
  const conversations = useConversations()
  /** Replaced whole at every change: their texts are long, and nobody follows single fields. */
  const documents = shallowRef<IndexedDocument[]>([])
  const preference = makeFileBackedPreference({
    section: SECTION,
    refs: { ragList: documents },
    areReplaced: true,
    legacyKey: STORAGE_KEY,
    legacySlim: true,
    api: makeDocumentFile(documents),
    errorScope: 'rag-documents',
  })

  const checked = computed(() => new Set(conversations.getThreadRagHashes(conversations.activeKey)))
  const ragList = computed(() =>
    documents.value.map((document) => ({ ...document, isChecked: checked.value.has(document.hash) })),
  )

  /** In the order of the list; a document that was deleted has left no mark here. */
  function checkedHashes(conversationKey: string): string[] {
    const chosen = conversations.getThreadRagHashes(conversationKey)
    return documents.value.flatMap(({ hash }) => (chosen.includes(hash) ? [hash] : []))
  }

  function changeSelection(conversationKey: string, change: (chosen: Set<string>) => void): void {
    if (!conversationKey) return
    const before = conversations.getThreadRagHashes(conversationKey)
    const chosen = new Set(before)
    change(chosen)
    const inOrder = documents.value.flatMap(({ hash }) => (chosen.delete(hash) ? [hash] : []))
    // What is left over may be a document whose list couldn't be read this time.
    conversations.setThreadRagHashes(conversationKey, [...chosen, ...inOrder])
    const searched = new Set(Object.keys(conversations.conversationRagSelection).flatMap(checkedHashes))
    const left = before.filter((hash) => !searched.has(hash))
    if (left.length > 0) hostApi.stopReadingEarly(left)
  }

  function replaceDocument(next: IndexedDocument): void {
    documents.value = documents.value.map((document) => (document.hash === next.hash ? next : document))
  }

  /**
   * Answers the entry in the list. A file that is there already isn't added again. Indexing takes its time, and the user may
   * go on to another conversation meanwhile; of several files, the later ones are still for the first.
   */
  function addDocument(
    document: DocumentToIndex,
    indexWithWarmup: IndexWithWarmup,
    conversationKey = conversations.activeKey,
  ): Promise<IndexedDocument> {
    const file: IndexedDocument = { splitDB: [], hash: '', ...document }
    // What is read ahead comes out of the list, so it has to be in there by then.
    return indexWithWarmup(async (config) =>
      addToList(await hostApi.addDocumentToRAGList(file, config), conversationKey),
    )
  }

  async function addToList(indexed: IndexedDocument, conversationKey: string): Promise<IndexedDocument> {
    await preference.init()
    const known = documents.value.find(({ hash }) => hash === indexed.hash)
    const { splitDB, mergedGroups, mergedGroupsMeta } = indexed
    const entry =
      known && (known.mergedGroups || !mergedGroups ? known : { ...known, splitDB, mergedGroups, mergedGroupsMeta })
    if (!entry) documents.value = [...documents.value, indexed]
    else if (entry !== known) replaceDocument(entry)
    if (indexed.isChecked) {
      changeSelection(conversationKey, (chosen) => {
        // Of a file that was edited since it was added, only the new text counts here.
        for (const { filepath, hash } of documents.value) if (filepath === indexed.filepath) chosen.delete(hash)
        chosen.add(indexed.hash)
      })
    }
    return { ...(entry ?? indexed), isChecked: checkedHashes(conversationKey).includes(indexed.hash) }
  }

  function updateFileCheckStatus(hash: string, isChecked: boolean): void {
    const isListed = documents.value.some((document) => document.hash === hash)
    changeSelection(
      conversations.activeKey,
      (chosen) => void (isChecked && isListed ? chosen.add(hash) : chosen.delete(hash)),
    )
  }

  /** Other conversations keep their mark on it, which finds nothing any more. */
  function deleteFile(hash: string): void {
    documents.value = documents.value.filter((document) => document.hash !== hash)
    changeSelection(conversations.activeKey, (chosen) => chosen.delete(hash))
  }

  function deleteAllFiles(): void {
    documents.value = []
    uncheckAllFiles()
  }

  function uncheckAllFiles(): void {
    changeSelection(conversations.activeKey, (chosen) => chosen.clear())
  }

  function checkAllFiles(): void {
    changeSelection(conversations.activeKey, (chosen) => documents.value.forEach(({ hash }) => chosen.add(hash)))
  }

  /** Searches the checked documents at once; a chat turn has the main process do it. */
  async function embedInputUsingRag(prompt: string, useGroupRetrieval = false): Promise<RagSourceDocument[]> {
    const chosen = ragList.value.filter(({ isChecked }) => isChecked)
    const { activeEmbeddingModel, embeddingBackend, runningOnKarvexNpu } = inference.value
    if (chosen.length === 0) throw new Error('No documents selected')
    if (!activeEmbeddingModel) throw new Error('No embedding model selected')
    const server = await hostApi.getEmbeddingServerUrl(backendToService[embeddingBackend] ?? '')
    if (!server.success) throw new Error(server.error)
    const inquiry: EmbedInquiry = {
      prompt,
      ragList: chosen,
      backendBaseUrl: server.url,
      embeddingModel: activeEmbeddingModel,
      useGroupRetrieval,
      ...retrievalSize(runningOnKarvexNpu),
    }
    return hostApi.embedInputUsingRag(inquiry)
  }

  return {
    /** What the store offers. */
    members: {
      ragList,
      embedInputUsingRag,
      updateFileCheckStatus,
      deleteFile,
      deleteAllFiles,
      checkAllFiles,
      uncheckAllFiles,
    },
    init: preference.init,
    save: preference.save,
    documents,
    replaceDocument,
    addDocument,
    checkedHashes,
  }
}

/** An NPU reads slowly, and its window is small. */
export function retrievalSize(isOnNpu: boolean): { maxResults: number; perDocResults: number } {
  return isOnNpu ? { maxResults: 2, perDocResults: 1 } : { maxResults: 8, perDocResults: 5 }
}

/** The documents have a file of their own in place of a section of the preferences. */
function makeDocumentFile(documents: ShallowRef<IndexedDocument[]>): FileBackedPreferencesApi {
  let isUnread = false
  /** What the file has. */
  let stored = new Set<IndexedDocument>()
  return {
    async read() {
      const answer = await answerOf(hostApi.ragDocuments.read())
      if (!answer.success) {
        isUnread = true
        return answer
      }
      // What was added while the list couldn't be read joins it; it must not take its place.
      if (isUnread) documents.value = joinLists(answer.section, documents.value)
      isUnread = false
      stored = new Set(documentsIn(answer.section))
      return { success: true, sections: answer.section ? { [SECTION]: answer.section } : {} }
    },
    migrate: (_section, payload) => hostApi.ragDocuments.migrate(payload),
    async write() {
      const ragList = documents.value
      const changes = ragList.map((document) => (stored.has(document) ? document.hash : document))
      let answer = await hostApi.ragDocuments.write({ ragList: changes })
      if (!answer.success && answer.error === DOCUMENT_NOT_STORED)
        answer = await hostApi.ragDocuments.write({ ragList })
      if (answer.success) stored = new Set(ragList)
      return answer
    },
  }
}

/** This window wrote them. */
function documentsIn(section: RagDocumentSection | null): IndexedDocument[] {
  return (section?.ragList ?? []) as IndexedDocument[]
}

function joinLists(stored: RagDocumentSection | null, added: IndexedDocument[]): IndexedDocument[] {
  return [...documentsIn(stored).filter(({ hash }) => !added.some((document) => document.hash === hash)), ...added]
}
