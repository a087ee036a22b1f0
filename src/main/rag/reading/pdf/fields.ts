/**
 * What people fill into a form, or write on top of a page. It isn't part of the page's text: it comes at the end of
 * everything once the page is flattened, and so goes beside its label here.
 */
import { readLetters, type Box, type Letters } from './letters.ts'
import type { Pdfium } from './pdfium.ts'

/** PDFium's numbers for text on top of a page and for form fields. */
const SHOWN = [3, 20]
const FOR_SCREEN = 0
const FLATTENED = 1
const FORMAT_BGRA = 4
const WITH_FIELDS = 1
/** How far a label may be from its field, in points. */
const REACH = 250

/** A page as PDFium knows it. */
export interface Page {
  document: number
  index: number
  page: number
}

interface Field extends Box {
  text: string
}

export function findFields({ module, functions }: Pdfium, page: number): Box[] {
  const rectangle = functions.malloc(16)
  const boxes: Box[] = []
  for (let index = 0; index < functions.FPDFPage_GetAnnotCount(page); index += 1) {
    const annotation = functions.FPDFPage_GetAnnot(page, index)
    if (SHOWN.includes(functions.FPDFAnnot_GetSubtype(annotation))) {
      functions.FPDFAnnot_GetRect(annotation, rectangle)
      const [left, top, right, bottom] = new Float32Array(module.HEAPU8.buffer, rectangle, 4)
      boxes.push({ left: left!, right: right!, bottom: bottom!, top: top! })
    }
    functions.FPDFPage_CloseAnnot(annotation)
  }
  functions.free(rectangle)
  return boxes
}

export function addFields(pdfium: Pdfium, page: Page, places: Box[], letters: Letters): void {
  if (places.length === 0) return
  const { texts, boxOf, find } = letters
  for (const { text, left, bottom, top } of readFields(pdfium, page, places, texts.length)) {
    let beside = find(left, (bottom + top) / 2, REACH, (top - bottom) / 2)
    // Line ends have their places too.
    while (beside && !/\S/.test(texts[beside]!)) beside -= 1
    const above = beside ?? find(left, top, REACH / 10, 2 * (top - bottom))
    if (beside !== undefined && boxOf(beside).left > left) texts[beside] = `${text} ${texts[beside]}`
    else if (above === undefined) texts.push(`\n${text}`)
    else texts[beside ?? lineEnd(texts, above)] += ` ${text}`
  }
}

function lineEnd(texts: string[], letter: number): number {
  const next = texts.findIndex((text, index) => index > letter && /[\r\n]/.test(text))
  return next < 0 ? texts.length - 1 : next - 1
}

function readFields(pdfium: Pdfium, { document, index, page }: Page, places: Box[], ownLetters: number): Field[] {
  const { module, functions } = pdfium
  drawFields(pdfium, page)
  if (functions.FPDFPage_Flatten(page, FOR_SCREEN) !== FLATTENED) return []
  const flatPage = module._FPDF_LoadPage(document, index)
  const flatText = module._FPDFText_LoadPage(flatPage)
  const { texts, boxOf, free } = readLetters(pdfium, flatText)
  const added = texts.slice(ownLetters).map((text, letter) => ({ text, box: boxOf(ownLetters + letter) }))
  const fields = places.map((place) => {
    const own = added.filter(({ box }) => isWithin(place, box))
    return {
      ...place,
      text: own
        .map(({ text }) => text)
        .join('')
        .trim(),
    }
  })
  free()
  module._FPDFText_ClosePage(flatText)
  module._FPDF_ClosePage(flatPage)
  return fields.filter(({ text }) => text)
}

/** Many programs fill a form in and leave it to others to draw the fields. PDFium does that when it draws the page. */
function drawFields({ module }: Pdfium, page: number): void {
  const bitmap = module._FPDFBitmap_CreateEx(1, 1, FORMAT_BGRA, 0, 4)
  module._FPDF_RenderPageBitmap(bitmap, page, 0, 0, 1, 1, 0, WITH_FIELDS)
  module._FPDFBitmap_Destroy(bitmap)
}

function isWithin(place: Box, { left, right, bottom, top }: Box): boolean {
  const x = (left + right) / 2
  const y = (bottom + top) / 2
  return place.left <= x && x <= place.right && place.bottom <= y && y <= place.top
}
