/**
 * Changes of JSON documents, in the order of their calls. Those of one file that wait behind a running write are
 * applied one after another in memory and written once, so they share one read, one write and one flush, and a stream
 * of saves costs no more than the disk can take. Each caller is answered after that flush.
 */
import { atomicWriteJson, removeFile, setFileAside } from '../../kernel/files/jsonFiles.ts'
import type { DiskWrites } from './diskWrites.ts'
import type { Place } from './storeSide.ts'

/** What a file holds. `unreadable`: it exists, but can't be read or isn't what it should be. */
export type Found<Document> = { status: 'missing' } | { status: 'unreadable' } | { status: 'ok'; document: Document }

/** Answers what to write, if anything, and what to tell the caller. It may throw: then only its caller fails. */
export type ChangeRule<Document, Result> = (found: Found<Document>) => { write?: Document; result: Result }

interface FileChanges<Document> {
  /** With every change called before: a page that reloads reads at once what it saved a moment ago. */
  read(file: Place): Promise<Found<Document>>
  change<Result>(file: Place, rule: ChangeRule<Document, Result>): Promise<Result>
  /** A job of its own in the file's order; changes called later don't join those called before it. */
  runAlone<Result>(file: Place, job: () => Promise<Result>): Promise<Result>
  /** Fails when the file can't be removed; a missing one is fine. */
  remove(file: Place): Promise<void>
}

/** Writes over what was found, which is set aside first if somebody has gone on without it. */
export async function replaceDocument<Document>(
  writes: DiskWrites,
  file: Place,
  before: Found<Document>,
  document: Document,
  store: (path: string, document: Document) => Promise<void> = atomicWriteJson,
) {
  const isOwned = before.status !== 'missing' && writes.unknownFiles.has(file.path)
  if (isOwned && !file.isDemo) await setFileAside(file.path)
  await store(file.path, document)
  writes.unknownFiles.delete(file.path)
}

interface Batch<Document> {
  steps: ((found: Found<Document>) => Document | undefined)[]
  written: Promise<void>
}

interface WriteOptions<Document> {
  /** In place of the usual way to write the file. */
  store?(path: string, document: Document): Promise<void>
  written?(file: Place, document: Document): Promise<void>
  failed?(file: Place, error: unknown): void
  /** Whoever saved goes on as if it were written: what the disk didn't take is kept, and written when it can be. */
  keepsUnwritten?: boolean
}

export function makeFileChanges<Document>(
  writes: DiskWrites,
  read: (file: Place) => Promise<Found<Document>>,
  { store, written, failed, keepsUnwritten = false }: WriteOptions<Document> = {},
): FileChanges<Document> {
  /** By path: the changes that still wait, as long as nothing else was queued behind them. */
  const waiting = new Map<string, Batch<Document>>()
  /** By path: what the disk didn't take. */
  const kept = new Map<string, Found<Document>>()

  async function write(file: Place, steps: Batch<Document>['steps']) {
    const before = await read(file)
    let found = kept.get(file.path) ?? before
    for (const step of steps) {
      const document = step(found)
      if (document !== undefined) found = { status: 'ok', document }
    }
    if (found === before || found.status !== 'ok') return
    try {
      await replaceDocument(writes, file, before, found.document, store)
    } catch (error) {
      if (keepsUnwritten && !file.isDemo) {
        kept.set(file.path, found)
        writes.tryAgainLater(file.path, () => runAlone(file, () => write(file, [])))
      }
      if (steps.length > 0) failed?.(file, error)
      throw error
    }
    forgetUnwritten(file)
    await written?.(file, found.document)
    // The disk takes something again.
    void writes.writeUnwritten()
  }

  function forgetUnwritten({ path }: Place) {
    kept.delete(path)
    writes.forgetUnwritten(path)
  }

  function runAlone<Result>(file: Place, job: () => Promise<Result>): Promise<Result> {
    waiting.delete(file.path)
    return writes.chains.serialize(file.path, job)
  }

  function startBatch(file: Place): Batch<Document> {
    const steps: Batch<Document>['steps'] = []
    const written = runAlone(file, () => {
      if (waiting.get(file.path) === batch) waiting.delete(file.path)
      return write(file, steps)
    })
    const batch: Batch<Document> = { steps, written }
    waiting.set(file.path, batch)
    return batch
  }

  return {
    read: (file) => writes.chains.serialize(file.path, async () => kept.get(file.path) ?? read(file)),
    runAlone,
    remove: (file) =>
      runAlone(file, async () => {
        await removeFile(file.path)
        forgetUnwritten(file)
      }),
    async change<Result>(file: Place, rule: ChangeRule<Document, Result>) {
      const batch = waiting.get(file.path) ?? startBatch(file)
      const answer = Promise.withResolvers<Result>()
      batch.steps.push((found) => {
        try {
          const { write: document, result } = rule(found)
          answer.resolve(result)
          return document
        } catch (error) {
          answer.reject(error)
          return undefined
        }
      })
      const [result] = await Promise.all([answer.promise, batch.written])
      return result
    },
  }
}
