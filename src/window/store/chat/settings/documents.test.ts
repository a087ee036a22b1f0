/*
 * Drives the document list of the chat store against a faked main process. Documents are known by
 * their hash, here the first letter of the file name unless a test sets another. The list is
 * shared by all conversations, while the check marks belong to each one, so many tests switch
 * conversations and compare both sides. What goes to the file is collected in `written`, and other
 * requests are read back from the host's calls.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { DOCUMENT_NOT_STORED, type IndexedDocument } from '../../../../common/types/rag.ts'
import { chatPreset } from '../../../testing/presets.ts'
import { service } from '../../../testing/services.ts'
import { openChatWindow, type ChatWindowOptions } from '../testing.ts'

afterEach(() => void vi.restoreAllMocks())

/** Files whose content is their name's first letter, as the main process indexes them. */
const indexed = (filename: string, fields: Partial<IndexedDocument> = {}): IndexedDocument => ({
  filename,
  filepath: `/${filename}`,
  type: 'txt',
  hash: filename[0],
  splitDB: [{ pageContent: filename, metadata: {} }],
  isChecked: false,
  ...fields,
})
const file = (filename: string, isChecked = true) => ({
  filename,
  filepath: `/${filename}`,
  type: 'txt' as const,
  isChecked,
})

/**
 * `answers` is built anew here, with the test's own spread last, so a test can replace a single
 * default and keep the others.
 */
async function open(stored: IndexedDocument[] = [], options: ChatWindowOptions = {}) {
  const written: unknown[] = []
  const opened = await openChatWindow({
    ...options,
    answers: {
      'ragDocuments:read': () => ({ success: true, section: { ragList: stored } }),
      'ragDocuments:write': (section) => {
        written.push(section)
        return { success: true }
      },
      addDocumentToRAGList: async ({ filename, isChecked }) => indexed(filename, { isChecked }),
      getEmbeddingServerUrl: (name) => ({ success: true, url: `http://${name}` }),
      embedInputUsingRag: () => [],
      ...options.answers,
    },
  })
  const { chat, conversations } = opened
  // The marks follow the active conversation through pending work, which has to finish before they
  // are read.
  const show = async (key: string) => {
    conversations.activeKey = key
    await flushPromises()
  }
  return {
    ...opened,
    written,
    show,
    checked: () => chat.ragList.filter(({ isChecked }) => isChecked).map(({ hash }) => hash),
  }
}

// 'a' is stored as checked, yet the first reading is empty. Checking all marks 'a' and 'b' in the
// first conversation; the second starts empty and marks 'b' for itself. An unknown hash leaves no
// mark, and deleting 'a' takes it from the list and from the first conversation's marks.
test('each conversation has its own check marks; those in the file count for none', async () => {
  const { chat, conversations, checked, show } = await open([indexed('a', { isChecked: true }), indexed('b')])
  const first = conversations.activeKey
  const marks = [checked()]
  chat.checkAllFiles()
  marks.push(checked())
  await show(conversations.createConversation())
  marks.push(checked())
  chat.updateFileCheckStatus('b', true)
  chat.updateFileCheckStatus('unknown', true)
  await show(first)
  chat.deleteFile('a')
  marks.push(checked())
  expect([
    marks,
    conversations.getThreadRagHashes(first),
    chat.willUseRag,
    chat.ragList.map(({ hash }) => hash),
  ]).toEqual([[[], ['a', 'b'], [], ['b']], ['b'], true, ['b']])
})

test('a document that takes its time lands in the conversation it was added to', async () => {
  let finish = (_document: IndexedDocument) => {}
  // Indexing hangs until the test calls `finish`, which leaves time to switch to another
  // conversation in between.
  const { chat, conversations, checked, show } = await open([], {
    answers: { addDocumentToRAGList: () => new Promise((resolve) => void (finish = resolve)) },
  })
  const first = conversations.activeKey
  const adding = chat.addDocumentToRagList(file('a'))
  await show(conversations.createConversation())
  finish(indexed('a', { isChecked: true }))
  expect(await adding).toMatchObject({ hash: 'a', isChecked: true })
  expect([checked(), conversations.getThreadRagHashes(first)]).toEqual([[], ['a']])
})

test('a document is read ahead as soon as it is listed, with its groups', async () => {
  // The end index is inclusive: from 0 to 0 the group holds the one chunk, whose text 'a' is the
  // content expected below.
  const groups = { mergedGroups: [{ groupId: 'g', startChunkIdx: 0, endChunkIdx: 0 }] }
  const { host, chat, backends } = await open([], {
    presets: [chatPreset('Reader', { enableRAG: true, supportsTrevaneKmRag: true })],
    services: [service('llamacpp-backend', { llamaCppTrevaneArtifactReady: true })],
    answers: {
      addDocumentToRAGList: async ({ filename }) => indexed(filename, groups),
      ensureEmbeddingServerReady: () => ({ success: true }),
      warmupKVCacheForDocument: () => ({ success: true }),
    },
  })
  backends.llamaCppBuildVariant = 'ssd-offload'
  chat.ragMode = 'trevaneKm'
  await chat.addDocumentToRagList(file('a'))
  // Adding a document doesn't wait for the reading ahead, so the call is polled for.
  await expect
    .poll(() => host.callsOf('warmupKVCacheForDocument').map(([{ groups: read }]) => read))
    .toEqual([[{ groupId: 'g', content: 'a' }]])
})

test('a document is read on as long as a conversation searches it', async () => {
  const { host, chat, conversations, show } = await open([indexed('a'), indexed('b')])
  const first = conversations.activeKey
  chat.checkAllFiles()
  await show(conversations.createConversation())
  chat.updateFileCheckStatus('a', true)
  await show(first)
  // The first conversation gives up 'a' and 'b', but the second still searches 'a', so the one
  // call names just 'b'.
  chat.uncheckAllFiles()
  expect(host.callsOf('stopReadingEarly')).toEqual([[['b']]])
})

test("a file that is there already isn't added again, but can gain its groups and its mark", async () => {
  const groups = { mergedGroups: [{ groupId: 'g', startChunkIdx: 0, endChunkIdx: 0 }], splitDB: [] }
  const { chat, checked } = await open([indexed('a')], {
    answers: { addDocumentToRAGList: async ({ filename }) => indexed(filename, { isChecked: true, ...groups }) },
  })
  // Its name starts with 'a' and so gives the hash of the stored document. That entry keeps its
  // name and path and takes over the groups, the emptied chunks and the mark.
  await chat.addDocumentToRagList(file('another copy'))
  expect([chat.ragList, checked()]).toEqual([[indexed('a', { isChecked: true, ...groups })], ['a']])
})

test('a file that was edited and is added again is searched in its new text', async () => {
  const texts = ['old', 'new']
  const { chat, checked } = await open([], {
    answers: {
      // Each call takes the next hash, so the same path comes back with different content.
      addDocumentToRAGList: async ({ filename }) => indexed(filename, { isChecked: true, hash: texts.shift() }),
    },
  })
  await chat.addDocumentToRagList(file('a'))
  await chat.addDocumentToRagList(file('a'))
  expect(checked()).toEqual(['new'])
})

test('a list that could not be read at first is neither lost nor forgotten by its conversation', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { host, chat, conversations, written } = await open([], {
    answers: { 'ragDocuments:read': () => ({ success: false, error: 'no disk' }) },
  })
  // This mark refers to a document that the failed read left out of the list; it has to survive
  // until the list can be read.
  conversations.setThreadRagHashes(conversations.activeKey, ['b'])
  host.answer({ 'ragDocuments:read': () => ({ success: true, section: { ragList: [indexed('b')] } }) })
  // The write is delayed by a timer, so the clock is faked before the document is added and then
  // moved on by hand.
  vi.useFakeTimers()
  await chat.addDocumentToRagList(file('a'))
  await vi.advanceTimersByTimeAsync(300)
  vi.useRealTimers()
  // 'b' is in the file already and goes as its hash; 'a' is new and goes whole. Had the failed
  // read counted as an empty list, 'b' would be missing here.
  expect([written, conversations.getThreadRagHashes(conversations.activeKey)]).toEqual([
    [{ ragList: ['b', indexed('a', { isChecked: true })] }],
    ['b', 'a'],
  ])
})

test('the texts of stored documents cross again only when the file has lost one', async () => {
  const { host, chat, written } = await open([indexed('a'), indexed('b'), indexed('c')])
  const remove = async (hash: string) => {
    chat.deleteFile(hash)
    await flushPromises()
    await chat.saveDocuments()
  }
  await remove('a')
  // The first write is refused as if the file had lost a text, the second accepted. Removing 'b'
  // therefore writes twice: ['c'] by hash, then 'c' as a whole document.
  const answers = [{ success: false as const, error: DOCUMENT_NOT_STORED }, { success: true as const }]
  host.answer({ 'ragDocuments:write': (section) => (written.push(section), answers.shift()!) })
  await remove('b')
  expect(written).toEqual([{ ragList: ['b', 'c'] }, { ragList: ['c'] }, { ragList: [indexed('c')] }])
})

test.each([
  ['GPU.0', 8, 5],
  ['NPU', 2, 1],
])('a search on %s asks for %i chunks', async (id, maxResults, perDocResults) => {
  const { host, chat } = await open([indexed('a'), indexed('b')], {
    services: [service('karvex-backend', { devices: [{ id, name: id, selected: true }] })],
    models: [
      { name: 'm', type: 'karvex' },
      { name: 'e', type: 'embedding', backend: 'karvex' },
    ],
  })
  chat.backend = 'karvex'
  // With nothing checked the search fails before it reaches the host: the single call expected
  // below is the one made after 'b' was checked, and it carries 'b' alone.
  await expect(chat.embedInputUsingRag('Where?')).rejects.toThrow('No documents selected')
  chat.updateFileCheckStatus('b', true)
  await chat.embedInputUsingRag('Where?')
  expect(host.callsOf('embedInputUsingRag')).toEqual([
    [
      {
        prompt: 'Where?',
        ragList: [indexed('b', { isChecked: true })],
        backendBaseUrl: 'http://karvex-backend',
        embeddingModel: 'e',
        useGroupRetrieval: false,
        maxResults,
        perDocResults,
      },
    ],
  ])
})
