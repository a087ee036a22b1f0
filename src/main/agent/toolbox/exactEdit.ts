/**
 * Replaces texts in a file and leaves every other byte as it was: line ends, a byte order mark, trailing blanks, and
 * characters of whatever encoding. Models forget about line ends, blanks at the end of a line and the form of quotation
 * marks, so when a text isn't there as written, these are overlooked, but only to find the place.
 */
import { constants, isUtf8 } from 'node:buffer'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { olderText } from './bytesAsText.ts'
import { fitsMemory } from './fitsMemory.ts'
import { kindInside, type FilePlace } from './largeText.ts'
import { notRegular, reportingHostDenials } from './refusals.ts'

export interface Edit {
  oldText: string
  newText: string
}

export interface EditedFile {
  /** Shared with nobody. */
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

/** The file with some bytes read as others. */
interface View {
  text: string
  pieces: Piece[]
}

/** Knows where its letters came from: each from its own byte, or a single one from several. */
interface Piece {
  /** In the view. */
  at: number
  length: number
  start: number
  end: number
}

/* Files are looked at byte by byte, so that no encoding can be damaged: one letter is one byte. */
const LINE_ENDS = /\r(?=\n)/g
/** Blanks at the ends of lines, each row of them looked at once, then the UTF-8 bytes of quotation marks, dashes and special blanks. */
const LOOKALIKES =
  /\r(?=\n)|(?<![ \t])[ \t]+(?=\r?\n|$)|\xe2\x80[\x98-\x9b]|\xe2\x80[\x9c-\x9f]|\xe2\x80[\x90-\x95]|\xe2\x88\x92|\xc2\xa0|\xe2\x80[\x82-\x8a\xaf]|\xe3\x80\x80/g
const CARRIAGE_RETURN = 13
/** Bytes. What is overlooked in short lines takes many times the memory of its file. */
const LARGEST_OVERLOOKED = 32 * 1024 * 1024
const CONTEXT_LINES = 4
/** What an edit takes of the memory, in sizes of its file: all of one that isn't UTF-8 is written anew twice. */
const MEMORY_TAKEN = { utf8: 3, others: 9 }
/** Two changes at the ends of a large file would write all of it into the transcript, with each edit anew. */
const MOST_LINES = 500

export interface FileEdits extends FilePlace {
  edits: Edit[]
  /** As the agent calls the file. */
  name: string
  /** What it can do with one that is too large. */
  wayOut: string
}

/** The new content; nothing is written yet. */
export function editedFile({ edits, name, wayOut, ...place }: FileEdits): Promise<EditedFile> {
  return reportingHostDenials('edit', name, place.root, async () => {
    const kind = kindInside(place)
    if (!kind?.isFile()) throw notRegular(name)
    const assertFits = (memoryTaken: number) => {
      if (kind.size <= constants.MAX_STRING_LENGTH && fitsMemory(kind.size, memoryTaken)) return
      const size = Math.round(kind.size / 1024 / 1024)
      throw new Error(`${name} is too large for the memory that is free (${size} MB). ${wayOut}`)
    }
    assertFits(MEMORY_TAKEN.utf8)
    const bytes = readFileSync(join(place.root, place.path))
    if (!isUtf8(bytes)) assertFits(MEMORY_TAKEN.others)
    return applyEdits(bytes, edits, name)
  })
}

/** Models write UTF-8: a file in an older encoding is turned into it, and back. */
export function applyEdits(original: Buffer, edits: Edit[], path: string): EditedFile {
  const older = olderText(original)
  if (!older) return editBytes(original, edits, path)
  const { bytes, ...changes } = editBytes(Buffer.from(older.text), edits, path)
  const edited = older.bytesOf(Buffer.from(bytes).toString())
  if (edited) return { bytes: edited, ...changes }
  throw new Error(`Nothing was changed: ${path} is written in ${older.encoding}, which lacks a letter of the new text.`)
}

function editBytes(original: Buffer, edits: Edit[], path: string): EditedFile {
  if (edits.length === 0) throw new Error(`No edits were given for ${path}.`)
  const lineEnd = original[original.indexOf('\n') - 1] === CARRIAGE_RETURN ? '\r\n' : '\n'
  const places = edits
    .map((edit, index) => find(original, edit, lineEnd, edits.length > 1 ? `edits[${index}] in ${path}` : path))
    .sort((one, other) => one.start - other.start)
  places.forEach((place, index) => {
    if (index > 0 && place.start < places[index - 1].end)
      throw new Error(`Two edits of ${path} overlap. Join them into one.`)
  })

  const parts: Buffer[] = []
  let copied = 0
  for (const { start, end, text } of places) {
    parts.push(original.subarray(copied, start), Buffer.from(text, 'latin1'))
    copied = end
  }
  const bytes = Buffer.concat([...parts, original.subarray(copied)])
  if (bytes.equals(original)) {
    throw new Error(`Nothing would change in ${path}: the new text is what stands there already.`)
  }
  return { bytes, ...describe(original, bytes, places[0].start, copied) }
}

function find(original: Buffer, { oldText, newText }: Edit, lineEnd: string, where: string): Place {
  const wanted = toBytes(oldText.replaceAll('\r\n', '\n'))
  if (wanted === '') throw new Error(`oldText must not be empty (${where}).`)
  const text = toBytes(newText.replaceAll('\r\n', '\n').replaceAll('\n', lineEnd))
  const exact = wanted.replaceAll('\n', lineEnd)
  const found =
    findUnique((from) => original.indexOf(exact, from, 'latin1'), exact.length, where) ??
    (original.length > LARGEST_OVERLOOKED ? undefined : findOverlooking(original.toString('latin1'), wanted, where))
  if (found) return { ...found, text }
  throw new Error(
    `Could not find oldText in ${where}. Read the file again and copy the text exactly, with its blanks and line breaks.`,
  )
}

function findUnique(indexFrom: (place: number) => number, length: number, where: string) {
  const start = indexFrom(0)
  if (start < 0) return undefined
  if (indexFrom(start + 1) >= 0) {
    throw new Error(`oldText stands more than once in ${where}. Give more of its surroundings, so that it is unique.`)
  }
  return { start, end: start + length }
}

function findOverlooking(source: string, wanted: string, where: string) {
  return findLike(source, wanted, LINE_ENDS, where) ?? findLike(source, wanted, LOOKALIKES, where)
}

function findLike(source: string, wanted: string, overlooked: RegExp, where: string) {
  const { text, pieces } = overlook(source, overlooked)
  const target = overlook(wanted, overlooked).text
  const place = target ? findUnique((from) => text.indexOf(target, from), target.length, where) : undefined
  return place && { start: sourceOf(pieces, place.start).start, end: sourceOf(pieces, place.end - 1).end }
}

function sourceOf(pieces: Piece[], index: number): { start: number; end: number } {
  const piece = pieces.findLast(({ at }) => at <= index)!
  const start = piece.start + index - piece.at
  const isLast = index === piece.at + piece.length - 1
  return { start, end: isLast ? piece.end : start + 1 }
}

function overlook(source: string, pattern: RegExp): View {
  const pieces: Piece[] = []
  const parts: string[] = []
  let at = 0
  let read = 0
  const add = (text: string, end: number) => {
    if (text !== '') pieces.push({ at, length: text.length, start: read, end })
    parts.push(text)
    at += text.length
    read = end
  }
  for (const { 0: found, index } of source.matchAll(pattern)) {
    add(source.slice(read, index), index)
    add(plainLetter(found), index + found.length)
  }
  add(source.slice(read), source.length)
  return { text: parts.join(''), pieces }
}

/** Nothing for what is left out. */
function plainLetter(found: string): string {
  if (/^[\r \t]/.test(found)) return ''
  if (/^\xe2\x80[\x98-\x9b]/.test(found)) return "'"
  if (/^\xe2\x80[\x9c-\x9f]/.test(found)) return '"'
  if (/^\xe2\x80[\x90-\x95]|^\xe2\x88\x92/.test(found)) return '-'
  return ' '
}

/** From the first line that differs to the last. `start` and `end`: in the file as it was, what lies around all edits. */
function describe(before: Buffer, after: Buffer, start: number, end: number) {
  const top = lineAbove(before, start)
  const bottom = lineBelow(before, end)
  const skipped = countLineEnds(before.subarray(0, top))
  const old = before.subarray(top, bottom).toString().split('\n')
  const edited = after
    .subarray(top, bottom + after.length - before.length)
    .toString()
    .split('\n')
  const shorter = Math.min(old.length, edited.length)
  let first = 0
  while (first < shorter && old[first] === edited[first]) first += 1
  let last = 0
  while (last < shorter - first && old.at(-1 - last) === edited.at(-1 - last)) last += 1

  const width = String(skipped + Math.max(old.length, edited.length)).length
  const line = (sign: string, lines: string[], index: number) =>
    `${sign}${String(skipped + index + 1).padStart(width)} ${lines[index].replace(/\r$/, '')}`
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
  return { diff: diff.join('\n'), firstChangedLine: skipped + first + 1 }
}

/** Where the line begins that stands so far above that all context is there. */
function lineAbove(bytes: Buffer, place: number): number {
  let lineEnd = place
  for (let left = CONTEXT_LINES; left >= 0 && lineEnd >= 0; left -= 1) {
    lineEnd = lineEnd === 0 ? -1 : bytes.lastIndexOf('\n', lineEnd - 1)
  }
  return lineEnd + 1
}

function lineBelow(bytes: Buffer, place: number): number {
  let lineEnd = place - 1
  for (let left = CONTEXT_LINES; left >= 0; left -= 1) {
    lineEnd = bytes.indexOf('\n', lineEnd + 1)
    if (lineEnd < 0) return bytes.length
  }
  return lineEnd
}

function countLineEnds(bytes: Buffer): number {
  let count = 0
  for (let at = bytes.indexOf('\n'); at >= 0; at = bytes.indexOf('\n', at + 1)) count += 1
  return count
}

function toBytes(text: string): string {
  return Buffer.from(text, 'utf8').toString('latin1')
}
