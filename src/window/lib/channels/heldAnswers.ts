/**
 * An Answer to a session that can't take a turn now is kept, one a session, and sent when the session's turn ends. It lives in
 * memory alone: the application never starts work by itself when it opens. Only a note survives that an Answer was lost, or
 * the turn that it had started, and is told once on its channel.
 */
import { z } from 'zod'
import type { AgentAnswerOrigin } from '../../../common/types/agent.ts'
import { channelKinds, type ChannelKind } from '../../../common/types/homeAgent.ts'
import { demoAwareStorage } from '../storage/demoAwareStorage.ts'
import { t } from '../texts.ts'
import { InboundMetaSchema, type ChannelAdapter, type InboundMeta } from './adapter.ts'
import type { AnswerSendResult, AnswerSessions, SessionTurnEnd } from './answerSessions.ts'

const JOURNAL_KEY = 'zmbx.heldAnswerNotes'
/** Beside the notes, which lie in the same storage where a station's data aren't kept. */
const READ_KEY = `${JOURNAL_KEY}.read`
const NotesSchema = z.array(
  z.object({
    channel: z.enum(channelKinds),
    title: z.string(),
    /** The session was at work on it. */
    hadBegun: z.literal(true).optional(),
    meta: InboundMetaSchema.optional(),
  }),
)
/** Never what was said. */
export type HeldAnswerNote = z.infer<typeof NotesSchema>[number]

interface HeldAnswerJournal {
  load(): HeldAnswerNote[]
  save(notes: HeldAnswerNote[]): void
}

export const heldAnswerJournal: HeldAnswerJournal = {
  load() {
    const notes = NotesSchema.catch([]).parse(JSON.parse(demoAwareStorage.getItem(JOURNAL_KEY) || '[]'))
    const isFirstPage = sessionStorage.getItem(READ_KEY) === null
    sessionStorage.setItem(READ_KEY, 'true')
    if (isFirstPage) return notes
    // Agents go on while the page is loaded anew, and nobody takes their notes back any more.
    const lost = notes.filter(({ hadBegun }) => !hadBegun)
    heldAnswerJournal.save(lost)
    return lost
  },
  save(notes) {
    if (notes.length === 0) demoAwareStorage.removeItem(JOURNAL_KEY)
    else demoAwareStorage.setItem(JOURNAL_KEY, JSON.stringify(notes))
  },
}

/** Somebody's Answer on its way to a session. */
export interface Answer {
  adapter: ChannelAdapter
  sessions: AnswerSessions
  text: string
  origin: AgentAnswerOrigin
  /** The session's, as it was when the Answer came. */
  title: string
  meta?: InboundMeta
}

export interface HeldAnswersOptions {
  journal: HeldAnswerJournal
  /** Where an agent's download is asked about; null: only on the computer. */
  downloadQuestionChannel(): ChannelKind | null
  tell(adapter: ChannelAdapter, text: string, meta?: InboundMeta): void
  /** The same, and whether the channel has taken it. */
  post(adapter: ChannelAdapter, text: string, meta?: InboundMeta): Promise<boolean>
  confirm(answer: Answer, result: AnswerSendResult): void
  log(message: string, error: unknown): void
}

const BUSY = ['busy', 'task-locked']

export function createHeldAnswers({ journal, downloadQuestionChannel, tell, post, confirm, log }: HeldAnswersOptions) {
  const held = new Map<string, Answer>()
  /** Whose turn runs. */
  const begun = new Map<string, Answer>()
  /** First sends whose answer is on its way, and whether the session's turn has ended meanwhile. */
  const attempts = new Map<string, { turnEnded: boolean }>()
  let lost = readLost()
  const hearing = new Set<ChannelKind>()
  let heard: { sessions: AnswerSessions; stop(): void } | undefined
  let isClosing = false

  function readLost(): HeldAnswerNote[] {
    try {
      return journal.load()
    } catch (error) {
      log('answerRouter: reading held Answers failed:', error)
      return []
    }
  }

  /** What a close would lose now. */
  function writeJournal(): void {
    const noteOf = ({ adapter, title, meta }: Answer) => ({ channel: adapter.kind, title, ...(meta && { meta }) })
    const interrupted = [...begun.values()].map((answer) => ({ ...noteOf(answer), hadBegun: true as const }))
    try {
      journal.save([...lost, ...interrupted, ...[...held.values()].map(noteOf)])
    } catch (error) {
      log('answerRouter: saving held Answers failed:', error)
    }
  }

  function listenTo(sessions: AnswerSessions): void {
    if (isClosing || heard?.sessions === sessions) return
    heard?.stop()
    heard = { sessions, stop: sessions.onTurnEnd(settle) }
  }

  async function send(answer: Answer, sessionId: string): Promise<AnswerSendResult> {
    const { sessions, text, origin } = answer
    // The folder may have been given the real shell since the Answer came.
    if (sessions.usesRealShell(sessionId)) return { ok: false, reason: 'real-shell', message: '' }
    const running = begun.get(sessionId)
    // Not when it has been taken: a short turn is over by then.
    noteBegun(sessionId, answer)
    const result = await sessions.send(sessionId, text, origin).catch((error: unknown): AnswerSendResult => ({
      ok: false,
      reason: 'error',
      message: error instanceof Error ? error.message : String(error),
    }))
    if (!result.ok && begun.get(sessionId) === answer) noteBegun(sessionId, running)
    return result
  }

  function noteBegun(sessionId: string, answer: Answer | undefined): void {
    if (answer) begun.set(sessionId, answer)
    else if (!begun.delete(sessionId)) return
    writeJournal()
  }

  /** A refusal that arrives after the turn has ended would wait for an end that never comes, so it is tried again. */
  async function firstSend(sessionId: string, answer: Answer): Promise<AnswerSendResult> {
    listenTo(answer.sessions)
    const attempt = { turnEnded: false }
    attempts.set(sessionId, attempt)
    try {
      for (;;) {
        attempt.turnEnded = false
        const result = await send(answer, sessionId)
        if (!isBusy(result) || !attempt.turnEnded) return result
      }
    } finally {
      if (attempts.get(sessionId) === attempt) attempts.delete(sessionId)
    }
  }

  function hold(sessionId: string, answer: Answer): void {
    const { adapter, sessions, title, meta } = answer
    listenTo(sessions)
    const earlier = held.get(sessionId)
    held.set(sessionId, answer)
    writeJournal()
    sessions.held(sessionId, { text: answer.text, channel: adapter.kind })
    const lines = [t(reasonKey(sessions.pause(sessionId), adapter.kind), { title })]
    if (earlier?.adapter.kind === adapter.kind) lines.push(t('AGENT_ANSWER_HELD_REPLACED'))
    else if (earlier) {
      tell(earlier.adapter, t('AGENT_ANSWER_HELD_REPLACED_ELSEWHERE', { title: earlier.title }), earlier.meta)
    }
    tell(adapter, lines.join('\n'), meta)
  }

  function reasonKey(pause: ReturnType<AnswerSessions['pause']>, kind: ChannelKind) {
    if (!pause) return 'AGENT_ANSWER_HELD'
    const askedOn = pause === 'download' ? downloadQuestionChannel() : null
    if (!askedOn) return 'AGENT_ANSWER_HELD_DESKTOP'
    return askedOn === kind ? 'AGENT_ANSWER_HELD_DOWNLOAD' : 'AGENT_ANSWER_HELD_DOWNLOAD_ELSEWHERE'
  }

  function settle(sessionId: string, end: SessionTurnEnd): void {
    const attempt = attempts.get(sessionId)
    if (attempt) attempt.turnEnded = true
    if (end !== 'discarded') noteBegun(sessionId, undefined)
    const answer = held.get(sessionId)
    if (!answer) return
    // A failed turn doesn't drop it: it goes on with the session as any other message would.
    if (end === 'completed' || end === 'failed') return void deliver(sessionId, answer)
    release(sessionId, answer)
    const key = end === 'deleted' ? 'AGENT_ANSWER_HELD_SESSION_GONE' : 'AGENT_ANSWER_HELD_DESKTOP_TOOK_OVER'
    tell(answer.adapter, t(key, { title: answer.title }), answer.meta)
  }

  async function deliver(sessionId: string, answer: Answer): Promise<void> {
    const result = await send(answer, sessionId)
    // Between two steps of a saved agent the session is still taken.
    if (isBusy(result)) return
    release(sessionId, answer)
    confirm(answer, result)
  }

  /** A newer one may have taken its place. */
  function release(sessionId: string, answer: Answer): void {
    if (held.get(sessionId) !== answer) return
    held.delete(sessionId)
    writeJournal()
    answer.sessions.held(sessionId, null)
  }

  return {
    firstSend,
    hold,
    isHolding: (sessionId: string) => held.has(sessionId),
    /** The end of the application ends all turns, and nobody took over: what is held is lost, and the notes have to stay. */
    applicationCloses(): void {
      isClosing = true
      heard?.stop()
    },
    /** The channel hears what the last close of the application has lost there. What it doesn't take yet is kept for the next time. */
    async channelReady(adapter: ChannelAdapter): Promise<void> {
      const { kind } = adapter
      if (hearing.has(kind)) return
      hearing.add(kind)
      for (const note of lost.filter(({ channel }) => channel === kind)) {
        const text = note.hadBegun
          ? t('CHANNEL_QUESTION_APP_CLOSED')
          : t('AGENT_ANSWER_HELD_APP_CLOSED', { title: note.title })
        if (!(await post(adapter, text, note.meta))) break
        lost = lost.filter((one) => one !== note)
        writeJournal()
      }
      hearing.delete(kind)
    },
  }
}

export function isBusy(result: AnswerSendResult): boolean {
  return !result.ok && BUSY.includes(result.reason)
}
