/**
 * Stands before the Home Agent: a reply to what an agent's session sent becomes a turn of that session, and a tap or a typed yes
 * may answer an open question. Everything else is the Home Agent's. It tells what became of an Answer in posts, since a reply
 * would end what the Home Agent is just writing there.
 */
import { CHANNEL_ANSWERING } from '../../../common/lib/channels/answering.ts'
import type { HomeAgentInboundMessage } from '../../../common/types/homeAgent.ts'
import { t } from '../texts.ts'
import type { ChannelAdapter, InboundMeta } from './adapter.ts'
import type { AnswerSendResult, AnswerSessions } from './answerSessions.ts'
import type { ChannelQuestions } from './channelQuestions.ts'
import { createHeldAnswers, isBusy, type Answer, type HeldAnswersOptions } from './heldAnswers.ts'
import type { RemoteSpeech } from './remoteSpeech.ts'

interface AnswerRouterOptions extends Pick<HeldAnswersOptions, 'journal' | 'downloadQuestionChannel' | 'log'> {
  /** Nothing where there are no agents. */
  sessions(): AnswerSessions | undefined
  questions: Pick<ChannelQuestions, 'handleInbound'>
  speech: Pick<RemoteSpeech, 'transcribe' | 'prepareAnswer'>
}

const FIXED_ON_DESKTOP = ['missing-folder', 'settings-problems']

export function createAnswerRouter({ sessions, questions, speech, log, ...holding }: AnswerRouterOptions) {
  const held = createHeldAnswers({ ...holding, log, tell, post, confirm })
  /** By session, the last Answer that waits for a speech model: what comes after it must not overtake it. */
  const behindDownload = new Map<string, Promise<void>>()

  async function post(adapter: ChannelAdapter, text: string, meta?: InboundMeta): Promise<boolean> {
    try {
      return (await adapter.post(adapter.formatMarkdown(text), meta)).success
    } catch (error) {
      log('answerRouter: confirmation failed:', error)
      return false
    }
  }

  function tell(adapter: ChannelAdapter, text: string, meta?: InboundMeta): void {
    void post(adapter, text, meta)
  }

  function confirm({ adapter, title, meta }: Answer, result: AnswerSendResult): void {
    if (!result.ok) return tell(adapter, refusal(title, result), meta)
    if (result.queuePosition !== null) {
      return tell(adapter, t('AGENT_ANSWER_QUEUED', { title, position: result.queuePosition }), meta)
    }
    // Elsewhere the sign of somebody writing says so.
    if (!CHANNEL_ANSWERING[adapter.kind].typing) tell(adapter, t('AGENT_ANSWER_STARTING', { title }), meta)
  }

  /** True: the message is not for the Home Agent. */
  async function route(
    adapter: ChannelAdapter,
    message: HomeAgentInboundMessage,
    meta?: InboundMeta,
  ): Promise<boolean> {
    const port = sessions()
    if (message.callback === undefined && message.reply_to && port) {
      const owner = await port.lookup(adapter.kind, message.reply_to).catch((error) => {
        log('answerRouter: message lookup failed:', error)
        return null
      })
      if (owner) {
        const place = { ...meta, ...(message.reply_target && { threadTs: message.reply_target }) }
        if ('deletedSession' in owner) tell(adapter, t('AGENT_ANSWER_NO_SESSION'), place)
        else await take({ adapter, port, message, meta: place, sessionId: owner.sessionId })
        return true
      }
    }
    return questions.handleInbound(adapter, message, meta)
  }

  async function take(arrived: Arrived): Promise<void> {
    const { adapter, port, message, meta, sessionId } = arrived
    if (message.images?.length || message.documents?.length || message.refused) {
      return tell(adapter, t('AGENT_ANSWER_TEXT_ONLY'), meta)
    }
    if (port.usesRealShell(sessionId)) {
      return tell(adapter, t('AGENT_ANSWER_REAL_SHELL', { title: port.label(sessionId) }), meta)
    }
    if (behindDownload.has(sessionId)) queueBehindDownload(sessionId, () => handle(arrived, true))
    else await handle(arrived, false)
  }

  function queueBehindDownload(sessionId: string, work: () => Promise<void>): void {
    const last = (behindDownload.get(sessionId) ?? Promise.resolve())
      .then(work)
      .catch((error) => log('answerRouter: voice Answer failed:', error))
      .finally(() => {
        if (behindDownload.get(sessionId) === last) behindDownload.delete(sessionId)
      })
    behindDownload.set(sessionId, last)
  }

  async function handle(arrived: Arrived, isQueued: boolean): Promise<void> {
    const { adapter, message, meta, sessionId } = arrived
    const typed = message.text?.trim() ?? ''
    if (!message.audio?.length) return void (typed && (await answer(arrived, typed)))
    const preparation = await speech.prepareAnswer(adapter, sessionId, meta)
    const transcribe = async () => {
      const spoken = await speech.transcribe(adapter, message.audio ?? [], meta)
      if (spoken === null) return
      const text = [typed, spoken.trim()].filter(Boolean).join(' ')
      if (text) await answer(arrived, text)
      else tell(adapter, t('AGENT_ANSWER_NO_SPEECH'), meta)
    }
    if ('ready' in preparation) return void (preparation.ready && (await transcribe()))
    const afterDownload = async () => void ((await preparation.downloading) && (await transcribe()))
    // It can take minutes, and the channel's other messages go on meanwhile.
    if (isQueued) await afterDownload()
    else queueBehindDownload(sessionId, afterDownload)
  }

  async function answer({ adapter, port, message, meta, sessionId }: Arrived, text: string): Promise<void> {
    const replyTo = message.reply_target
    const origin = { channel: adapter.kind, ...(replyTo && { replyTo }) }
    const given: Answer = { adapter, sessions: port, text, origin, title: port.label(sessionId), ...(meta && { meta }) }
    // Sent now, it would arrive before the one that waits.
    if (held.isHolding(sessionId)) return held.hold(sessionId, given)
    const result = await held.firstSend(sessionId, given)
    if (isBusy(result)) held.hold(sessionId, given)
    else confirm(given, result)
  }

  return { route, channelReady: held.channelReady, applicationCloses: held.applicationCloses }
}

interface Arrived {
  adapter: ChannelAdapter
  port: AnswerSessions
  message: HomeAgentInboundMessage
  meta?: InboundMeta
  sessionId: string
}

function refusal(title: string, { reason, message }: Extract<AnswerSendResult, { ok: false }>): string {
  if (reason === 'no-session') return t('AGENT_ANSWER_NO_SESSION')
  if (reason === 'real-shell') return t('AGENT_ANSWER_REAL_SHELL', { title })
  const text = t('AGENT_ANSWER_NOT_SENT', { title, reason: message })
  return FIXED_ON_DESKTOP.includes(reason) ? `${text}\n${t('AGENT_ANSWER_FIX_ON_DESKTOP')}` : text
}
