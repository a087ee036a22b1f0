/**
 * A store of many records: one JSON file for each, and an index that lists them in order. The record files are what
 * counts: the index is rebuilt from them when it can't be used, and a record that it misses, because the application
 * was killed between the two writes, is listed again at the next start. No job waits for the index while it holds a
 * record; a job on the index may wait for records.
 */
import { stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { z } from 'zod'
import { failure, type TextCode } from '../../../common/lib/codedTexts.ts'
import { assertSafeFileId, atomicWriteJson, listFileIds } from '../../kernel/files/jsonFiles.ts'
import { makeFileChanges, replaceDocument, type Found } from './fileChanges.ts'
import { rememberLast } from './fileMemory.ts'
import { readDocument } from './jsonDocument.ts'
import type { Place, StoreSide } from './storeSide.ts'

const READS_AT_ONCE = 16

export interface Listed<Stored> {
  id: string
  record: Stored
}

interface RecordStore<Stored, Index> {
  side: StoreSide
  /** What a record is called in errors: "conversation". */
  noun: string
  /** For the user: one file, or several, can't be read. */
  unreadable: { one: TextCode; several: TextCode }
  recordSchema: z.ZodType<Stored>
  indexSchema: z.ZodType<Index>
  warnings: { recordUnreadable: string; indexMissing: string; indexUnreadable: string }
  emptyIndex: Index
  /** What is usable of an index that was read. */
  cleanIndex(index: Index): Index
  idsOf(index: Index): string[]
  /** Lists records that the index doesn't have yet, or not as they are now. They come in the order of their names. */
  addToIndex(index: Index, records: Listed<Stored>[]): Index
}

interface RecordFolder<Stored, Index> {
  /** Nothing for a record that is missing, unreadable or not what it should be. */
  read(folder: Place, id: string): Promise<Stored | undefined>
  /** The same for whoever can't go on without: fails with a text for the user. */
  readExisting(folder: Place, id: string): Promise<Stored>
  /** The size of the record's file; 0 without one. */
  sizeOf(folder: Place, id: string): Promise<number>
  /** Reads many records, in the order of their ids. */
  readAll(folder: Place, ids: string[]): Promise<(Stored | undefined)[]>
  /** Gets what is stored, if it can be used, and answers what to store, if anything. */
  save<Result extends Stored | undefined>(
    folder: Place,
    id: string,
    compose: (stored: Stored | undefined) => Result,
  ): Promise<Result>
  /** Fails when the file can't be removed; a missing one is fine. */
  remove(folder: Place, id: string): Promise<void>

  changeIndex(folder: Place, change: (index: Index) => Index): Promise<void>
  /** Runs a job during which nothing else changes the index. Only inside may the rest be called. */
  holdIndex<Result>(folder: Place, job: () => Promise<Result>): Promise<Result>
  /** The index with every readable record listed; nothing when the store was never written. */
  readWholeIndex(folder: Place): Promise<Index | undefined>
  /** For whoever has read the whole one a moment ago. */
  readIndex(folder: Place): Promise<Index | undefined>
  /** A new index of every readable record; not written yet. */
  rebuildIndex(folder: Place): Promise<Index>
  writeIndex(folder: Place, index: Index): Promise<void>
}

export function makeRecordFolder<Stored, Index>(store: RecordStore<Stored, Index>): RecordFolder<Stored, Index> {
  const { side, warnings } = store
  const { writes } = side.deps
  const recordKind = { side, schema: store.recordSchema, unreadable: warnings.recordUnreadable }
  const indexKind = { side, schema: store.indexSchema, unreadable: warnings.indexUnreadable }
  /** After years it has ten thousand entries, and is read for each record that changes. */
  const indexMemory = rememberLast<Index>(async (file) => {
    const found = await readDocument(file, indexKind)
    return found.status === 'ok' ? { status: 'ok', document: store.cleanIndex(found.document) } : found
  })
  const records = makeFileChanges<Stored>(writes, (file) => readDocument(file, recordKind), {
    failed: side.notSaved,
    // Whoever saved it has never come to the index.
    writtenLate: (file, record) => void listAnew(file, record),
    keepsUnwritten: true,
  })
  // The first save of a new store finds its own record without an index: nothing to warn about.
  const indexes = makeFileChanges<Index>(writes, (file) => readIndex(file), { written: indexMemory.keep })

  const indexFile = (folder: Place): Place => ({ ...folder, path: join(folder.path, 'index.json') })
  const recordFile = (folder: Place, id: string): Place => {
    assertSafeFileId(id, store.noun)
    return { ...folder, path: join(folder.path, `${id}.json`) }
  }

  async function listAnew(file: Place, record: Stored) {
    const listed = [{ id: basename(file.path, '.json'), record }]
    await changeIndex({ ...file, path: dirname(file.path) }, (index) => store.addToIndex(index, listed)).catch(
      (error) => side.warn(`${store.noun} index could not be written: ${error}`),
    )
  }

  async function changeIndex(folder: Place, change: (index: Index) => Index): Promise<void> {
    await indexes.change(indexFile(folder), (found) => ({
      write: change(found.status === 'ok' ? found.document : store.emptyIndex),
      result: undefined,
    }))
  }

  async function read(folder: Place, id: string) {
    const found = await records.read(recordFile(folder, id))
    return found.status === 'ok' ? found.document : undefined
  }

  /** A few at a time: a folder may hold more files than a process may open. */
  async function readAll(folder: Place, ids: string[]) {
    const found = Array.from<Stored | undefined>({ length: ids.length })
    const unreadable: string[] = []
    const rest = ids.entries()
    const readRest = async () => {
      for (const [position, id] of rest) {
        const file = recordFile(folder, id)
        const content = await records.read(file)
        if (content.status === 'ok') found[position] = content.document
        else if (content.status === 'unreadable') unreadable.push(file.path)
      }
    }
    await Promise.all(Array.from({ length: READS_AT_ONCE }, readRest))
    const count = unreadable.length
    if (count === 1) side.tellUser({ code: store.unreadable.one, values: { path: unreadable[0]! } })
    else if (count > 1) side.tellUser({ code: store.unreadable.several, values: { count, folder: folder.path } })
    return found
  }

  async function addRecords(folder: Place, index: Index, ids: string[]) {
    const found = await readAll(folder, ids)
    const readable = ids.flatMap((id, position) => {
      const record = found[position]
      return record === undefined ? [] : [{ id, record }]
    })
    return readable.length > 0 ? store.addToIndex(index, readable) : index
  }

  async function readIndex(file: Place, missingWarning?: string): Promise<Found<Index>> {
    const found = await indexMemory.read(file)
    if (found.status === 'ok') return found
    const folder = { ...file, path: dirname(file.path) }
    const ids = await listFileIds(folder.path)
    if (found.status === 'missing' && ids.length === 0) return found
    if (found.status === 'missing' && missingWarning) side.warn(missingWarning)
    const document = await addRecords(folder, store.emptyIndex, ids)
    await writeMendedIndex(file, found, document)
    return { status: 'ok', document }
  }

  /** The records can be shown without it, also when the disk is full. */
  async function writeMendedIndex(file: Place, before: Found<Index>, index: Index) {
    await replaceDocument(writes, file, before, index).catch((error) =>
      side.warn(`${store.noun} index could not be written: ${error}`),
    )
  }

  return {
    read,
    async readExisting(folder, id) {
      const record = await read(folder, id)
      if (record === undefined) throw failure(store.unreadable.one, { path: recordFile(folder, id).path })
      return record
    },
    sizeOf: (folder, id) =>
      stat(recordFile(folder, id).path).then(
        ({ size }) => size,
        () => 0,
      ),
    readAll,
    async save(folder, id, compose) {
      return records.change(recordFile(folder, id), (found) => {
        const result = compose(found.status === 'ok' ? found.document : undefined)
        return { write: result, result }
      })
    },
    remove: async (folder, id) => records.remove(recordFile(folder, id)),
    changeIndex,
    holdIndex: (folder, job) => indexes.runAlone(indexFile(folder), job),
    async readWholeIndex(folder) {
      const file = indexFile(folder)
      // A page that reloads reads at once what it saved a moment ago, also a record that isn't on the disk yet.
      await writes.chains.settled((path) => dirname(path) === folder.path && path !== file.path)
      const found = await readIndex(file, warnings.indexMissing)
      if (found.status !== 'ok') return undefined
      const listed = new Set(store.idsOf(found.document))
      const missing = (await listFileIds(folder.path)).filter((id) => !listed.has(id))
      const index = await addRecords(folder, found.document, missing)
      if (index !== found.document) await writeMendedIndex(file, found, index)
      return index
    },
    async readIndex(folder) {
      const found = await readIndex(indexFile(folder))
      return found.status === 'ok' ? found.document : undefined
    },
    rebuildIndex: async (folder) => addRecords(folder, store.emptyIndex, await listFileIds(folder.path)),
    writeIndex: (folder, index) => atomicWriteJson(indexFile(folder).path, index),
  }
}
