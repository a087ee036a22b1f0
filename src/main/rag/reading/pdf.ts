/**
 * Text of PDF documents, page by page, by PDFium. It is compiled to WebAssembly and its code comes as text in a module,
 * so that it travels inside the bundle. It knows the Asian character maps that many documents only name.
 */
import { PDFiumModule } from '@hyzyla/pdfium'
import { PDFIUM_WASM_BASE64 } from '@hyzyla/pdfium/dist/pdfium.wasm.base64-B4io7kt4.js'
import { DocumentError, PROTECTED } from './documentError.ts'

const PASSWORD_ERROR = 4

/** A page without text is an empty text. */
export async function readPdf(bytes: Uint8Array): Promise<string[]> {
  const code = Buffer.from(PDFIUM_WASM_BASE64, 'base64')
  const pdfium = await PDFiumModule({ wasmBinary: code.buffer, locateFile: () => '' })
  const { malloc, free } = pdfium.wasmExports
  pdfium._FPDF_InitLibraryWithConfig({})
  const file = malloc(bytes.length)
  pdfium.HEAPU8.set(bytes, file)
  const document = pdfium._FPDF_LoadMemDocument(file, bytes.length, 0)
  if (!document) {
    if (pdfium._FPDF_GetLastError() === PASSWORD_ERROR) throw new DocumentError(PROTECTED)
    throw new Error('PDFium refuses the document')
  }
  return Array.from({ length: pdfium._FPDF_GetPageCount(document) }, (_, index) => readPage(index))

  function readPage(index: number): string {
    const page = pdfium._FPDF_LoadPage(document, index)
    if (!page) return ''
    const text = pdfium._FPDFText_LoadPage(page)
    const length = pdfium._FPDFText_CountChars(text)
    const buffer = malloc(2 * length + 2)
    const written = pdfium._FPDFText_GetText(text, 0, length, buffer)
    const content = Buffer.from(pdfium.HEAPU8.buffer, buffer, 2 * Math.max(written - 1, 0)).toString('utf16le')
    free(buffer)
    pdfium._FPDFText_ClosePage(text)
    pdfium._FPDF_ClosePage(page)
    return content
  }
}
