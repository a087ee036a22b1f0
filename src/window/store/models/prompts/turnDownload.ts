/**
 * A turn lacks models: waits for those that are on their way, and asks for the others, in the download dialog and, for
 * an agent session, in the Home Agent's channel as well. The first answer counts.
 */
import { createCancellation, isCancellation } from '../../../../common/lib/appErrors.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { t } from '../../../lib/texts.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { holdOpenDownloadQuestion, modelDownloads, throwUnlessDone } from '../downloads/modelDownloads.ts'
import { modelKey, type ModelDownloadOutcome, type ModelDownloadWaiter } from '../downloads/queue.ts'
import { askOnDesktop } from './desktopQuestion.ts'
import { answerDownloadSession, isAgentSessionTurn, remoteTurnPort, type DownloadChannelQuestion } from './ports.ts'

export interface PromptProgress {
  /** Fires when nobody needs the answer any more. */
  signal: AbortSignal
  /** The user has decided; the download itself goes on. */
  answered(): void
}

interface TurnDownload extends PromptProgress {
  models: DownloadModelParam[]
  /** A conversation, an agent session, or a spoken answer to one. */
  key: string
  /** Who needs the models. */
  label: string
  /** The user allowed it in advance. */
  skipConfirmation?: boolean
}

/** `joined`: somebody else's yes brings everything. */
type Answer = { kind: 'yes'; accepted: DownloadModelParam[]; fromChannel: boolean } | { kind: 'joined' }

export async function downloadForTurn({
  models,
  key,
  label,
  skipConfirmation,
  signal,
  answered,
}: TurnDownload): Promise<void> {
  const waiter = modelDownloads().waiter(key)
  const detach = () => waiter.detach()
  signal.addEventListener('abort', detach)
  try {
    const uncovered = waiter.attach(models)
    let refused: DownloadModelParam[] = []
    if (uncovered.length > 0 && skipConfirmation) {
      waiter.start(uncovered, label)
    } else if (uncovered.length > 0) {
      refused = await askAndStart(uncovered, without(models, uncovered), key, label, waiter)
    }
    waiter.release()
    answered()
    throwUnlessDone(await waiter.settled, () => declined('The model download was cancelled'))
    // What the user may have is there now; the turn still can't run without the rest.
    if (refused.length > 0) {
      throw new Error(t('MODEL_DOWNLOAD_NO_ACCESS', { models: refused.map(({ repo_id: id }) => id).join(', ') }))
    }
  } finally {
    signal.removeEventListener('abort', detach)
    detach()
  }
}

/** Answers the models that the user's account may not have. */
async function askAndStart(
  models: DownloadModelParam[],
  alreadyDownloading: DownloadModelParam[],
  key: string,
  label: string,
  waiter: ModelDownloadWaiter,
): Promise<DownloadModelParam[]> {
  const channel = askInChannel(models, alreadyDownloading, key, label)
  const answer = await askAnywhere({ models, alreadyDownloading, key, waiter, channel })
  if (answer.kind === 'joined') return []
  const { accepted, fromChannel } = answer
  const download = waiter.start(accepted, label)
  if (download) channel?.follow(download, { answeredInApp: !fromChannel })
  else if (!fromChannel) channel?.retire('answered-in-app')
  return without(models, accepted)
}

/** Only sessions are asked about in a channel: whoever chats sits at the computer. */
function askInChannel(
  models: DownloadModelParam[],
  alreadyDownloading: DownloadModelParam[],
  key: string,
  label: string,
): DownloadChannelQuestion | undefined {
  const concernsSession = answerDownloadSession(key) !== undefined || isAgentSessionTurn(key)
  const port = remoteTurnPort()
  if (!concernsSession || !port?.canAskChannelQuestion()) return undefined
  const answer = laterStores.sessionPrompts?.answerOrigin(key)
  return port.askDownloadQuestion(models, {
    label,
    conversationKey: key,
    ...(alreadyDownloading.length > 0 && { alreadyDownloading }),
    ...(answer && { answer }),
  })
}

interface Question {
  models: DownloadModelParam[]
  alreadyDownloading: DownloadModelParam[]
  key: string
  waiter: ModelDownloadWaiter
  channel: DownloadChannelQuestion | undefined
}

async function askAnywhere({ models, alreadyDownloading, key, waiter, channel }: Question): Promise<Answer> {
  const desktop = askOnDesktop(models, { mode: 'ask', alreadyDownloading }, key)
  const joined = Promise.withResolvers<string>()
  const stopHolding = holdOpenDownloadQuestion({ waiter, models, join: joined.resolve })
  try {
    // What follows from the first to settle must not follow from the others, which may settle much later.
    const first = await Promise.race([
      desktop.done.then(
        (accepted) => ({ by: 'desktop' as const, accepted }),
        (failure: unknown) => ({ by: 'failure' as const, failure }),
      ),
      joined.promise.then((owner) => ({ by: 'joined' as const, owner })),
      waiter.settled.then((outcome) => ({ by: 'end' as const, outcome })),
      ...(channel ? [channel.answer.then((isYes) => ({ by: 'channel' as const, isYes }))] : []),
    ])
    if (first.by === 'desktop') return { kind: 'yes', accepted: first.accepted, fromChannel: false }
    if (first.by === 'failure') {
      channel?.retire(desktop.wasShown() && isCancellation(first.failure) ? 'declined-in-app' : 'closed')
      throw first.failure
    }
    desktop.dismiss()
    if (first.by === 'joined') {
      channel?.retire({ alreadyDownloadingFor: first.owner })
      return { kind: 'joined' }
    }
    if (first.by === 'end') {
      channel?.retire('closed')
      throw reasonOf(first.outcome)
    }
    if (!first.isYes) throw declined('Download declined in the Notification Channel')
    return { kind: 'yes', accepted: models, fromChannel: true }
  } finally {
    stopHolding()
  }
}

/** Why a wait ended while its question was open. */
function reasonOf(outcome: ModelDownloadOutcome): unknown {
  return outcome.state === 'failed' ? outcome.error : declined('The turn stopped waiting for this download')
}

export function declined(technicalMessage: string) {
  return createCancellation({ technicalMessage })
}

export function without(
  models: readonly DownloadModelParam[],
  others: readonly DownloadModelParam[],
): DownloadModelParam[] {
  const keys = new Set(others.map(modelKey))
  return models.filter((model) => !keys.has(modelKey(model)))
}
