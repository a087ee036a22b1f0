import { beforeEach, expect, test } from 'vitest'
import { DOCUMENT_NOT_STORED } from '../../common/types/rag.ts'
import { useTestUserData } from './kit/testUserData.ts'
import {
  migrateRagDocumentSection,
  readRagDocumentSection,
  resetRagDocumentFiles,
  setRagDocumentFilesDeps,
  writeRagDocumentSection,
} from './ragDocumentFiles.ts'

const data = useTestUserData()

beforeEach(() => {
  resetRagDocumentFiles()
  setRagDocumentFilesDeps({ logger: { warn() {} } })
})

const both = { ragList: [{ hash: 'a', splitDB: [{ pageContent: 'full text' }] }, { hash: 'b' }] }
const first = { ragList: both.ragList.slice(0, 1) }

test('a write replaces the whole list, an upload nothing', async () => {
  expect(await readRagDocumentSection()).toBeNull()
  expect(await migrateRagDocumentSection(both)).toBe(true)
  expect(await migrateRagDocumentSection({ ragList: [] })).toBe(false)
  expect(await readRagDocumentSection()).toEqual(both)
  await writeRagDocumentSection(first)
  expect(await data.json('rag/documents.json')).toEqual({ schemaVersion: 1, documents: first.ragList })
  await writeRagDocumentSection({ ragList: [] })
  expect(await data.json('rag/documents.json')).toEqual({ schemaVersion: 1, documents: [] })
})

test('the hash of a stored document stands for all of it, and for nothing once the file has lost it', async () => {
  await writeRagDocumentSection(both)
  await writeRagDocumentSection({ ragList: [{ hash: 'c' }, 'a'] })
  const after = { ragList: [{ hash: 'c' }, first.ragList[0]] }
  expect(await readRagDocumentSection()).toEqual(after)
  await expect(writeRagDocumentSection({ ragList: ['b'] })).rejects.toThrow(DOCUMENT_NOT_STORED)
  expect(await readRagDocumentSection()).toEqual(after)
})

test.each(['not json', { schemaVersion: 1, documents: 'text' }])(
  "an unreadable file isn't taken for an absent one: %j",
  async (content) => {
    await data.put('rag/documents.json', content)
    const before = await data.text('rag/documents.json')
    await expect(readRagDocumentSection()).rejects.toThrow('rag documents file unreadable')
    await expect(migrateRagDocumentSection(both)).rejects.toThrow('rag documents file unreadable')
    expect(await data.text('rag/documents.json')).toBe(before)
    await writeRagDocumentSection(both)
    expect(await readRagDocumentSection()).toEqual(both)
    expect(await data.names('rag')).toEqual(['documents.json', 'documents.json.unreadable-TIME'])
  },
)

test('a list whose drive was away while the window read it is kept beside the new one', async () => {
  expect(await readRagDocumentSection()).toBeNull()
  await data.put('rag/documents.json', { schemaVersion: 1, documents: both.ragList })
  await writeRagDocumentSection(first)
  await writeRagDocumentSection(both)
  expect(await data.names('rag')).toEqual(['documents.json', 'documents.json.unreadable-TIME'])
})

test.each([{ wrong: [] }, { ragList: 'text' }])('%j is no document section', async (payload) => {
  await expect(writeRagDocumentSection(payload)).rejects.toThrow(
    'invalid rag document section: expected { ragList: [...] }',
  )
  expect(await data.names()).toEqual([])
})

test('the list is read from disk only when it has changed there', async () => {
  await writeRagDocumentSection(both)
  const known = await readRagDocumentSection()
  expect((await readRagDocumentSection())?.ragList).toBe(known?.ragList)

  await data.put('rag/documents.json', { schemaVersion: 1, documents: first.ragList })
  expect(await readRagDocumentSection()).toEqual(first)
  await data.put('rag/documents.json', 'not json')
  await expect(readRagDocumentSection()).rejects.toThrow('rag documents file unreadable')
  await data.remove('rag/documents.json')
  expect(await readRagDocumentSection()).toBeNull()
})
