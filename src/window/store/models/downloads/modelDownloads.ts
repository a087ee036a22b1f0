/**
 * The window's one download queue, and the questions about downloads that are open beside it. Somebody else's yes may
 * already bring everything that a question asks about: then the question closes, and its request waits for that
 * download.
 */
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { describeDownloadFailure } from './describeDownloadFailure.ts'
import { modelDownloader } from './downloader.ts'
import { downloadPercent } from './figures.ts'
import {
  createModelDownloadQueue,
  type ModelDownloadOutcome,
  type ModelDownloadQueue,
  type ModelDownloadWaiter,
} from './queue.ts'

interface OpenDownloadQuestion {
  /** Still held: the question is open. */
  waiter: ModelDownloadWaiter
  models: readonly DownloadModelParam[]
  /** Downloads cover everything now, and the waiter waits for them; the label names who asked for the last of them. */
  join(label: string): void
}

const questions = new Set<OpenDownloadQuestion>()
const queue = createModelDownloadQueue({ downloader: () => modelDownloader, onStart: closeCoveredQuestions })

export function modelDownloads(): ModelDownloadQueue {
  return queue
}

/** Of whoever waits under the key: a conversation or an agent session. Absent while nobody does. */
export function turnDownload(key: string): { percent: number; queued: boolean } | undefined {
  const wait = queue.snapshot(key)
  return wait && { percent: Math.floor(downloadPercent(wait.progress)), queued: wait.status === 'queued' }
}

/** Answers what the asker calls when its question has ended, however it ended. */
export function holdOpenDownloadQuestion(question: OpenDownloadQuestion): () => void {
  questions.add(question)
  return () => void questions.delete(question)
}

function closeCoveredQuestions(label: string, starter: string): void {
  for (const question of questions) {
    const { waiter, models, join } = question
    if (waiter.id === starter || queue.split(models).uncovered.length > 0) continue
    // First, so that the downloads can't end unseen in between.
    waiter.attach(models)
    questions.delete(question)
    join(label)
  }
}

/** Throws what the caller makes of a cancelled download, and why a failed one has failed. */
export function throwUnlessDone(outcome: ModelDownloadOutcome, cancellation: () => unknown): void {
  if (outcome.state === 'cancelled') throw cancellation()
  if (outcome.state !== 'failed') return
  const { error, detail } = outcome
  throw detail ? new Error(describeDownloadFailure(detail), { cause: error }) : error
}
