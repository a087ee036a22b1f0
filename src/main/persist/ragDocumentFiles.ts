/**
 * The documents indexed for retrieval, with their whole split text; that is why they have a file of their own. An
 * unreadable file counts as owned, not as absent: reading and the one-time upload fail on it, and only the next write
 * takes its place.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { isRecord } from '../../common/lib/isRecord.ts'
import { DOCUMENT_NOT_STORED, type RagDocumentSection } from '../../common/types/rag.ts'
import { pathInside } from '../kernel/files/folderPaths.ts'
import { assertReadable, makeJsonDocument } from './kit/jsonDocument.ts'
import { makeStoreSide, type StoreDeps } from './kit/storeSide.ts'
import { getMediaDir, getRagDocumentsDemoFile, getRagDocumentsFile, SENT_DOCUMENTS } from './userDataPaths.ts'

const UNREADABLE = 'rag documents file unreadable'

/** The window's order and its items, of which only the hash counts here. */
const RagDocumentsFileSchema = z.object({ schemaVersion: z.literal(1), documents: z.array(z.unknown()) })
const SectionSchema = z.object({ ragList: z.array(z.unknown()) })
type RagDocumentsFile = z.infer<typeof RagDocumentsFileSchema>

export function createRagDocumentFiles(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'rag-documents',
    getPath: getRagDocumentsFile,
    getDemoPath: getRagDocumentsDemoFile,
    wipeFailed: 'demo rag documents wipe failed',
  })
  const documentsFile = makeJsonDocument({
    side,
    schema: RagDocumentsFileSchema,
    unreadable: `${UNREADABLE}; not treated as absent`,
    isLarge: true,
  })

  /** Asked for every turn that uses documents. Nobody may change what it answers. */
  async function readRagDocumentSection(): Promise<RagDocumentSection | null> {
    const found = await documentsFile.read()
    assertReadable(found, UNREADABLE)
    return found.status === 'missing' ? null : { ragList: found.document.documents }
  }

  async function writeRagDocumentSection(payload: unknown): Promise<void> {
    const { schemaVersion, documents } = parseSection(payload)
    let unlisted: unknown[] = []
    await documentsFile.write((found) => {
      const stored = new Map(found.status === 'ok' ? found.document.documents.map((item) => [hashOf(item), item]) : [])
      const whole = documents.map((item) => (typeof item === 'string' ? stored.get(item) : item))
      if (whole.includes(undefined)) throw new Error(DOCUMENT_NOT_STORED)
      const listed = new Set(whole.map(hashOf))
      unlisted = [...stored.values()].filter((item) => !listed.has(hashOf(item)))
      return { schemaVersion, documents: whole }
    })
    await Promise.allSettled(unlisted.flatMap(sentFile).map((path) => rm(path, { force: true })))
  }

  /** Answers whether it wrote: a file that is there stays as it is. */
  async function migrateRagDocumentSection(payload: unknown): Promise<boolean> {
    const documents = parseSection(payload)
    return documentsFile.change((found) => {
      assertReadable(found, UNREADABLE)
      return found.status === 'missing' ? { write: documents, result: true } : { result: false }
    })
  }

  return {
    readRagDocumentSection,
    writeRagDocumentSection,
    migrateRagDocumentSection,
    wipeDemo: side.wipeDemo,
  }
}

/** A document that came from a phone has no other place than ours. */
function sentFile(document: unknown): string[] {
  const path = isRecord(document) ? document.filepath : undefined
  return typeof path === 'string' && pathInside(join(getMediaDir(), SENT_DOCUMENTS), path) ? [path] : []
}

function hashOf(document: unknown): unknown {
  return isRecord(document) ? document.hash : undefined
}

function parseSection(payload: unknown): RagDocumentsFile {
  const section = SectionSchema.safeParse(payload)
  if (section.success) return { schemaVersion: 1, documents: section.data.ragList }
  throw new Error('invalid rag document section: expected { ragList: [...] }')
}
