/**
 * The model service as downloads use it: what models cost and whether the user may have them, and one download at a
 * time. A second download request would end the first, so nobody but the download queue may call `runModelDownload`.
 */
import { codedTextOf, type CodedText } from '../../../../common/lib/codedTextOf.ts'
import { isRecord } from '../../../../common/lib/isRecord.ts'
import { textOf } from '../../../../common/lib/textOf.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { useBackendServices } from '../../backendServices.ts'
import { bearer, getFromAiBackend, postToAiBackend, readMember } from '../aiBackend.ts'
import { readRecords } from './records.ts'

export interface ModelMeta extends DownloadModelParam {
  /** As in `3.20G`; empty when nobody knows. */
  size: string
  /** The hub gives it only to accounts that were admitted. */
  gated: boolean
  accessGranted: boolean
}

export interface ModelDownloadProgress {
  repoId: string
  /** How much of this model is there. */
  percent: number
  /** How much of the request is there, counted in finished models. */
  taskPercent: number
  completed: number
  total: number
  /** These three are absent in the report that follows a finished model. */
  downloadSize?: string
  totalSize?: string
  speed?: string
}

type ModelDownloadErrorType =
  | 'not_enough_disk_space'
  | 'repositories_not_found'
  | 'download_exception'
  | 'runtime_error'
  | 'unknown_exception'

export interface ModelDownloadError {
  errType: ModelDownloadErrorType
  /** Asking again goes on where it stopped. */
  retryable: boolean
  message: string
  /** What exactly went wrong, in the service's own words. */
  reason?: string
  /** The failure with its code, for the window to say it in the user's language. */
  coded?: CodedText
  requiresSpace?: string
  freeSpace?: string
}

export interface ModelDownloadCallbacks {
  onProgress?(progress: ModelDownloadProgress): void
  onModelCompleted?(repoId: string): void
  onError?(error: ModelDownloadError): void
}

interface ModelDownloadOptions extends ModelDownloadCallbacks {
  hfToken?: string
  signal?: AbortSignal
}

/** One answer for each model, in their order; fails as a whole. */
export async function fetchModelMeta(models: readonly DownloadModelParam[], hfToken?: string): Promise<ModelMeta[]> {
  const ask = async (path: string, member: string, body: unknown): Promise<Record<string, unknown>> => {
    const answer = await readMember(await postToAiBackend(path, body), member)
    return isRecord(answer) ? answer : {}
  }
  const sizes = await ask('/api/getModelSize', 'sizeList', models)
  const gated = await ask('/api/isModelGated', 'gatedList', [models, hfToken ?? null])
  const granted = await ask('/api/isAccessGranted', 'accessList', [models, hfToken ?? null])
  return models.map((model) => ({
    ...model,
    size: textOf(sizes[`${model.repo_id}_${model.type}`]) ?? '',
    gated: gated[model.repo_id] === true,
    accessGranted: granted[model.repo_id] === true,
  }))
}

/** Follows a failed download. Only the next one waits for it, since it would end that one. */
let lateStop: Promise<void> | undefined

/** Settles when every model is there; rejects when one isn't, for whatever reason. */
export async function runModelDownload(
  models: readonly DownloadModelParam[],
  { hfToken, signal, onProgress, onModelCompleted, onError }: ModelDownloadOptions = {},
): Promise<void> {
  await lateStop
  const response = await postToAiBackend(
    '/api/downloadModel',
    { data: models },
    {
      signal,
      headers: bearer(hfToken),
    },
  )
  const total = models.length
  let completed = 0
  const standing = () => ({
    completed,
    total,
    taskPercent: total === 0 ? 0 : Math.round((completed / total) * 1000) / 10,
  })

  for await (const record of readRecords(response)) {
    const repoId = textOf(record.repo_id) ?? ''
    if (record.type === 'download_model_progress') {
      onProgress?.({
        repoId,
        percent: Number(record.percent) || 0,
        ...standing(),
        downloadSize: textOf(record.download_size),
        totalSize: textOf(record.total_size),
        speed: textOf(record.speed),
      })
    } else if (record.type === 'download_model_completed') {
      completed += 1
      onModelCompleted?.(repoId)
      onProgress?.({ repoId, percent: 100, ...standing() })
      if (completed >= total) return
    } else if (record.type === 'allComplete') {
      return
    } else if (record.type === 'error') {
      const error = classify(record)
      onError?.(error)
      lateStop = stopModelDownload().catch(() => {})
      throw new Error([error.message, error.reason].filter(Boolean).join(' '))
    }
  }
  throw new Error('The download stopped before it completed.')
}

const STOP_TIMEOUT_MS = 10_000

/** Ends the download that the service runs now. A service that doesn't answer isn't waited for any longer. */
export async function stopModelDownload(): Promise<void> {
  // One that has ended downloads nothing, and would be started for this.
  if (useBackendServices().find('ai-backend')?.status !== 'running') return
  await getFromAiBackend('/api/stopDownloadModel', { signal: AbortSignal.timeout(STOP_TIMEOUT_MS) })
}

function classify(record: Record<string, unknown>): ModelDownloadError {
  const reason = textOf(record.message)
  const coded = codedTextOf(record)
  const failure = (errType: ModelDownloadErrorType, message: string): ModelDownloadError => ({
    errType,
    message,
    ...(reason && { reason }),
    ...(coded && { coded }),
    retryable: errType === 'download_exception',
  })
  switch (record.err_type) {
    case 'not_enough_disk_space': {
      const [requiresSpace, freeSpace] = [textOf(record.requires_space), textOf(record.free_space)]
      const message = `Not enough disk space (requires ${requiresSpace ?? ''}, ${freeSpace ?? ''} free).`
      return { errType: record.err_type, message, retryable: false, requiresSpace, freeSpace }
    }
    case 'repositories_not_found':
      return failure(record.err_type, 'The model repository could not be found.')
    case 'download_exception':
      return failure(record.err_type, 'The download failed. It can be resumed.')
    case 'runtime_error':
      return failure(record.err_type, 'A runtime error occurred.')
    default:
      return failure('unknown_exception', 'An unknown error occurred during download.')
  }
}
