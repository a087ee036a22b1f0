/**
 * What people fill into a form, or write on top of a page. It isn't part of the page's text: it comes at the end of
 * everything once the page is flattened, and so goes beside its label here.
 */
import { readLetters, type Box, type Letters } from './letters.ts'
import type { Pdfium } from './pdfium.ts'

/** PDFium's numbers for text on top of a page and for form fields. */
const SHOWN = [3, 20]
const VALUE = Buffer.from('V\0')
const IS_STRING = 3
/** Invisible, hidden or for paper only. */
const UNSEEN = 1 | 2 | 32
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

/** With what was entered, where the document says so. */
export function findFields(pdfium: Pdfium, page: number): Field[] {
  const { module, functions } = pdfium
  const rectangle = functions.malloc(16)
  const fields: Field[] = []
  for (let index = 0; index < functions.FPDFPage_GetAnnotCount(page); index += 1) {
    const annotation = functions.FPDFPage_GetAnnot(page, index)
    if (SHOWN.includes(functions.FPDFAnnot_GetSubtype(annotation))) {
      functions.FPDFAnnot_GetRect(annotation, rectangle)
      const [left, top, right, bottom] = new Float32Array(module.HEAPU8.buffer, rectangle, 4)
      fields.push({ left: left!, right: right!, bottom: bottom!, top: top!, text: readValue(pdfium, annotation) })
    }
    functions.FPDFPage_CloseAnnot(annotation)
  }
  functions.free(rectangle)
  return fields
}

function readValue({ module, functions }: Pdfium, annotation: number): string {
  const key = functions.malloc(VALUE.length)
  module.HEAPU8.set(VALUE, key)
  let value = ''
  if (
    functions.FPDFAnnot_GetValueType(annotation, key) === IS_STRING &&
    (functions.FPDFAnnot_GetFlags(annotation) & UNSEEN) === 0
  ) {
    const length = functions.FPDFAnnot_GetStringValue(annotation, key, 0, 0)
    const buffer = functions.malloc(length)
    functions.FPDFAnnot_GetStringValue(annotation, key, buffer, length)
    value = Buffer.from(module.HEAPU8.buffer, buffer, length - 2).toString('utf16le')
    functions.free(buffer)
  }
  functions.free(key)
  return value.trim()
}

export function addFields(pdfium: Pdfium, page: Page, places: Field[], letters: Letters): void {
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

function readFields(pdfium: Pdfium, { document, index, page }: Page, places: Field[], ownLetters: number): Field[] {
  const { module, functions } = pdfium
  drawFields(pdfium, page)
  if (functions.FPDFPage_Flatten(page, FOR_SCREEN) !== FLATTENED) return places.filter(({ text }) => text)
  const flatPage = module._FPDF_LoadPage(document, index)
  const flatText = module._FPDFText_LoadPage(flatPage)
  const { texts, boxOf, free } = readLetters(pdfium, flatText)
  const added = texts.slice(ownLetters).map((text, letter) => ({ text, box: boxOf(ownLetters + letter) }))
  const fields = places.map((place) => {
    const own = added.filter(({ box }) => isWithin(place, box))
    const drawn = own
      .map(({ text }) => text)
      .join('')
      .trim()
    // A field draws only what it has room for, and those of LibreOffice nothing.
    return { ...place, text: withoutBlanks(place.text).startsWith(withoutBlanks(drawn)) ? place.text : drawn }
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

function withoutBlanks(text: string): string {
  return text.replace(/\s/g, '')
}
