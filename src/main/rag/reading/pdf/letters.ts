/** The letters of a page in the order of its text, and where they stand on the paper. */
import type { Pdfium } from './pdfium.ts'

/** In points; `top` is larger than `bottom`. */
export interface Box {
  left: number
  right: number
  bottom: number
  top: number
}

export type Letters = ReturnType<typeof readLetters>

const LAST_CODE_POINT = 0x10ffff

export function readLetters({ module, functions }: Pdfium, text: number) {
  const numbers = functions.malloc(32)

  const written = () => new Float64Array(module.HEAPU8.buffer, numbers, 4)

  /** Damaged character maps name letters that don't exist. */
  function textOf(letter: number): string {
    const code = functions.FPDFText_GetUnicode(text, letter) >>> 0
    return code > LAST_CODE_POINT ? '' : String.fromCodePoint(code)
  }

  return {
    /** To be changed: a letter that has moved into another leaves an empty text. */
    texts: Array.from({ length: module._FPDFText_CountChars(text) }, (_, letter) => textOf(letter)),

    boxOf(letter: number): Box {
      functions.FPDFText_GetCharBox(text, letter, numbers, numbers + 8, numbers + 16, numbers + 24)
      const [left, right, bottom, top] = written()
      return { left: left!, right: right!, bottom: bottom!, top: top! }
    },

    /** That of its font, in points. */
    sizeOf(letter: number): number {
      functions.FPDFText_GetMatrix(text, letter, numbers)
      const [x, y] = new Float32Array(module.HEAPU8.buffer, numbers, 2)
      return functions.FPDFText_GetFontSize(text, letter) * Math.hypot(x!, y!)
    },

    /** Where the pen was when it drew the letter. */
    originOf(letter: number): string {
      functions.FPDFText_GetCharOrigin(text, letter, numbers, numbers + 8)
      return written().subarray(0, 2).join(' ')
    },

    /** The nearest one to a point. */
    find(x: number, y: number, xTolerance: number, yTolerance: number): number | undefined {
      const letter = functions.FPDFText_GetCharIndexAtPos(text, x, y, xTolerance, yTolerance)
      return letter < 0 ? undefined : letter
    },

    free: () => functions.free(numbers),
  }
}
