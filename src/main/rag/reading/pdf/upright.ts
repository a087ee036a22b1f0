/**
 * The text of a page as its writer saw it. PDFium reads what is seen from top to bottom, which is the wrong way on a page
 * that somebody has turned after it was written.
 */
import type { Pdfium } from './pdfium.ts'

const QUARTER = Math.PI / 2
/** Enough to tell the text from what stands beside it, such as a stamp on the margin. */
const SAMPLES = 200

/** Answers the handle of the text. */
export function loadUpright(pdfium: Pdfium, page: number): number {
  const { module, functions } = pdfium
  const text = module._FPDFText_LoadPage(page)
  const rotation = functions.FPDFPage_GetRotation(page)
  if (rotation === 0) return text
  const upright = findUprightRotation(pdfium, text)
  if (upright === undefined || upright === rotation) return text
  module._FPDFText_ClosePage(text)
  functions.FPDFPage_SetRotation(page, upright)
  return module._FPDFText_LoadPage(page)
}

/** The one in which most letters stand upright; nothing without letters. */
function findUprightRotation({ module, functions }: Pdfium, text: number): number | undefined {
  const letters = module._FPDFText_CountChars(text)
  const found = [0, 0, 0, 0]
  for (let letter = 0; letter < letters; letter += Math.ceil(letters / SAMPLES)) {
    // Blanks are PDFium's own.
    if (functions.FPDFText_GetUnicode(text, letter) <= 32) continue
    const isTurnedOver = functions.FPDFText_GetFontSize(text, letter) < 0
    const quarters = Math.round(functions.FPDFText_GetCharAngle(text, letter) / QUARTER) + (isTurnedOver ? 2 : 0)
    found[(4 - (quarters % 4)) % 4]! += 1
  }
  const most = Math.max(...found)
  return most > 0 ? found.indexOf(most) : undefined
}
