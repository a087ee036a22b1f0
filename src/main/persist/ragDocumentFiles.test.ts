/*
 * Checks the document list on disk: a write replaces it whole, an upload fills it only while no
 * file exists, and a hash in place of an item brings back the stored document. Tests change the
 * file behind the store's back through `data`, to see that the store notices. Several cases also
 * look at the folder itself, since replaced files and documents sent from a phone are cleaned up
 * or set aside as part of a write.
 */
import { beforeEach, expect, test } from 'vitest'
import { DOCUMENT_NOT_STORED } from '../../common/types/rag.ts'
import { testDeps } from './kit/testDeps.ts'
import { useTestUserData } from './kit/testUserData.ts'
import { createRagDocumentFiles } from './ragDocumentFiles.ts'

const data = useTestUserData()

let files: ReturnType<typeof createRagDocumentFiles>

beforeEach(() => {
  files = createRagDocumentFiles(testDeps())
})

/**
 * The store looks at `hash` and passes other fields through, so the split text must come back
 * unchanged.
 */
const both = { ragList: [{ hash: 'a', splitDB: [{ pageContent: 'full text' }] }, { hash: 'b' }] }
const first = { ragList: both.ragList.slice(0, 1) }

test('a write replaces the whole list, an upload nothing', async () => {
  expect(await files.readRagDocumentSection()).toBeNull()
  expect(await files.migrateRagDocumentSection(both)).toBe(true)
  // What the upload holds doesn't matter: the file is there, so nothing is written.
  expect(await files.migrateRagDocumentSection({ ragList: [] })).toBe(false)
  expect(await files.readRagDocumentSection()).toEqual(both)
  await files.writeRagDocumentSection(first)
  expect(await data.json('rag/documents.json')).toEqual({ schemaVersion: 1, documents: first.ragList })
  // An empty list leaves a file with no documents, not a missing file, so a later upload would
  // still be refused.
  await files.writeRagDocumentSection({ ragList: [] })
  expect(await data.json('rag/documents.json')).toEqual({ schemaVersion: 1, documents: [] })
})

test('the hash of a stored document stands for all of it, and for nothing once the file has lost it', async () => {
  await files.writeRagDocumentSection(both)
  // Stored are a and b. The string 'a' is exchanged for the whole stored item, c is new, and b is
  // named in neither way, so it leaves the list.
  await files.writeRagDocumentSection({ ragList: [{ hash: 'c' }, 'a'] })
  const after = { ragList: [{ hash: 'c' }, first.ragList[0]] }
  expect(await files.readRagDocumentSection()).toEqual(after)
  // The write before has dropped b, so the lookup finds nothing and throws before a new list is
  // returned.
  await expect(files.writeRagDocumentSection({ ragList: ['b'] })).rejects.toThrow(DOCUMENT_NOT_STORED)
  expect(await files.readRagDocumentSection()).toEqual(after)
})

test('a document that came from a phone goes with its place on the list, and the user’s own files stay', async () => {
  const paths = ['media/rag-documents/sent.pdf', 'media/rag-documents/kept.pdf', 'own.pdf']
  for (const path of paths) await data.put(path, 'x')
  const ragList = paths.map((path) => ({ hash: path, filepath: data.path(path) }))
  await files.writeRagDocumentSection({ ragList })
  // Each path serves as its own hash, so this string keeps kept.pdf. The other two leave the list,
  // but only sent.pdf lies in the folder for sent documents and is deleted; own.pdf stays on disk.
  await files.writeRagDocumentSection({ ragList: [paths[1]] })
  expect((await data.names()).filter((name) => name.endsWith('.pdf'))).toEqual(paths.slice(1))
})

test.each(['not json', { schemaVersion: 1, documents: 'text' }])(
  "an unreadable file isn't taken for an absent one: %j",
  async (content) => {
    await data.put('rag/documents.json', content)
    // The text is compared afterwards to show that the failed read and upload leave the file
    // untouched.
    const before = await data.text('rag/documents.json')
    await expect(files.readRagDocumentSection()).rejects.toThrow('rag documents file unreadable')
    await expect(files.migrateRagDocumentSection(both)).rejects.toThrow('rag documents file unreadable')
    expect(await data.text('rag/documents.json')).toBe(before)
    // Only a write may take the place of an unreadable file, which remains beside it under another
    // name.
    await files.writeRagDocumentSection(both)
    expect(await files.readRagDocumentSection()).toEqual(both)
    expect(await data.names('rag')).toEqual(['documents.json', 'documents.json.unreadable-TIME'])
  },
)

test('a list whose drive was away while the window read it is kept beside the new one', async () => {
  expect(await files.readRagDocumentSection()).toBeNull()
  await data.put('rag/documents.json', { schemaVersion: 1, documents: both.ragList })
  // The window was told that there is no list, so it can't know of a and b. The file found now is
  // set aside and not simply overwritten.
  await files.writeRagDocumentSection(first)
  // This write replaces what the store itself has written, so no second file is set aside.
  await files.writeRagDocumentSection(both)
  expect(await data.names('rag')).toEqual(['documents.json', 'documents.json.unreadable-TIME'])
})

test.each([{ wrong: [] }, { ragList: 'text' }])('%j is no document section', async (payload) => {
  await expect(files.writeRagDocumentSection(payload)).rejects.toThrow(
    'invalid rag document section: expected { ragList: [...] }',
  )
  // The payload is parsed before the file is opened, so a wrong one leaves no trace.
  expect(await data.names()).toEqual([])
})

test('the list is read from disk only when it has changed there', async () => {
  await files.writeRagDocumentSection(both)
  const known = await files.readRagDocumentSection()
  // `toBe` asks for the very same array: an unchanged file isn't parsed again. Callers share that
  // array and must not change it.
  expect((await files.readRagDocumentSection())?.ragList).toBe(known?.ragList)

  // The remembered list must not hide what happens on disk: the file is replaced, then damaged,
  // then removed, and each time the next read has to answer accordingly.
  await data.put('rag/documents.json', { schemaVersion: 1, documents: first.ragList })
  expect(await files.readRagDocumentSection()).toEqual(first)
  await data.put('rag/documents.json', 'not json')
  await expect(files.readRagDocumentSection()).rejects.toThrow('rag documents file unreadable')
  await data.remove('rag/documents.json')
  expect(await files.readRagDocumentSection()).toBeNull()
})
