/**
 * Answers a request with a file. A player asks for "the rest" of a film and gets it in pieces, so that no film ever
 * lies in memory as a whole.
 */
import { open, stat } from 'node:fs/promises'
import { isAbsolute, join, relative } from 'node:path'
import { hasErrorCode } from '../../common/lib/hasErrorCode.ts'
import { tryTo } from '../../common/lib/tryTo.ts'
import { contentType } from './contentTypes.ts'

export interface Piece {
  start: number
  length: number
}

export interface Answer {
  status: number
  headers: Record<string, string>
  body: Uint8Array
}

const PIECE_BYTES = 4 * 1024 * 1024
/** An answer crosses to the browser in one message, which may have 100 MiB, as text that is a third longer. */
const LARGEST_WHOLE_FILE = 74 * 1024 * 1024

/** `headers` are the answer's own; `range` is what the request asked for. */
export async function answerWithFile(path: string, headers: Record<string, string>, range?: string): Promise<Answer> {
  try {
    // Before it is opened: that would wait for whoever writes to a pipe.
    if (!(await stat(path)).isFile()) return notFound(headers)
    await using file = await open(path)
    const stats = await file.stat()
    const described = { 'Content-Type': contentType(path), 'Accept-Ranges': 'bytes', ...headers }
    const piece = range === undefined ? undefined : findPiece(range, stats.size)
    if (piece === 'unsatisfiable') return failure(416, { ...headers, 'Content-Range': `bytes */${stats.size}` })
    if (piece === undefined) {
      if (stats.size > LARGEST_WHOLE_FILE) return failure(413, headers, 'Too large to send at once: ask for a range')
      return { status: 200, headers: described, body: await file.readFile() }
    }
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(piece.length), position: piece.start })
    return {
      status: 206,
      headers: { ...described, 'Content-Range': `bytes ${piece.start}-${piece.start + bytesRead - 1}/${stats.size}` },
      body: buffer.subarray(0, bytesRead),
    }
  } catch (error) {
    return hasErrorCode(error, 'ENOENT', 'ENOTDIR') ? notFound(headers) : failure(500, headers, String(error))
  }
}

/**
 * The file that an encoded path names below a folder, or nothing when the path is malformed or leads out. It is decoded
 * first and contained afterwards: an encoded "../" has passed every parser unseen.
 */
export function fileBelow(folder: string, encodedPath: string): string | undefined {
  const path = tryTo(() => decodeURIComponent(encodedPath))
  if (path === undefined) return undefined
  const file = join(folder, path)
  const fromFolder = relative(folder, file)
  return fromFolder.startsWith('..') || isAbsolute(fromFolder) ? undefined : file
}

export function notFound(headers: Record<string, string> = {}): Answer {
  return failure(404, headers, 'Not Found')
}

export function failure(status: number, headers: Record<string, string>, text = ''): Answer {
  return { status, headers: { ...headers, 'Content-Type': 'text/plain; charset=utf-8' }, body: Buffer.from(text) }
}

/** Nothing for a header that asks for several ranges or that isn't understood: those get the whole file. */
export function findPiece(range: string, size: number): Piece | 'unsatisfiable' | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(range.trim()) ?? []
  if (first === undefined || first + last === '') return undefined
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = Math.min(first !== '' && last !== '' ? Number(last) + 1 : size, size, start + PIECE_BYTES)
  return start < end ? { start, length: end - start } : 'unsatisfiable'
}
