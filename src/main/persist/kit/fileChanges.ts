/**
 * Changes of JSON documents, in the order of their calls. Those of one file that wait behind a running write are
 * applied one after another in memory and written once, so they share one read, one write and one flush, and a stream
 * of saves costs no more than the disk can take. Each caller is answered after that flush.
 */
import { atomicWriteJson, removeFile, setFileAside } from '../../kernel/files/jsonFiles.ts'
import type { DiskWrites } from './diskWrites.ts'
import type { Place } from './storeSide.ts'

/**
 * What a file holds. `unreadable`: it exists, but can't be read or isn't what it should be. With a `refusal` the disk doesn't
 * give it now, and nobody may write over it: that would cost all that isn't being changed.
 */
export type Found<Document> = { status: 'missing' } | Unreadable | { status: 'ok'; document: Document }
type Unreadable = { status: 'unreadable'; refusal?: Error }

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

/** A drive may be away for a night in which an agent works, and each of its saves holds all that was said. */
const MOST_UNWRITTEN = 100

type Steps<Document> = ((found: Found<Document>) => Document | undefined)[]

interface Batch<Document> {
  steps: Steps<Document>
  written: Promise<void>
}

interface WriteOptions<Document> {
  /** In place of the usual way to write the file. */
  store?(path: string, document: Document): Promise<void>
  written?(file: Place, document: Document): Promise<void>
  failed?(file: Place, error: unknown): void
  /** The disk took what it had refused before. */
  writtenLate?(file: Place, document: Document): void
  /** Whoever saved goes on as if it were written: what the disk didn't take is kept, and written when it can be. */
  keepsUnwritten?: boolean
}

export function makeFileChanges<Document>(
  writes: DiskWrites,
  read: (file: Place) => Promise<Found<Document>>,
  { store, written, failed, writtenLate, keepsUnwritten = false }: WriteOptions<Document> = {},
): FileChanges<Document> {
  /** By path: the changes that still wait, as long as nothing else was queued behind them. */
  const waiting = new Map<string, Batch<Document>>()
  /** By path: the changes that the disk didn't take. */
  const unwritten = new Map<string, Steps<Document>>()

  async function write(file: Place, latest: Steps<Document>) {
    const isKnown = !writes.unknownFiles.has(file.path)
    const before = await read(file)
    const steps = [...(unwritten.get(file.path) ?? []), ...latest]
    const found = withChanges(before, steps)
    try {
      if (isRefused(before)) {
        if (isKnown) writes.unknownFiles.delete(file.path)
        throw before.refusal
      }
      if (found === before || found.status !== 'ok') return forgetUnwritten(file)
      await replaceDocument(writes, file, before, found.document, store)
    } catch (error) {
      if (keepsUnwritten && !file.isDemo) {
        // Where it is known what they go over, one document holds them all.
        const isWhole = before.status === 'ok' && found.status === 'ok'
        unwritten.set(file.path, isWhole ? [() => found.document] : steps.slice(-MOST_UNWRITTEN))
        writes.tryAgainLater(file.path, () => runAlone(file, () => write(file, [])))
      }
      if (latest.length > 0) failed?.(file, error)
      throw error
    }
    forgetUnwritten(file)
    await written?.(file, found.document)
    if (latest.length === 0) writtenLate?.(file, found.document)
    // The disk takes something again.
    void writes.writeUnwritten()
  }

  function forgetUnwritten({ path }: Place) {
    unwritten.delete(path)
    writes.forgetUnwritten(path)
  }

  function runAlone<Result>(file: Place, job: () => Promise<Result>): Promise<Result> {
    waiting.delete(file.path)
    return writes.chains.serialize(file.path, job)
  }

  function startBatch(file: Place): Batch<Document> {
    const steps: Steps<Document> = []
    const written = runAlone(file, () => {
      if (waiting.get(file.path) === batch) waiting.delete(file.path)
      return write(file, steps)
    })
    const batch: Batch<Document> = { steps, written }
    waiting.set(file.path, batch)
    return batch
  }

  return {
    read: (file) =>
      writes.chains.serialize(file.path, async () => withChanges(await read(file), unwritten.get(file.path) ?? [])),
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

function isRefused(found: Found<unknown>): found is Required<Unreadable> {
  return found.status === 'unreadable' && found.refusal !== undefined
}

function withChanges<Document>(before: Found<Document>, steps: Steps<Document>): Found<Document> {
  let found = before
  if (isRefused(before)) return before
  for (const step of steps) {
    const document = step(found)
    if (document !== undefined) found = { status: 'ok', document }
  }
  return found
}
