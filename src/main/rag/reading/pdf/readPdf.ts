/** Text of PDF documents, page by page. */
import { documentProblems } from '../../../../common/types/rag.ts'
import { DocumentError } from '../documentError.ts'
import { addFields, findFields } from './fields.ts'
import { readLetters } from './letters.ts'
import { startPdfium, type Pdfium } from './pdfium.ts'
import { isStacked, joinStacked } from './stacked.ts'
import { loadUpright } from './upright.ts'
import { isWrittenApart, joinAccents, turnLigatures } from './writtenApart.ts'

const PASSWORD_ERROR = 4

/**
 * PDFium has two marks for a hyphen at a line end. These are part of their word: "COVID-19", "Jean-Paul". Soft ones are
 * drawn like any other in a PDF document.
 */
// eslint-disable-next-line no-control-regex
const LASTING_HYPHEN = /\u00ad|[\x02\ufffe](?=\d)|(?<=\p{Ll})[\x02\ufffe](?=\p{Lu})/gu

/** A page without text is an empty text. */
export async function readPdf(bytes: Uint8Array): Promise<string[]> {
  const pdfium = await startPdfium()
  const { module, functions } = pdfium
  const file = functions.malloc(bytes.length)
  module.HEAPU8.set(bytes, file)
  const document = module._FPDF_LoadMemDocument(file, bytes.length, 0)
  if (!document) {
    if (module._FPDF_GetLastError() === PASSWORD_ERROR) throw new DocumentError(documentProblems.protected)
    throw new Error('PDFium refuses the document')
  }
  return Array.from({ length: module._FPDF_GetPageCount(document) }, (_, index) => readPage(pdfium, document, index))
}

function readPage(pdfium: Pdfium, document: number, index: number): string {
  const { module } = pdfium
  const page = module._FPDF_LoadPage(document, index)
  if (!page) return ''
  const text = loadUpright(pdfium, page)
  let content = readText(pdfium, text)
  const fields = findFields(pdfium, page)
  // PDFium leaves out a letter at the end for each sign before that stands for none.
  const isCutOff = content.length < module._FPDFText_CountChars(text)
  // Going through every letter takes its time, and few pages need it.
  if (fields.length > 0 || isCutOff || isWrittenApart(content) || isStacked(content)) {
    const letters = readLetters(pdfium, text)
    if (isStacked(content)) joinStacked(pdfium, page, text, letters)
    joinAccents(letters)
    turnLigatures(letters)
    addFields(pdfium, { document, index, page }, fields, letters)
    letters.free()
    content = letters.texts.join('')
  }
  module._FPDFText_ClosePage(text)
  module._FPDF_ClosePage(page)
  return content.replace(LASTING_HYPHEN, '-')
}

function readText({ module, functions }: Pdfium, text: number): string {
  const length = module._FPDFText_CountChars(text)
  const buffer = functions.malloc(2 * length + 2)
  const written = module._FPDFText_GetText(text, 0, length, buffer)
  const content = Buffer.from(module.HEAPU8.buffer, buffer, 2 * Math.max(written - 1, 0)).toString('utf16le')
  functions.free(buffer)
  return content
}
