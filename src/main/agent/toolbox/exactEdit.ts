/**
 * Replaces texts in a file and leaves every other byte as it was: line ends, a byte order mark, trailing blanks, and
 * characters of whatever encoding. Models forget about line ends, blanks at the end of a line and the form of quotation
 * marks, so when a text isn't there as written, these are overlooked, but only to find the place.
 */
import { encodeText, encodingOf } from '../../kernel/files/decodeText.ts'

export interface Edit {
  oldText: string
  newText: string
}

export interface EditedFile {
  bytes: Uint8Array
  /** The changed lines with their neighbours, for the transcript; not all of them when they are many. */
  diff: string
  /** In the new file, from 1. */
  firstChangedLine: number
}

interface Place {
  start: number
  end: number
  text: string
}

/** The file with some bytes read as others; each letter knows where it came from. */
interface View {
  text: string
  starts: number[]
  ends: number[]
}

/* Files are looked at byte by byte, so that no encoding can be damaged: one letter is one byte. */
const LINE_ENDS = /\r(?=\n)/g
/** Blanks at the ends of lines, each row of them looked at once, then the UTF-8 bytes of quotation marks, dashes and special blanks. */
const LOOKALIKES =
  /\r(?=\n)|(?<![ \t])[ \t]+(?=\r?\n|$)|\xe2\x80[\x98-\x9b]|\xe2\x80[\x9c-\x9f]|\xe2\x80[\x90-\x95]|\xe2\x88\x92|\xc2\xa0|\xe2\x80[\x82-\x8a\xaf]|\xe3\x80\x80/g
const CONTEXT_LINES = 4
/** Two changes at the ends of a large file would write all of it into the transcript, with each edit anew. */
const MOST_LINES = 500

/** Models write UTF-8: a file in an older encoding is turned into it, and back. */
export function applyEdits(original: Buffer, edits: Edit[], path: string): EditedFile {
  const encoding = encodingOf(original) ?? 'utf-8'
  const text = encoding === 'utf-8' ? undefined : new TextDecoder(encoding, { ignoreBOM: true }).decode(original)
  if (text === undefined || !encodeText(text, encoding)?.equals(original)) return editBytes(original, edits, path)
  const { bytes, ...changes } = editBytes(Buffer.from(text), edits, path)
  const edited = encodeText(Buffer.from(bytes).toString(), encoding)
  if (edited) return { bytes: edited, ...changes }
  throw new Error(`Nothing was changed: ${path} is written in ${encoding}, which lacks a letter of the new text.`)
}

function editBytes(original: Buffer, edits: Edit[], path: string): EditedFile {
  if (edits.length === 0) throw new Error(`No edits were given for ${path}.`)
  const source = original.toString('latin1')
  const lineEnd = /\r?\n/.exec(source)?.[0] ?? '\n'
  const places = edits
    .map((edit, index) => find(source, edit, lineEnd, edits.length > 1 ? `edits[${index}] in ${path}` : path))
    .sort((one, other) => one.start - other.start)
  places.forEach((place, index) => {
    if (index > 0 && place.start < places[index - 1].end)
      throw new Error(`Two edits of ${path} overlap. Join them into one.`)
  })

  let edited = ''
  let copied = 0
  for (const { start, end, text } of places) {
    edited += source.slice(copied, start) + text
    copied = end
  }
  edited += source.slice(copied)
  if (edited === source) throw new Error(`Nothing would change in ${path}: the new text is what stands there already.`)
  return { bytes: Buffer.from(edited, 'latin1'), ...describe(source, edited) }
}

function find(source: string, { oldText, newText }: Edit, lineEnd: string, where: string): Place {
  const wanted = toBytes(oldText.replaceAll('\r\n', '\n'))
  if (wanted === '') throw new Error(`oldText must not be empty (${where}).`)
  const text = toBytes(newText.replaceAll('\r\n', '\n').replaceAll('\n', lineEnd))
  const found =
    findUnique(source, wanted.replaceAll('\n', lineEnd), where) ??
    findLike(source, wanted, LINE_ENDS, where) ??
    findLike(source, wanted, LOOKALIKES, where)
  if (found) return { ...found, text }
  throw new Error(
    `Could not find oldText in ${where}. Read the file again and copy the text exactly, with its blanks and line breaks.`,
  )
}

function findUnique(text: string, wanted: string, where: string): Omit<Place, 'text'> | undefined {
  const start = text.indexOf(wanted)
  if (start < 0) return undefined
  if (text.includes(wanted, start + 1)) {
    throw new Error(`oldText stands more than once in ${where}. Give more of its surroundings, so that it is unique.`)
  }
  return { start, end: start + wanted.length }
}

function findLike(source: string, wanted: string, overlooked: RegExp, where: string) {
  const view = overlook(source, overlooked)
  const target = overlook(wanted, overlooked).text
  const place = target ? findUnique(view.text, target, where) : undefined
  return place && { start: view.starts[place.start], end: view.ends[place.end - 1] }
}

function overlook(source: string, pattern: RegExp): View {
  const view: View = { text: '', starts: [], ends: [] }
  const parts: string[] = []
  let read = 0
  const copy = (end: number) => {
    parts.push(source.slice(read, end))
    for (; read < end; read += 1) {
      view.starts.push(read)
      view.ends.push(read + 1)
    }
  }
  for (const { 0: found, index } of source.matchAll(pattern)) {
    copy(index)
    const plain = plainLetter(found)
    if (plain) {
      parts.push(plain)
      view.starts.push(index)
      view.ends.push(index + found.length)
    }
    read = index + found.length
  }
  copy(source.length)
  view.text = parts.join('')
  return view
}

/** Nothing for what is left out. */
function plainLetter(found: string): string {
  if (/^[\r \t]/.test(found)) return ''
  if (/^\xe2\x80[\x98-\x9b]/.test(found)) return "'"
  if (/^\xe2\x80[\x9c-\x9f]/.test(found)) return '"'
  if (/^\xe2\x80[\x90-\x95]|^\xe2\x88\x92/.test(found)) return '-'
  return ' '
}

/** From the first line that differs to the last. */
function describe(before: string, after: string): { diff: string; firstChangedLine: number } {
  const old = toText(before).split('\n')
  const edited = toText(after).split('\n')
  const shorter = Math.min(old.length, edited.length)
  let first = 0
  while (first < shorter && old[first] === edited[first]) first += 1
  let last = 0
  while (last < shorter - first && old.at(-1 - last) === edited.at(-1 - last)) last += 1

  const width = String(Math.max(old.length, edited.length)).length
  const line = (sign: string, lines: string[], index: number) =>
    `${sign}${String(index + 1).padStart(width)} ${lines[index].replace(/\r$/, '')}`
  const range = (start: number, end: number) =>
    Array.from({ length: Math.min(MOST_LINES + 1, Math.max(0, end - start)) }, (_, i) => start + i)
  const from = Math.max(0, first - CONTEXT_LINES)
  const until = Math.min(old.length, old.length - last + CONTEXT_LINES)
  const diff = [
    ...range(from, first).map((index) => line(' ', old, index)),
    ...range(first, old.length - last).map((index) => line('-', old, index)),
    ...range(first, edited.length - last).map((index) => line('+', edited, index)),
    ...range(old.length - last, until).map((index) => line(' ', old, index)),
  ]
  if (diff.length > MOST_LINES) diff.splice(MOST_LINES, Infinity, '…')
  return { diff: diff.join('\n'), firstChangedLine: first + 1 }
}

function toBytes(text: string): string {
  return Buffer.from(text, 'utf8').toString('latin1')
}

function toText(bytes: string): string {
  return Buffer.from(bytes, 'latin1').toString('utf8')
}
