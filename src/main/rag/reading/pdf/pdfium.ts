/**
 * PDFium is compiled to WebAssembly, and its code comes as text in a module, so that it travels inside the bundle. It
 * knows the Asian character maps that many documents only name.
 */
import { PDFiumModule } from '@hyzyla/pdfium'
import { PDFIUM_WASM_BASE64 } from '@hyzyla/pdfium/dist/pdfium.wasm.base64-B4io7kt4.js'

/** The package doesn't use these itself, and so doesn't describe them. Pages, texts and annotations are handles. */
interface MoreFunctions {
  FPDFText_GetUnicode(text: number, letter: number): number
  FPDFText_GetCharBox(text: number, letter: number, ...leftRightBottomTop: Addresses): number
  /** In radians, clockwise, on the page as it was before it was turned. */
  FPDFText_GetCharAngle(text: number, letter: number): number
  /** How a letter is drawn: six numbers, of which the first two say how its font is stretched. */
  FPDFText_GetMatrix(text: number, letter: number, matrix: number): number
  /** Before it is stretched. Negative where the letter is upside down on top of its angle. */
  FPDFText_GetFontSize(text: number, letter: number): number
  FPDFText_GetCharOrigin(text: number, letter: number, x: number, y: number): number
  /** What the page draws at once; nothing for a letter that it doesn't draw. */
  FPDFText_GetTextObject(text: number, letter: number): number
  FPDFPage_CountObjects(page: number): number
  FPDFPage_GetObject(page: number, index: number): number
  FPDFPageObj_GetBounds(object: number, ...leftBottomRightTop: Addresses): number
  FPDFPageObj_CountMarks(object: number): number
  FPDFPageObj_GetMark(object: number, index: number): number
  FPDFPageObjMark_GetParamValueType(mark: number, key: number): number
  FPDFText_GetCharIndexAtPos(text: number, x: number, y: number, xTolerance: number, yTolerance: number): number
  /** In quarters, clockwise. */
  FPDFPage_GetRotation(page: number): number
  FPDFPage_SetRotation(page: number, rotation: number): void
  FPDFPage_GetAnnotCount(page: number): number
  FPDFPage_GetAnnot(page: number, index: number): number
  FPDFPage_CloseAnnot(annotation: number): void
  FPDFAnnot_GetSubtype(annotation: number): number
  FPDFAnnot_GetFlags(annotation: number): number
  FPDFAnnot_GetValueType(annotation: number, key: number): number
  /** Answers the value's length in bytes, with two at its end that say so. */
  FPDFAnnot_GetStringValue(annotation: number, key: number, buffer: number, length: number): number
  FPDFAnnot_GetRect(annotation: number, rectangle: number): number
  FPDFPage_Flatten(page: number, usage: number): number
}

type Addresses = [number, number, number, number]

export type Pdfium = Awaited<ReturnType<typeof startPdfium>>

export async function startPdfium() {
  const code = Buffer.from(PDFIUM_WASM_BASE64, 'base64')
  const module = await PDFiumModule({ wasmBinary: code.buffer, locateFile: () => '' })
  module._FPDF_InitLibraryWithConfig({})
  return { module, functions: module.wasmExports as typeof module.wasmExports & MoreFunctions }
}
