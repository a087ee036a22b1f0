/**
 * Puts together what a document draws as several letters, or as one letter for several, and its reader sees as a word.
 */
import type { Letters } from './letters.ts'

/** Older TeX documents draw "ü" as "u" and "¨", and the accent may come anywhere on the line. */
const accents: Record<string, string> = {
  '`': '\u0300',
  '´': '\u0301',
  ˆ: '\u0302',
  '˜': '\u0303',
  '¯': '\u0304',
  '˘': '\u0306',
  '˙': '\u0307',
  '¨': '\u0308',
  '˚': '\u030a',
  '˝': '\u030b',
  ˇ: '\u030c',
  '¸': '\u0327',
  '˛': '\u0328',
}
const BELOW = /[¸˛]/
/** Between words there is more room than this, as a part of a letter's height. */
const GAP = 0.3

const APART = new RegExp(`[${Object.keys(accents).join('')}\\p{Script=Arabic}]`, 'u')

/** Whether the text may need one of the other two. */
export function isWrittenApart(text: string): boolean {
  return APART.test(text)
}

export function joinAccents(letters: Letters): void {
  const { texts, boxOf } = letters
  for (const [index, text] of texts.entries()) {
    const base = text in accents ? findBase(letters, index) : undefined
    if (base === undefined) continue
    texts[base] = (texts[base]!.replace('ı', 'i').replace('ȷ', 'j') + accents[text]).normalize('NFC')
    texts[index] = ''
    closeGap(letters, index, GAP * (boxOf(base).top - boxOf(base).bottom))
  }
}

function findBase({ texts, boxOf, find }: Letters, accent: number): number | undefined {
  const { left, right, bottom, top } = boxOf(accent)
  const step = (right - left) / 2
  for (let away = 1; away <= 4; away += 1) {
    const y = BELOW.test(texts[accent]!) ? top + away * step : bottom - away * step
    const letter = find((left + right) / 2, y, step / 2, 0)
    if (letter !== undefined && /\p{L}/u.test(texts[letter]!)) return letter
  }
  return undefined
}

/** PDFium puts blanks around an accent that it takes for a word. */
function closeGap({ texts, boxOf }: Letters, accent: number, room: number): void {
  const isGap = (text: string | undefined) => text === '' || text === ' '
  let before = accent - 1
  while (isGap(texts[before])) before -= 1
  let after = accent + 1
  while (isGap(texts[after])) after += 1
  if (!texts.slice(before + 1, after).includes(' ')) return
  texts.fill('', before + 1, after)
  const isLineEnd = !/\S/.test(texts[after] ?? '')
  // It also hid that a word goes on in the next line.
  if (isLineEnd && texts[before] === '-' && /\p{Ll}/u.test(texts[after + 2] ?? '')) texts.fill('', before, after + 2)
  if (!isLineEnd && boxOf(after).left - boxOf(before).right > room) texts[accent] = ' '
}

const ARABIC_LETTER = /^(?=\p{L})\p{Script=Arabic}$/u
/** "لا" and "الله" from back to front. */
const TURNED = /^([اأإآٱ]ل|هللا?)$/

/** One sign may stand for several Arabic letters. In some documents PDFium then takes the last letter for the first. */
export function turnLigatures({ texts, originOf }: Letters): void {
  for (let start = 0; start < texts.length; start += 1) {
    if (!ARABIC_LETTER.test(texts[start]!)) continue
    const origin = originOf(start)
    let end = start + 1
    while (end < texts.length && ARABIC_LETTER.test(texts[end]!) && originOf(end) === origin) end += 1
    const letters = texts.slice(start, end)
    if (TURNED.test(letters.join(''))) texts.splice(start, end - start, ...letters.toReversed())
    start = end - 1
  }
}
