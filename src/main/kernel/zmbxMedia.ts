/**
 * The addresses under which the window shows the user's media and games, and under which stored records name them:
 * `zmbx-media://media/<path>` and `zmbx-media://games/<path>`. Every way from such an address to a file goes through
 * one resolver, so nothing outside the two folders is ever served. Older records leave the folder's name out; those
 * addresses mean the media folder.
 */
import { open, readFile } from 'node:fs/promises'
import { extname, isAbsolute, join, relative, resolve } from 'node:path'
import type { SchemeRequest, SchemeResponse } from '../../shell/types.ts'
import { appLoggerInstance } from '../observability/appLogger.ts'

/** Looked up at each call: the folders may change while the application runs. */
export interface MediaRoots { media(): string; games(): string }

export interface ZmbxMedia {
  /** The file behind an address, or nothing when the address is malformed or leads out of its folder. */
  getLocalPathFromZmbxMediaUrl(url: unknown): string | undefined
  /** Answers what the page requests under the scheme. Rejects when the file can't be read. */
  serve(request: SchemeRequest): Promise<SchemeResponse>
  readZmbxMediaAsDataUri(url: string): Promise<string | undefined>
}

const SCHEME = 'zmbx-media://'

/** Types for models that take pictures and sound. Whatever else is stored counts as a picture. */
export const MEDIA_MIME_BY_EXTENSION: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.png': 'image/png',
  '.wav': 'audio/wav',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.ogg': 'audio/ogg',
  '.webm': 'audio/webm',
  '.flac': 'audio/flac',
}

/** The types that a sound attached to a chat may have, and the ending each is stored under. */
export const AUDIO_ATTACHMENT_EXTENSIONS: Record<string, string> = {
  'audio/wav': '.wav',
  'audio/x-wav': '.wav',
  'audio/wave': '.wav',
  'audio/mpeg': '.mp3',
  'audio/mp3': '.mp3',
  'audio/mp4': '.m4a',
  'audio/x-m4a': '.m4a',
  'audio/aac': '.m4a',
  'audio/ogg': '.ogg',
  'audio/webm': '.webm',
  'audio/flac': '.flac',
  'audio/x-flac': '.flac',
}

/** What the page is told, beside the table above: here a video is a video, and a game's page a page. */
const SERVED_TYPES: Record<string, string> = {
  ...MEDIA_MIME_BY_EXTENSION,
  '.webm': 'video/webm',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.mkv': 'video/x-matroska',
  '.avif': 'image/avif',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.glb': 'model/gltf-binary',
  '.gltf': 'model/gltf+json',
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
}

/** A player asks for "the rest" of a film. It gets it in pieces, so that no film ever lies in memory as a whole. */
const MAX_PIECE_BYTES = 4 * 1024 * 1024

export function createZmbxMedia(roots: MediaRoots): ZmbxMedia {
  function getLocalPathFromZmbxMediaUrl(url: unknown): string | undefined {
    if (typeof url !== 'string' || !url.startsWith(SCHEME) || !URL.canParse(url)) return undefined
    const { host, pathname } = new URL(url)
    const isRoot = host === 'media' || host === 'games'
    const root = resolve(isRoot ? roots[host]() : roots.media())
    const path = decodePath((isRoot ? pathname : host + pathname).replace(/[/\\]+$/, ''))
    if (path === undefined) return undefined
    // Decoded first, contained afterwards: an encoded "../" has passed the parser unseen.
    const file = join(root, path)
    const fromRoot = relative(root, file)
    return fromRoot.startsWith('..') || isAbsolute(fromRoot) ? undefined : file
  }

  return {
    getLocalPathFromZmbxMediaUrl,
    async serve({ url, headers }) {
      const path = getLocalPathFromZmbxMediaUrl(url)
      return path === undefined ? notFound() : serveFile(path, rangeHeader(headers))
    },
    async readZmbxMediaAsDataUri(url) {
      const path = getLocalPathFromZmbxMediaUrl(url)
      if (path === undefined) return undefined
      try {
        const type = MEDIA_MIME_BY_EXTENSION[extname(path).toLowerCase()] ?? 'image/png'
        return `data:${type};base64,${await readFile(path, 'base64')}`
      } catch (error) {
        appLoggerInstance.warn(`Could not read media ${url}: ${error}`, 'host-backend')
        return undefined
      }
    },
  }
}

function decodePath(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

async function serveFile(path: string, range: string | undefined): Promise<SchemeResponse> {
  await using file = await open(path)
  const stats = await file.stat()
  if (!stats.isFile()) return notFound()
  const headers = {
    'Content-Type': SERVED_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
    'Access-Control-Allow-Origin': '*',
    'Accept-Ranges': 'bytes',
  }
  const piece = range === undefined ? undefined : parseRange(range, stats.size)
  if (piece === undefined) return { status: 200, headers, body: await file.readFile() }
  if (piece === 'unsatisfiable') {
    return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${stats.size}` }, body: new Uint8Array() }
  }
  const { buffer, bytesRead } = await file.read({
    buffer: new Uint8Array(piece.end - piece.start + 1), position: piece.start,
  })
  const last = piece.start + bytesRead - 1
  return {
    status: 206,
    headers: { ...headers, 'Content-Range': `bytes ${piece.start}-${last}/${stats.size}` },
    body: buffer.subarray(0, bytesRead),
  }
}

/** Nothing for a header that asks for several ranges or that isn't understood: those get the whole file. */
function parseRange(range: string, size: number): { start: number; end: number } | 'unsatisfiable' | undefined {
  const match = /^bytes=(\d*)-(\d*)$/.exec(range.trim())
  if (!match || match[1] + match[2] === '') return undefined
  const start = match[1] ? Number(match[1]) : Math.max(0, size - Number(match[2]))
  const end = Math.min(match[1] && match[2] ? Number(match[2]) : size - 1, start + MAX_PIECE_BYTES - 1, size - 1)
  return start < size && start <= end ? { start, end } : 'unsatisfiable'
}

function rangeHeader(headers: Record<string, string>): string | undefined {
  return Object.entries(headers).find(([name]) => name.toLowerCase() === 'range')?.[1]
}

function notFound(): SchemeResponse {
  return {
    status: 404,
    headers: { 'Content-Type': 'text/plain', 'Access-Control-Allow-Origin': '*' },
    body: new TextEncoder().encode('Not Found'),
  }
}
