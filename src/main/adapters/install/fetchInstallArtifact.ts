/**
 * Downloads of release archives. A storage server may answer a missing file with status 200 and an HTML page, so an
 * answer counts only when it can be an archive, and `downloadArchive` proves that the whole of one has arrived.
 */
import { open, rm } from 'node:fs/promises'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { JUST_UNPACKED, withPatience } from '../../../common/lib/patience.ts'
import { saveResponse, type DownloadWatch } from './patientDownload.ts'

interface SkippedArtifact {
  url: string
  status: number
  contentType: string
  contentLength: string
}

interface InstallArtifactHooks {
  onAttempt?(url: string): void
  onSkip?(skipped: SkippedArtifact): void
}

/** Fails only when no answer arrives. Archives and their missing pages never go through a cache. */
export function fetchInstallArtifact(
  url: string,
  headers?: Record<string, string>,
  signal?: AbortSignal,
): Promise<Response> {
  return fetch(url, { cache: 'no-store', headers, signal })
}

/** The first address that serves an archive; nothing when none does. */
export async function fetchFirstInstallArtifact(
  urls: string[],
  hooks: InstallArtifactHooks = {},
  signal?: AbortSignal,
): Promise<{ url: string; response: Response } | undefined> {
  for (const url of urls) {
    hooks.onAttempt?.(url)
    const response = await fetchInstallArtifact(url, undefined, signal)
    const contentType = response.headers.get('content-type') ?? ''
    if (response.status === 200 && response.body && !contentType.includes('text/html')) return { url, response }
    hooks.onSkip?.({
      url,
      status: response.status,
      contentType,
      contentLength: response.headers.get('content-length') ?? 'unknown',
    })
    await response.body?.cancel()
  }
}

/** For a request that failed: why, it says only in its cause, and of a host with several addresses only by a code. */
export function downloadFailure(what: string, error: unknown): Error {
  const reason = error instanceof Error ? (error.cause ?? error) : error
  const code = isRecord(reason) && reason.code
  return new Error(`Failed to download ${what}: ${extractMessage(reason) || code || 'no connection'}`, { cause: error })
}

const formats = {
  zip: { name: 'zip archive', signature: Buffer.from([0x50, 0x4b, 0x03, 0x04]) },
  'tar.gz': { name: 'gzip archive', signature: Buffer.from([0x1f, 0x8b]) },
}
export type ArchiveFormat = keyof typeof formats

export interface DownloadOptions extends DownloadWatch {
  format: ArchiveFormat
}

/** Leaves either a whole archive at the target or nothing; fails with the bare reason. */
export async function downloadArchive(url: string, target: string, options: DownloadOptions): Promise<void> {
  const response = await fetchInstallArtifact(url, undefined, options.signal)
  if (response.status !== 200 || !response.body) {
    await response.body?.cancel()
    throw new Error(response.statusText || `status ${response.status}`)
  }
  await saveArchive(url, response, target, options)
}

/** The same for an answer that has begun to arrive. */
export async function saveArchive(
  url: string,
  response: Response,
  target: string,
  { format, ...watch }: DownloadOptions,
): Promise<void> {
  try {
    await saveResponse(url, response, target, watch)
    await checkArchive(target, format)
  } catch (error) {
    await removeDownload(target)
    throw error
  }
}

/** A virus scanner looks through what has just come. */
export function removeDownload(file: string): Promise<void> {
  return withPatience(() => rm(file, { force: true }), JUST_UNPACKED)
}

async function checkArchive(path: string, format: ArchiveFormat): Promise<void> {
  const { name, signature } = formats[format]
  const file = await open(path)
  try {
    const { buffer } = await file.read(Buffer.alloc(signature.length), 0, signature.length, 0)
    if (!buffer.equals(signature)) throw new Error(`downloaded file is not a ${name}`)
  } finally {
    await file.close()
  }
}
