/**
 * The addresses under which the window shows the user's media and games, and under which stored records name them:
 * `zmbx-media://media/<path>` and `zmbx-media://games/<path>`. Every way from such an address to a file goes through
 * one resolver, so nothing outside the two folders is served, unless it is lent for a while. Older records leave the folder's name out; those
 * addresses mean the media folder.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { extname, resolve } from 'node:path'
import { SMALL_FOLDER } from '../../../common/lib/media/smallPictures.ts'
import { fileBelow } from '../../../shell/requests/files.ts'
import type { SchemeRequest, SchemeResponse } from '../../../shell/types.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'

/** Looked up at each call: the folders may change while the application runs. */
interface MediaRoots {
  media(): string
  games(): string
}

export interface ZmbxMedia {
  /** The file behind an address, or nothing when the address is malformed or leads out of its folder. */
  getLocalPathFromZmbxMediaUrl(url: unknown): string | undefined
  /** Answers what the page requests under the scheme. */
  serve(request: SchemeRequest): Promise<SchemeResponse>
  readZmbxMediaAsDataUri(url: string): Promise<string | undefined>
  /** An address for a file of any size that lies elsewhere. Only who is told it can read the file, and only until `end`. */
  lendFile(path: string): { url: string; end(): void }
}

const SCHEME = 'zmbx-media://'
const LENT = `${SCHEME}lent/`
const SMALL_PICTURES = `${SCHEME}media/${SMALL_FOLDER}/`

/** Types for models that take pictures and sound. Whatever else is stored counts as a picture. */
const MEDIA_MIME_BY_EXTENSION: Record<string, string> = {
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

export function createZmbxMedia(roots: MediaRoots): ZmbxMedia {
  const lent = new Map<string, string>()

  function getLocalPathFromZmbxMediaUrl(url: unknown): string | undefined {
    if (typeof url !== 'string' || !url.startsWith(SCHEME) || !URL.canParse(url)) return undefined
    const { host, pathname } = new URL(url)
    const isRoot = host === 'media' || host === 'games'
    const root = resolve(isRoot ? roots[host]() : roots.media())
    return fileBelow(root, (isRoot ? pathname : host + pathname).replace(/[/\\]+$/, ''))
  }

  return {
    getLocalPathFromZmbxMediaUrl,
    async serve({ url }) {
      const file = url.startsWith(LENT) ? lent.get(url) : getLocalPathFromZmbxMediaUrl(url)
      // Any page may read it: of what lies outside the two folders no other page knows the address.
      const headers = { 'Access-Control-Allow-Origin': '*' }
      // Not made yet, which the window mends. As a failure it would stand in the log, once a picture.
      if (file !== undefined && url.startsWith(SMALL_PICTURES) && !existsSync(file)) {
        return { status: 204, headers, body: new Uint8Array() }
      }
      return file === undefined
        ? { status: 404, headers, body: new TextEncoder().encode('Not Found') }
        : { status: 200, headers, body: { file } }
    },
    lendFile(path) {
      const url = LENT + randomUUID() + extname(path)
      lent.set(url, path)
      return { url, end: () => void lent.delete(url) }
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
