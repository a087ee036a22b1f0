/**
 * Cuts a text into the chunks that are embedded and found, each with its lines, so that an answer can name its place.
 * Consecutive chunks share some text: a sentence on their border is whole in one of them.
 */
interface TextStretch {
  text: string
  /** The first and the last line, counted from 1. */
  lines: { from: number; to: number }
}

/** In UTF-16 units. */
export const CHUNK_SIZE = 512
export const CHUNK_OVERLAP = 64

/** A cut between paragraphs, sentences or lines leaves a chunk at least half full, one between words a quarter. */
const LEAST_TEXT = CHUNK_SIZE / 2
const LEAST_WORDS = 2 * CHUNK_OVERLAP

/** Behind the mark, where a blank follows. A single letter or digit before it makes an abbreviation or a number. */
const SENTENCE_END = /(?<=[\p{L}\p{N})\]"'”’»]{2}[.!?…]["'”’»)]*)(?=\s+[^\s\p{Ll}])|(?<=[。！？])/gu
const HEADING_LENGTH = 70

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
  const length = findBreak(window, '\n\n') ?? findSentenceEnd(window) ?? findBreak(window, '\n')
  if (length !== undefined) return start + length
  const blank = window.lastIndexOf(' ', CHUNK_SIZE)
  return blank >= LEAST_WORDS ? start + blank : wholeCharacter(text, start + CHUNK_SIZE)
}

/** The last one that parts no heading from its text; in a list or a table, where each line looks like one, the last. */
function findBreak(window: string, mark: string): number | undefined {
  const last = window.lastIndexOf(mark, CHUNK_SIZE)
  for (let at = last; at >= LEAST_TEXT; at = window.lastIndexOf(mark, at - 1)) {
    if (!endsWithHeading(window.slice(0, at))) return at
  }
  return last >= LEAST_TEXT ? last : undefined
}

function endsWithHeading(text: string): boolean {
  const line = text.slice(text.lastIndexOf('\n') + 1).trim()
  return line.length <= HEADING_LENGTH && /[\p{L}\p{N}*#)]$/u.test(line)
}

function findSentenceEnd(window: string): number | undefined {
  const ends = window.matchAll(SENTENCE_END).map(({ index }) => index)
  return ends.filter((at) => at >= LEAST_TEXT && at <= CHUNK_SIZE).reduce<number | undefined>((_, at) => at, undefined)
}

/** The first sentence within the overlap. Without one, a chunk that ended with a sentence shares nothing, others some words. */
function findNextStart(text: string, end: number): number {
  const shared = text.slice(end - CHUNK_OVERLAP, end)
  const [sentence] = shared.matchAll(SENTENCE_END)
  if (sentence) return nextWord(text, end - CHUNK_OVERLAP + sentence.index)
  if (/[.!?…。！？]["'”’»)]*$/.test(shared)) return nextWord(text, end)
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
