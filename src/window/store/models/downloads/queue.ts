/**
 * The one queue of model downloads. The service runs a single download, so they go one after another; whoever needs
 * models waits here, and one download may have many waiters. When its last waiter leaves, a download is cancelled.
 */
import { shallowReactive } from 'vue'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import type { ModelDownloadCallbacks, ModelDownloadError, ModelDownloadProgress } from './client.ts'

export type ModelDownloadOutcome =
  | { state: 'done' }
  | { state: 'cancelled' }
  | { state: 'failed'; error: Error; detail?: ModelDownloadError }

interface ModelDownload {
  readonly id: string
  /** None of them is in another download. */
  readonly models: readonly DownloadModelParam[]
  /** Who started it. */
  readonly label: string
  /** Ids, in the order in which they came. */
  waiters: readonly string[]
  status: 'queued' | 'downloading'
  progress?: ModelDownloadProgress
}

export interface ModelDownloader {
  download(
    models: readonly DownloadModelParam[],
    options: ModelDownloadCallbacks & { signal: AbortSignal },
  ): Promise<void>
  /** Settles when the service has stopped; asked only to end the download that runs. */
  stop(): Promise<void>
  onModelCompleted?(): void
}

export interface ModelDownloadListener {
  onStart?(): void
  onProgress?(progress: ModelDownloadProgress): void
  onSettled?(outcome: ModelDownloadOutcome): void
}

/** What a group waits for, as its screen shows it. */
interface ModelDownloadWait {
  status: ModelDownload['status']
  models: DownloadModelParam[]
  progress?: ModelDownloadProgress
  downloadIds: string[]
}

/** One request's wait. Until `start` or `release` its question is open, and it can't be done. */
export interface ModelDownloadWaiter {
  readonly id: string
  readonly group: string
  /** Waits for downloads that already have some of the models; answers the others. */
  attach(models: readonly DownloadModelParam[]): DownloadModelParam[]
  /** The user said yes. Answers the id of the download that this made, if it took one. */
  start(models: readonly DownloadModelParam[], label: string): string | undefined
  release(): void
  /** Nobody needs the models any more. */
  detach(): void
  readonly settled: Promise<ModelDownloadOutcome>
  downloads(): ModelDownload[]
}

interface ModelDownloadQueueOptions {
  downloader(): ModelDownloader | undefined
  /** A waiter's yes has queued a download, which can't have begun yet. */
  onStart?(label: string, waiterId: string): void
}

export type ModelDownloadQueue = ReturnType<typeof createModelDownloadQueue>

interface WaiterRecord {
  group: string
  /** Ids of the downloads that it waits for. */
  downloads: Set<string>
  held: boolean
  settle(outcome: ModelDownloadOutcome): void
}

/** Two requests with the same key are one model. */
export function modelKey({ backend, type, repo_id: repoId }: DownloadModelParam): string {
  return `${backend}|${type}|${repoId}`
}

export function createModelDownloadQueue({ downloader, onStart }: ModelDownloadQueueOptions) {
  /** Leave as they settle; at most one of them runs. */
  const downloads = shallowReactive<ModelDownload[]>([])
  /** Whoever waits for a download that hasn't settled. */
  const waiters = new Map<string, WaiterRecord>()
  const running = new Map<string, AbortController>()
  const listeners = new Map<string, Set<ModelDownloadListener>>()
  let isStopping = false
  let counter = 0

  const nextId = (prefix: string) => `${prefix}-${(counter += 1)}`
  const find = (id: string) => downloads.find((download) => download.id === id)

  /** The downloads that have some of the models, and the models that none has. */
  function split(models: readonly DownloadModelParam[]): {
    coveredBy: ModelDownload[]
    uncovered: DownloadModelParam[]
  } {
    const seen = new Set<string>()
    const coveredBy = new Set<ModelDownload>()
    const uncovered: DownloadModelParam[] = []
    for (const model of models) {
      const key = modelKey(model)
      if (seen.has(key)) continue
      seen.add(key)
      const covering = downloads.find((download) => download.models.some((one) => modelKey(one) === key))
      if (covering) coveredBy.add(covering)
      else uncovered.push(model)
    }
    return { coveredBy: [...coveredBy], uncovered }
  }

  function wait(waiterId: string, download: ModelDownload): void {
    if (!download.waiters.includes(waiterId)) download.waiters = [...download.waiters, waiterId]
    waiters.get(waiterId)?.downloads.add(download.id)
  }

  function settleWaiter(id: string, outcome: ModelDownloadOutcome): void {
    const record = waiters.get(id)
    if (!record) return
    waiters.delete(id)
    for (const download of [...record.downloads].map(find)) {
      if (!download) continue
      download.waiters = download.waiters.filter((waiter) => waiter !== id)
      if (download.waiters.length === 0) settleDownload(download.id, { state: 'cancelled' })
    }
    record.settle(outcome)
  }

  function settleIfDone(id: string): void {
    const record = waiters.get(id)
    if (record && !record.held && record.downloads.size === 0) settleWaiter(id, { state: 'done' })
  }

  function settleDownload(id: string, outcome: ModelDownloadOutcome): void {
    const download = find(id)
    if (!download) return
    downloads.splice(downloads.indexOf(download), 1)
    running.get(id)?.abort()
    running.delete(id)
    if (download.status === 'downloading' && outcome.state === 'cancelled') stopService()
    const watching = [...(listeners.get(id) ?? [])]
    listeners.delete(id)
    for (const listener of watching) listener.onSettled?.(outcome)
    for (const waiter of download.waiters) {
      waiters.get(waiter)?.downloads.delete(id)
      if (outcome.state === 'done') settleIfDone(waiter)
      else settleWaiter(waiter, outcome)
    }
    pump()
  }

  /** The next download has to wait for it: it would be the one that is stopped. */
  function stopService(): void {
    isStopping = true
    const stopped = () => {
      isStopping = false
      pump()
    }
    void (downloader()?.stop() ?? Promise.resolve()).then(stopped, stopped)
  }

  function pump(): void {
    if (isStopping || downloads.some(({ status }) => status === 'downloading')) return
    const next = downloads[0]
    if (next) run(next)
  }

  function run(download: ModelDownload): void {
    const { id, models } = download
    const service = downloader()
    if (!service) return settleDownload(id, { state: 'failed', error: new Error('No model downloader is available') })
    const controller = new AbortController()
    const { signal } = controller
    running.set(id, controller)
    download.status = 'downloading'
    tell(id, (listener) => listener.onStart?.())
    let detail: ModelDownloadError | undefined
    service
      .download(models, {
        signal,
        onProgress(progress) {
          if (signal.aborted) return
          download.progress = progress
          tell(id, (listener) => listener.onProgress?.(progress))
        },
        onModelCompleted: () => service.onModelCompleted?.(),
        onError: (error) => void (detail = error),
      })
      .then(
        () => settleDownload(id, { state: 'done' }),
        (failure: unknown) => {
          const error = failure instanceof Error ? failure : new Error(String(failure))
          settleDownload(id, { state: 'failed', error, ...(detail && { detail }) })
        },
      )
  }

  function tell(id: string, call: (listener: ModelDownloadListener) => void): void {
    for (const listener of listeners.get(id) ?? []) call(listener)
  }

  function queue(models: DownloadModelParam[], label: string): ModelDownload {
    const download = shallowReactive<ModelDownload>({ id: nextId('md'), models, label, waiters: [], status: 'queued' })
    downloads.push(download)
    return download
  }

  function waiter(group: string): ModelDownloadWaiter {
    const id = nextId('w')
    const { promise: settled, resolve } = Promise.withResolvers<ModelDownloadOutcome>()
    waiters.set(id, { group, downloads: new Set(), held: true, settle: resolve })

    /** A settled waiter waits for nothing any more. */
    function attach(models: readonly DownloadModelParam[]): DownloadModelParam[] {
      const { coveredBy, uncovered } = split(models)
      if (waiters.has(id)) for (const download of coveredBy) wait(id, download)
      return uncovered
    }

    function start(models: readonly DownloadModelParam[], label: string): string | undefined {
      if (!waiters.has(id)) return undefined
      const uncovered = attach(models)
      const made = uncovered.length > 0 ? queue(uncovered, label) : undefined
      if (made) {
        wait(id, made)
        onStart?.(label, id)
        pump()
      }
      release()
      return made?.id
    }

    function release(): void {
      const record = waiters.get(id)
      if (record) record.held = false
      settleIfDone(id)
    }

    return {
      id,
      group,
      settled,
      attach,
      start,
      release,
      detach: () => settleWaiter(id, { state: 'cancelled' }),
      downloads: () => downloads.filter(({ waiters: waiting }) => waiting.includes(id)),
    }
  }

  /** Ends every wait of the group. */
  function detachGroup(group: string): void {
    for (const [id, record] of waiters) if (record.group === group) settleWaiter(id, { state: 'cancelled' })
  }

  /** Hears only what happens from now on. */
  function watchDownload(id: string, listener: ModelDownloadListener): () => void {
    if (!find(id)) return () => {}
    const group = listeners.get(id) ?? new Set()
    listeners.set(id, group.add(listener))
    return () => void group.delete(listener)
  }

  /** Nothing while the group waits for no download. */
  function snapshot(group: string): ModelDownloadWait | undefined {
    const own = downloads.filter(({ waiters: waiting }) => waiting.some((id) => waiters.get(id)?.group === group))
    if (own.length === 0) return undefined
    const current = own.find(({ status }) => status === 'downloading')
    return {
      status: current?.status ?? 'queued',
      models: own.flatMap(({ models }) => models),
      progress: current?.progress,
      downloadIds: own.map(({ id }) => id),
    }
  }

  return {
    downloads: downloads as readonly ModelDownload[],
    split,
    waiter,
    detachGroup,
    watchDownload,
    snapshot,
    /** Ends the download for everybody who waits for it. */
    cancel: (id: string) => settleDownload(id, { state: 'cancelled' }),
  }
}
