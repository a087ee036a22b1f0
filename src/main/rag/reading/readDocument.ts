/** From a document's file to its text, its chunks and its hash. Runs in a thread of its own, see documentReader.ts. */
import { hash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import {
  documentProblems,
  type DocumentChunk,
  type IndexedDocument,
  type ValidFileExtension,
} from '../../../common/types/rag.ts'
import { DocumentError } from './documentError.ts'
import { splitText } from './splitText.ts'

export type DocumentFile = Pick<IndexedDocument, 'filename' | 'filepath' | 'type'>
export type ReadDocument = Pick<IndexedDocument, 'splitDB' | 'hash'> & { text: string }

const LARGEST_FILE = 500 * 1024 * 1024
/** Some 25,000 pages. */
const LONGEST_TEXT = 50_000_000
const LONGEST_SCANNERS_LINE = 80
const SCANNERS_NAME = /^scanned (?:with|by) |CamScanner|扫描全能王/i

const kinds: Record<ValidFileExtension, string> = {
  txt: 'text file',
  md: 'text file',
  doc: 'Word document',
  docx: 'Word document',
  pdf: 'PDF document',
}

/** Every failure names the file and says what its owner can do about it. */
export async function readDocument({ filename, filepath, type }: DocumentFile): Promise<ReadDocument> {
  if (!Object.hasOwn(kinds, type)) throw new Error('Invalid document type')
  try {
    const bytes = await readBytes(filepath)
    const pages = await readPages(bytes, type)
    return { text: pages.join('\n\n'), splitDB: cutToChunks(pages, filepath, type), hash: hash('sha256', bytes) }
  } catch (error) {
    const reason =
      error instanceof DocumentError ? error.message : `${documentProblems.damaged} or isn't a ${kinds[type]}`
    throw new Error(`“${filename}” ${reason}.`, { cause: error })
  }
}

async function readBytes(filepath: string): Promise<Buffer> {
  try {
    const { size } = await stat(filepath)
    if (size > LARGEST_FILE) throw new DocumentError(documentProblems.tooLarge)
    if (size === 0) throw new DocumentError(documentProblems.empty)
    return await readFile(filepath)
  } catch (error) {
    if (error instanceof DocumentError) throw error
    const code = error instanceof Error && 'code' in error ? error.code : undefined
    throw new DocumentError(code === 'ENOENT' ? "isn't there any more" : `can't be opened (${code})`)
  }
}

async function readPages(bytes: Buffer, type: ValidFileExtension): Promise<string[]> {
  const texts = (await readRawPages(bytes, type)).map(cleanText)
  const pages = type === 'pdf' ? withoutScannersLine(texts) : texts
  if (pages.reduce((sum, page) => sum + page.length, 0) > LONGEST_TEXT) {
    throw new DocumentError(documentProblems.tooLarge)
  }
  if (!pages.some((page) => /\S/.test(page))) {
    throw new DocumentError(type === 'pdf' ? documentProblems.scanned : documentProblems.empty)
  }
  return pages
}

/**
 * What scans write on their pages, such as their name or the page's number, would pass for the document's text. A letter of
 * one page tells it only by its words.
 */
function withoutScannersLine(pages: string[]): string[] {
  const texts = pages.map((page, index) => page.trim().replace(new RegExp(`\\b0*${index + 1}\\b`), ''))
  const same = Map.groupBy(texts, (text) => text)
  const isScanners = (text: string) =>
    text.length < LONGEST_SCANNERS_LINE &&
    (SCANNERS_NAME.test(text) || same.get(text)!.length > Math.max(2, pages.length / 2))
  return pages.map((page, index) => (isScanners(texts[index]!) ? '' : page))
}

function cutToChunks(pages: string[], source: string, type: ValidFileExtension): DocumentChunk[] {
  const pdf = { totalPages: pages.length }
  return pages.flatMap((page, index) =>
    splitText(page).map(({ text, lines }) => ({
      pageContent: text,
      metadata: type === 'pdf' ? { source, pdf, loc: { pageNumber: index + 1, lines } } : { source, loc: { lines } },
    })),
  )
}

/** Only a PDF document has pages of its own. A reader is loaded when a document needs it: PDFium alone is 5 MB. */
async function readRawPages(bytes: Buffer, type: ValidFileExtension): Promise<string[]> {
  if (type === 'pdf') return (await import('./pdf/readPdf.ts')).readPdf(bytes)
  if (type === 'txt' || type === 'md') return [(await import('./plainText.ts')).readPlainText(bytes)]
  return [await (await import('./word/readWord.ts')).readWord(bytes)]
}

/** With plain line ends, without soft hyphens, and without what readers leave for them and for pictures. */
function cleanText(text: string): string {
  // eslint-disable-next-line no-control-regex
  return text.replace(/\r\n?/g, '\n').replace(/[\0-\x08\x0b\x0c\x0e-\x1f\xad\ufeff\ufffe\uffff]/g, '')
}
