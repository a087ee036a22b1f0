/**
 * Cuts a text into the chunks that are embedded and found, each with its lines, so that an answer can name its place.
 * Consecutive chunks share some text: a sentence on their border is whole in one of them.
 */
export interface TextStretch {
  text: string
  /** The first and the last line, counted from 1. */
  lines: { from: number; to: number }
}

/** In UTF-16 units. */
export const CHUNK_SIZE = 512
export const CHUNK_OVERLAP = 64

/** Where to cut, the best place first, and how much text a chunk must hold for it. */
const cuts = [
  { at: '\n\n', least: CHUNK_SIZE / 2 },
  { at: '\n', least: CHUNK_SIZE / 2 },
  { at: ' ', least: 2 * CHUNK_OVERLAP },
]

/** Lines end in "\n". */
export function splitText(wholeText: string): TextStretch[] {
  const text = wholeText.trimEnd()
  const stretches: TextStretch[] = []
  let line = 1
  let counted = 0
  let start = nextWord(text, 0)
  while (start < text.length) {
    const end = findEnd(text, start)
    const content = text.slice(start, end).trimEnd()
    line += countLineBreaks(text.slice(counted, start))
    counted = start
    stretches.push({ text: content, lines: { from: line, to: line + countLineBreaks(content) } })
    start = end === text.length ? end : findNextStart(text, end)
  }
  return stretches
}

function findEnd(text: string, start: number): number {
  if (text.length - start <= CHUNK_SIZE) return text.length
  const window = text.slice(start, start + CHUNK_SIZE + 2)
  for (const { at, least } of cuts) {
    const length = window.lastIndexOf(at, CHUNK_SIZE)
    if (length >= least) return start + length
  }
  return wholeCharacter(text, start + CHUNK_SIZE)
}

/** The first word within the overlap; without blanks the whole overlap is taken. */
function findNextStart(text: string, end: number): number {
  const shared = text.slice(end - CHUNK_OVERLAP, end)
  const blank = shared.search(/\s/)
  return blank < 0 ? wholeCharacter(text, end - CHUNK_OVERLAP) : nextWord(text, end - CHUNK_OVERLAP + blank)
}

function nextWord(text: string, from: number): number {
  const word = /\S/g
  word.lastIndex = from
  return word.exec(text)?.index ?? text.length
}

/** Steps out of a character that takes two units. */
function wholeCharacter(text: string, index: number): number {
  const unit = text.charCodeAt(index)
  return unit >= 0xdc00 && unit <= 0xdfff ? index - 1 : index
}

function countLineBreaks(text: string): number {
  let count = 0
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) count += 1
  return count
}
