/**
 * Thai and the scripts of India: a letter and the signs above or below it are often drawn one after another, and the document
 * says what they are together. PDFium repeats that for a sign that it finds behind the next letter, and takes the room of the
 * signs for a blank.
 */
import type { Letters } from './letters.ts'
import type { Pdfium } from './pdfium.ts'

const STACKED = /[\u0900-\u0eff]/
const TOGETHER = Buffer.from('ActualText\0')
/** Between words there is more room than this, as a part of the letters' size. */
const GAP = 0.2

export function isStacked(text: string): boolean {
  return STACKED.test(text)
}

export function joinStacked(pdfium: Pdfium, page: number, text: number, { texts, boxOf, sizeOf }: Letters): void {
  const { functions } = pdfium
  const { groupOf, endOf, free } = findGroups(pdfium, page)
  const first = new Map<number, number>()
  /** How far the line has come. */
  let end = 0
  let before = ''
  let blank: number | undefined
  for (const [index, letter] of texts.entries()) {
    const object = functions.FPDFText_GetTextObject(text, index)
    if (!object) {
      blank = letter === ' ' ? index : undefined
      if (letter !== ' ') end = 0
      continue
    }
    const group = groupOf(object)
    if (group && first.has(group) && first.get(group) !== object) {
      texts[index] = ''
      continue
    }
    if (group) first.set(group, object)
    const { left, right } = boxOf(index)
    if (blank !== undefined && STACKED.test(before) && Math.abs(left - end) < GAP * sizeOf(index)) texts[blank] = ''
    blank = undefined
    before = letter
    end = Math.max(end, right, group ? endOf(group) : 0)
  }
  free()
}

/** By the mark that says what they are together. */
function findGroups({ module, functions }: Pdfium, page: number) {
  const key = functions.malloc(TOGETHER.length)
  module.HEAPU8.set(TOGETHER, key)
  const bounds = functions.malloc(16)
  const ends = new Map<number, number>()

  function groupOf(object: number): number | undefined {
    return Array.from({ length: functions.FPDFPageObj_CountMarks(object) }, (_, index) =>
      functions.FPDFPageObj_GetMark(object, index),
    ).findLast((mark) => functions.FPDFPageObjMark_GetParamValueType(mark, key))
  }

  for (let index = 0; index < functions.FPDFPage_CountObjects(page); index += 1) {
    const object = functions.FPDFPage_GetObject(page, index)
    const group = groupOf(object)
    if (group === undefined) continue
    functions.FPDFPageObj_GetBounds(object, bounds, bounds + 4, bounds + 8, bounds + 12)
    ends.set(group, Math.max(ends.get(group) ?? 0, new Float32Array(module.HEAPU8.buffer, bounds, 4)[2]!))
  }
  functions.free(bounds)
  const free = () => functions.free(key)
  return { groupOf, endOf: (group: number) => ends.get(group) ?? 0, free }
}
