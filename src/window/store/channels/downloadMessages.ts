/**
 * A download that somebody away from the computer waits for is one message in their channel, which is edited as it goes on:
 * never a draft, so that answers can be written meanwhile.
 */
import { createAppError, createCancellation } from '../../../common/lib/appErrors.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { ChannelAdapter, InboundMeta } from '../../lib/channels/adapter.ts'
import { t } from '../../lib/texts.ts'
import type {
  ModelDownloadListener,
  ModelDownloadOutcome,
  ModelDownloadQueue,
  ModelDownloadWaiter,
} from '../models/downloads/queue.ts'

const EDIT_THROTTLE_MS = 3000

export interface DownloadTexts {
  queued: string
  starting: string
  /** `percent` of the current file. */
  progress(model: string, percent: number, completed: number, total: number): string
  complete: string
  failed(error: string): string
  cancelled: string
}

/** What is said about the Home Agent's own downloads. */
const ownTexts = (): DownloadTexts => ({
  queued: t('CHANNEL_QUESTION_QUEUED'),
  starting: t('CHANNEL_QUESTION_STARTING'),
  progress: (model, percent, completed, total) => t('CHANNEL_QUESTION_PROGRESS', { model, percent, completed, total }),
  complete: t('CHANNEL_DOWNLOAD_COMPLETE'),
  failed: (error) => t('CHANNEL_DOWNLOAD_FAILED', { error }),
  cancelled: t('CHANNEL_QUESTION_CANCELLED_IN_APP'),
})

type Log = (message: string, error: unknown) => void
type Queue = Pick<ModelDownloadQueue, 'downloads' | 'watchDownload'>

/** Whatever a download rewrites. */
export interface DownloadMessage {
  /** Where it stands by itself; a question follows its own download. */
  kind?: ChannelKind
  edit(markdown: string): void
}

const openMessages = new Set<{ kind?: ChannelKind; close(note: string): void }>()

/** Edits come after the message itself and after each other; of several that wait only the last is sent. */
export function postDownloadMessage(
  adapter: ChannelAdapter,
  markdown: string,
  meta: InboundMeta | undefined,
  log: Log,
): DownloadMessage {
  let [latest, shown] = [markdown, markdown]
  let last = adapter
    .post(adapter.formatMarkdown(markdown), meta)
    .then(({ ref }) => ref)
    .catch((error): undefined => void log('headlessDownload: post failed:', error))
  return {
    kind: adapter.kind,
    edit(text) {
      latest = text
      last = last.then(async (ref) => {
        // Messengers refuse an edit that changes nothing.
        if (!ref || latest !== text || shown === text) return ref
        shown = text
        await adapter
          .editKeyboardMessage(ref, adapter.formatMarkdown(text), meta)
          .catch((error) => log('headlessDownload: edit failed:', error))
        return ref
      })
    },
  }
}

/** `prefix` stays above every line. */
export function trackModelDownload(
  { downloads, watchDownload }: Queue,
  id: string,
  message: DownloadMessage,
  texts: DownloadTexts,
  prefix?: string,
): void {
  let shownAt = -Infinity
  let isSettled = false
  const show = (line: string) => message.edit(prefix ? `${prefix}\n${line}` : line)

  function settle(line: string): void {
    if (isSettled) return
    isSettled = true
    stopListening()
    openMessages.delete(open)
    show(line)
  }
  const open = { kind: message.kind, close: settle }

  const listener: ModelDownloadListener = {
    onStart: () => void (isSettled || show(texts.starting)),
    onProgress({ repoId, percent, completed, total, speed }) {
      if (isSettled || !speed || Date.now() - shownAt < EDIT_THROTTLE_MS) return
      shownAt = Date.now()
      show(texts.progress(repoId, Math.round(percent), completed, total))
    },
    onSettled: (outcome) => settle(outcomeLine(outcome, texts)),
  }
  const stopListening = watchDownload(id, listener)
  const download = downloads.find((one) => one.id === id)
  // One that has gone already has nobody who would end its message.
  if (!download) return
  openMessages.add(open)
  show(download.status === 'queued' ? texts.queued : texts.starting)
}

function outcomeLine(outcome: ModelDownloadOutcome, texts: DownloadTexts): string {
  if (outcome.state === 'done') return texts.complete
  if (outcome.state === 'cancelled') return texts.cancelled
  return texts.failed(outcome.detail?.message ?? outcome.error.message)
}

/** The window goes, and the downloads with it. Answers the channels in which messages of their own say so now. */
export function closeDownloadMessages(note: string): Set<ChannelKind | undefined> {
  const closed = [...openMessages]
  for (const message of closed) message.close(note)
  return new Set(closed.map(({ kind }) => kind))
}

interface HeadlessDownload {
  adapter: ChannelAdapter
  meta?: InboundMeta
  /** Approved; empty when other downloads bring everything. */
  models: DownloadModelParam[]
  waiter: ModelDownloadWaiter
  /** Who needs them. */
  label: string
  queue: Queue
  log: Log
}

/** Settles when everything is there that the waiter waits for. */
export async function runHeadlessDownload({
  adapter,
  meta,
  models,
  waiter,
  label,
  queue,
  log,
}: HeadlessDownload): Promise<void> {
  const id = models.length > 0 ? waiter.start(models, label) : undefined
  waiter.release()
  const download = waiter.downloads().find((one) => one.id === id)
  if (download) {
    const texts = ownTexts()
    const line = download.status === 'queued' ? texts.queued : texts.starting
    trackModelDownload(queue, download.id, postDownloadMessage(adapter, line, meta, log), texts)
  }
  const outcome = await waiter.settled
  if (outcome.state === 'cancelled') throw createCancellation({ technicalMessage: 'The model download was cancelled' })
  if (outcome.state === 'failed') {
    throw createAppError({
      category: 'inference',
      code: 'model/download-failed',
      userMessage: 'The model download failed.',
      surface: 'silent',
      cause: outcome.error,
    })
  }
}
