/**
 * A store that is one JSON file. What a missing or an unreadable file means is the store's own decision: it gets both
 * told apart. An unreadable file is never written over; it is set aside first.
 */
import type { z } from 'zod'
import { atomicWriteLargeJson, readJson } from '../../kernel/files/jsonFiles.ts'
import { makeFileChanges, type ChangeRule, type Found } from './fileChanges.ts'
import { rememberLast } from './fileMemory.ts'
import type { Place, StoreSide } from './storeSide.ts'

interface JsonDocument<Document> {
  read(): Promise<Found<Document>>
  write(compose: (found: Found<Document>) => Document): Promise<void>
  /** For a change that may write nothing, or that has something to tell. */
  change<Result>(rule: ChangeRule<Document, Result>): Promise<Result>
}

interface DocumentKind<Document> {
  side: StoreSide
  schema: z.ZodType<Document>
  /** The warning for a file that can't be read or isn't what it should be. */
  unreadable: string
  /** Kept in memory between reads, and written bit by bit. */
  isLarge?: boolean
  /** Whoever saved goes on as if it were written: it is written as soon as the disk takes it. */
  keepsUnwritten?: boolean
}

export function makeJsonDocument<Document extends object>(kind: DocumentKind<Document>): JsonDocument<Document> {
  const { side } = kind
  async function parse(file: Place) {
    const found = await readDocument(file, kind)
    // Its drive may be away, or a service that copies files between computers may still bring it.
    if (found.status === 'missing') side.deps.writes.unknownFiles.add(file.path)
    return found
  }
  const memory = kind.isLarge ? rememberLast(parse) : undefined
  const read = memory?.read ?? parse
  const changes = makeFileChanges<Document>(side.deps.writes, read, {
    store: kind.isLarge ? atomicWriteLargeJson : undefined,
    written: memory?.keep,
    failed: side.notSaved,
    keepsUnwritten: kind.keepsUnwritten,
  })
  return {
    read: async () => changes.read(side.placeToRead()),
    write: async (compose) =>
      changes.change(side.placeToWrite(), (found) => ({ write: compose(found), result: undefined })),
    change: async (rule) => changes.change(side.placeToWrite(), rule),
  }
}

export async function readDocument<Document>(
  file: Place,
  { side, schema, unreadable }: DocumentKind<Document>,
): Promise<Found<Document>> {
  const content = await readJson(file.path, side.logSource, side.deps.logger)
  if (content.status === 'missing') return content
  const parsed = content.status === 'ok' ? schema.safeParse(content.value) : undefined
  if (parsed?.success) return { status: 'ok', document: parsed.data }
  side.warn(unreadable)
  side.deps.writes.unknownFiles.add(file.path)
  return { status: 'unreadable', refusal: content.status === 'corrupt' ? content.refusal : undefined }
}

type Readable<Document> = Exclude<Found<Document>, { status: 'unreadable' }>

/** For stores where an unreadable file counts as owned, not as absent. */
export function assertReadable<Document>(found: Found<Document>, message: string): asserts found is Readable<Document> {
  if (found.status === 'unreadable') throw new Error(message)
}
