/**
 * Models that somebody away from the computer needs. The Home Agent's own turns ask in their channel and wait there; a session
 * of an agent asks on the notification channel while the desktop's dialog asks too, and the first answer wins.
 */
import { createAppError, createCancellation, extractMessage } from '../../../common/lib/appErrors.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { ChannelAdapter } from '../../lib/channels/adapter.ts'
import type { ChannelQuestion, ChannelQuestions } from '../../lib/channels/channelQuestions.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { t } from '../../lib/texts.ts'
import { useOpenChats } from '../chat/openChats.ts'
import { fetchModelMeta, type ModelMeta } from '../models/downloads/client.ts'
import { shownSize } from '../models/downloads/figures.ts'
import { holdOpenDownloadQuestion, modelDownloads, throwUnlessDone } from '../models/downloads/modelDownloads.ts'
import type { ModelDownloadWaiter } from '../models/downloads/queue.ts'
import { useModels } from '../models/models.ts'
import type {
  ChannelQuestionOutcome,
  DownloadChannelQuestion,
  DownloadQuestionContext,
} from '../models/prompts/ports.ts'
import {
  postDownloadMessage,
  runHeadlessDownload,
  trackModelDownload,
  type DownloadMessage,
  type DownloadTexts,
} from './downloadMessages.ts'
import { reply, reportSilently, tell } from './place.ts'
import type { RemoteTurn, RemoteTurns } from './remoteTurns.ts'

interface ModelRequestsOptions {
  turns: RemoteTurns
  questions: ChannelQuestions
  /** The conversation that the channels speak in. */
  thread(): string
  /** Where agents ask; null: only on the computer. */
  questionChannel(): ChannelKind | null
  adapterOf(kind: ChannelKind): ChannelAdapter | undefined
}

const isBlocked = ({ gated, accessGranted }: ModelMeta) => gated && !accessGranted
const idsOf = (models: readonly DownloadModelParam[]) => models.map(({ repo_id: id }) => id)
const linesOf = (models: readonly ModelMeta[]) =>
  models.map(({ repo_id: id, size }) => `• \`${id}\`${size && ` (${shownSize(size)})`}`).join('\n')
const lookUp = (models: readonly DownloadModelParam[]) => fetchModelMeta(models, useModels().hfToken)
const never = () => new Promise<never>(() => {})

export function createModelRequests({ turns, questions, thread, questionChannel, adapterOf }: ModelRequestsOptions) {
  /**
   * Where the desktop asks, too. The main process lets others go ahead of a conversation that waits for its user, so what has
   * none of its own may not ask in one that is being answered.
   */
  function placeOfCard(key: string | undefined): string {
    return key ?? (useOpenChats().isBusy(thread()) ? crypto.randomUUID() : thread())
  }

  /** For the turn that runs now, or a chat at the computer meanwhile. Settles when the models are there. */
  async function downloadModels(
    models: DownloadModelParam[],
    {
      conversationKey,
      skipConfirmation,
      signal,
    }: { conversationKey?: string; skipConfirmation?: boolean; signal?: AbortSignal } = {},
  ): Promise<void> {
    const turn = turns.current(conversationKey)
    if (!turn)
      throw failure('model/download-no-channel', 'A model download needs confirmation but no channel is active.')
    const key = placeOfCard(conversationKey)
    const waiter = modelDownloads().waiter(key)
    const leave = () => waiter.detach()
    let approved: DownloadModelParam[] = []
    signal?.addEventListener('abort', leave)
    try {
      if (signal?.aborted) leave()
      const uncovered = waiter.attach(models)
      if (uncovered.length > 0) approved = await approve(turn, key, uncovered, waiter, skipConfirmation)
      await runHeadlessDownload({
        ...turn,
        models: approved,
        waiter,
        label: t('MODEL_DOWNLOAD_FOR_HOME_AGENT'),
        queue: modelDownloads(),
        log: reportSilently,
      })
    } catch (error) {
      // The download's own message has said so.
      if (approved.length > 0) turn.isTold = true
      leave()
      throw error
    } finally {
      signal?.removeEventListener('abort', leave)
    }
  }

  /** Nothing when somebody else's yes brings them all. */
  async function approve(
    turn: RemoteTurn,
    key: string,
    wanted: DownloadModelParam[],
    waiter: ModelDownloadWaiter,
    skipConfirmation = false,
  ): Promise<DownloadModelParam[]> {
    const models = await lookUp(wanted).catch(async (cause) => {
      await reply(turn, t('CHANNEL_MODEL_NOT_CHECKED'))
      turn.isTold = true
      throw failure('model/download-meta-failed', 'Could not check the required model download.', cause)
    })
    const blocked = idsOf(models.filter(isBlocked))
    if (blocked.length > 0) {
      await reply(turn, gatedText(blocked))
      throw declined(`gated model(s) not downloadable remotely: ${blocked.join(', ')}`)
    }
    if (skipConfirmation) return wanted
    const { length: count } = models
    const summary = `${t(count === 1 ? 'CHANNEL_MODEL_NEEDED_ONE' : 'CHANNEL_MODEL_NEEDED', { count })}\n${linesOf(models)}`
    const closed = Promise.withResolvers<string>()
    const join = (label: string) => closed.resolve(t('CHANNEL_QUESTION_ALREADY_DOWNLOADING_FOR', { label }))
    const stopHolding = holdOpenDownloadQuestion({ waiter, models: wanted, join })
    let ended: Awaited<typeof waiter.settled> | undefined
    void waiter.settled.then((outcome) => {
      ended = outcome
      closed.resolve(t('CHANNEL_QUESTION_CANCELLED_IN_APP'))
    })
    try {
      const answer = await turns.requestDownloadConfirmation(turn, key, summary, closed.promise)
      if (answer === true) return wanted
      if (answer === false) throw declined('remote model download declined')
      if (ended) throwUnlessDone(ended, () => declined('remote model download cancelled'))
      return []
    } finally {
      stopHolding()
    }
  }

  /** For an agent's session. The answer never comes when the channel can't give one. */
  function askDownloadQuestion(
    models: DownloadModelParam[],
    context: DownloadQuestionContext,
  ): DownloadChannelQuestion {
    const { label, alreadyDownloading = [], answer: origin } = context
    const kind = questionChannel()
    const adapter = kind && adapterOf(kind)
    const meta = origin?.replyTo && origin.channel === kind ? { threadTs: origin.replyTo } : undefined
    const texts = downloadTexts(label)
    let asked: ChannelQuestion | undefined
    let outcome: ChannelQuestionOutcome | undefined
    /** Of a yes on the desktop that came before the question was sent. */
    let earlyDownload: string | undefined

    async function ask(): Promise<boolean> {
      if (!adapter) return never()
      const place = { adapter, meta }
      const found = await lookUp(models).catch((error) => {
        reportSilently('homeAgent: model lookup failed', error)
        return undefined
      })
      if (outcome || questionChannel() !== kind) return never()
      if (!found) {
        await tell(place, t('CHANNEL_QUESTION_LOOKUP_FAILED', { label: escapeHtml(label) }))
        return never()
      }
      const blocked = idsOf(found.filter(isBlocked)).join(', ')
      if (blocked) {
        await tell(place, t('CHANNEL_QUESTION_GATED', { label: escapeHtml(label), models: escapeHtml(blocked) }))
        return never()
      }
      const summaryMarkdown = [
        found.length === 1
          ? t('CHANNEL_QUESTION_DOWNLOAD_ONE', { label })
          : t('CHANNEL_QUESTION_DOWNLOAD_MANY', { label, count: found.length }),
        linesOf(found),
        ...(alreadyDownloading.length > 0
          ? [
              t('CHANNEL_QUESTION_ALREADY_DOWNLOADING', {
                models: idsOf(alreadyDownloading)
                  .map((id) => `\`${id}\``)
                  .join(', '),
              }),
            ]
          : []),
      ].join('\n')
      if (earlyDownload !== undefined) {
        const note = t('CHANNEL_QUESTION_ANSWERED_IN_APP')
        const message = postDownloadMessage(adapter, `${summaryMarkdown}\n\n${note}`, meta, reportSilently)
        const below: DownloadMessage = { edit: (text) => message.edit(`${summaryMarkdown}\n\n${text}`) }
        trackModelDownload(modelDownloads(), earlyDownload, below, texts, note)
        return never()
      }
      asked = questions.ask({ adapter, meta, summaryMarkdown })
      return asked.answer
    }

    const answer = ask().catch((error) => {
      reportSilently('homeAgent: asking about a download failed', error)
      return never()
    })
    return {
      answer,
      follow(downloadId, { answeredInApp } = {}) {
        if (!asked) return void (earlyDownload = downloadId)
        const note = answeredInApp ? t('CHANNEL_QUESTION_ANSWERED_IN_APP') : undefined
        if (note) questions.retire(asked.id, note)
        trackModelDownload(modelDownloads(), downloadId, asked, texts, note)
      },
      retire(next) {
        if (outcome) return
        outcome = next
        if (asked) questions.retire(asked.id, outcomeNote(next))
      },
    }
  }

  return { downloadModels, askDownloadQuestion }
}

export function outcomeNote(outcome: ChannelQuestionOutcome): string {
  if (typeof outcome === 'object') {
    return t('CHANNEL_QUESTION_ALREADY_DOWNLOADING_FOR', { label: outcome.alreadyDownloadingFor })
  }
  const keys = {
    'answered-in-app': 'CHANNEL_QUESTION_ANSWERED_IN_APP',
    'declined-in-app': 'CHANNEL_QUESTION_DECLINED_IN_APP',
    closed: 'CHANNEL_QUESTION_CLOSED',
    unavailable: 'CHANNEL_QUESTION_UNAVAILABLE',
  } as const
  return t(keys[outcome])
}

function downloadTexts(label: string): DownloadTexts {
  return {
    queued: t('CHANNEL_QUESTION_QUEUED'),
    starting: t('CHANNEL_QUESTION_STARTING'),
    progress: (model, percent, completed, total) =>
      t('CHANNEL_QUESTION_PROGRESS', { model, percent, completed, total }),
    complete: t('CHANNEL_QUESTION_COMPLETE', { label }),
    failed: (error) => t('CHANNEL_QUESTION_FAILED', { label, error }),
    cancelled: t('CHANNEL_QUESTION_CANCELLED_IN_APP'),
  }
}

function gatedText(models: string[]): string {
  return t(models.length > 1 ? 'CHANNEL_MODEL_GATED' : 'CHANNEL_MODEL_GATED_ONE', {
    models: escapeHtml(models.join(', ')),
  })
}

function failure(code: string, userMessage: string, cause?: unknown) {
  const technicalMessage = cause === undefined ? userMessage : extractMessage(cause)
  return createAppError({ category: 'inference', code, userMessage, technicalMessage, surface: 'silent', cause })
}

function declined(technicalMessage: string) {
  return createCancellation({ technicalMessage })
}
