/**
 * Files of any size: a table of hundreds of megabytes would take the memory that the application and its models need. What is
 * read here lies below a folder, and nothing is for what a link leads out of it to.
 */
import { isAscii } from 'node:buffer'
import { closeSync, fstatSync, openSync, readSync, realpathSync, statSync, type Stats } from 'node:fs'
import { join } from 'node:path'
import { TextDecoder } from 'node:util'
import { decodeText, encodingOf } from '../../kernel/files/decodeText.ts'
import { pathInside } from '../../kernel/files/folderPaths.ts'

export interface FilePlace {
  /** Absolute, links resolved. */
  root: string
  /** A file or folder below the root, with "/"; empty for the root. */
  path: string
}

export interface LineRange extends FilePlace {
  /** From 0. */
  from: number
  count: number
  /** UTF-16 units; the line that passes them is whole. */
  most: number
}

export interface Glance {
  size: number
  /** The first bytes. */
  start: Uint8Array
}

const PIECE_BYTES = 1024 * 1024
/** UTF-16 units. Of a longer line only the beginning is looked at. */
const LONGEST_LINE = 64 * 1024 * 1024
/** What a text doesn't hold is looked for in this many bytes. */
const BEGINNING = 8000

/** Nothing for what isn't there, and for what a link leads out of the root to. */
export function kindInside({ root, path }: FilePlace): Stats | undefined {
  try {
    const target = realpathSync(join(root, path))
    return path && pathInside(root, target) === undefined ? undefined : statSync(target)
  } catch {
    return undefined
  }
}

/** Nothing for what can't be read. */
export function glanceAt(place: FilePlace, length = 64): Glance | undefined {
  if (!kindInside(place)?.isFile()) return undefined
  try {
    const descriptor = openSync(join(place.root, place.path), 'r')
    try {
      const start = Buffer.alloc(length)
      return { size: fstatSync(descriptor).size, start: start.subarray(0, readSync(descriptor, start)) }
    } finally {
      closeSync(descriptor)
    }
  } catch {
    return undefined
  }
}

/** Many lines at once, all in their order. None for a file that isn't text. */
export function* linesOf(file: string): Generator<string[]> {
  const descriptor = openSync(file, 'r')
  try {
    const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, fstatSync(descriptor).size + BEGINNING))
    let decoder: TextDecoder | undefined
    let isText: boolean | undefined
    let rest = ''
    for (let length = readSync(descriptor, piece); length > 0; length = readSync(descriptor, piece)) {
      const bytes = piece.subarray(0, length)
      isText ??= !bytes.subarray(0, BEGINNING).includes(0)
      // All encodings begin alike, until the first letter that isn't ASCII.
      if (!isAscii(bytes)) decoder ??= decoderFor(bytes) ?? (isText ? new TextDecoder() : undefined)
      if (!decoder && !isText) return
      const text = decoder ? decoder.decode(bytes, { stream: true }) : bytes.toString('latin1')
      const lines = (rest + text).split('\n')
      rest = lines.pop()!.slice(0, LONGEST_LINE)
      yield lines
    }
    yield [rest]
  } finally {
    closeSync(descriptor)
  }
}

function decoderFor(bytes: Buffer): TextDecoder | undefined {
  // The last letter may be cut.
  const whole = bytes.subarray(0, bytes.lastIndexOf('\n') + 1 || bytes.length)
  return decodeText(whole) === undefined ? undefined : new TextDecoder(encodingOf(whole))
}

/** The text with only these lines filled, so that each has its number. Nothing for a file that isn't text. */
export function readLines({ root, path, from, count, most }: LineRange, onPiece: () => void): string | undefined {
  const wanted: string[] = []
  let number = 0
  let length = 0
  for (const lines of linesOf(join(root, path))) {
    onPiece()
    for (const line of lines.slice(Math.max(0, from - number), Math.max(0, from + count - number))) {
      if (length > most) break
      wanted.push(line)
      length += line.length
    }
    number += lines.length
  }
  if (number === 0) return undefined
  const before = Math.min(from, number - 1)
  return '\n'.repeat(before) + wanted.join('\n') + '\n'.repeat(number - before - Math.max(1, wanted.length))
}
