/**
 * What the permission prompts need to know of agent sessions and of the Home Agent. Those stores register themselves
 * here, so that asking a question loads neither; without them every question is shown at once, on this computer only.
 */
import type { AgentAnswerOrigin } from '../../../../common/types/agent.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'

/** Why a question in a channel ends without an answer there. */
export type ChannelQuestionOutcome =
  | 'answered-in-app'
  | 'declined-in-app'
  /** Nobody waits for the models any more. */
  | 'closed'
  /** Another channel is used now. */
  | 'unavailable'
  /** Somebody else's yes covers everything; the label names them. */
  | { alreadyDownloadingFor: string }

export interface DownloadChannelQuestion {
  /** Never settles when the channel can't answer, and never after the question was retired. */
  answer: Promise<boolean>
  /** Turns the message into a report of that download. */
  follow(downloadId: string, options?: { answeredInApp?: boolean }): void
  /** Takes the buttons away and says why; only the first call counts. */
  retire(outcome: ChannelQuestionOutcome): void
}

export interface DownloadQuestionContext {
  /** Who needs the models. */
  label: string
  conversationKey: string
  alreadyDownloading?: DownloadModelParam[]
  /** Where the answer was given that started the waiting turn: the question goes there too. */
  answer?: AgentAnswerOrigin
}

/** Of the Home Agent: turns that came from a channel, and questions there. */
export interface RemoteTurnPort {
  isActive(): boolean
  /** Asks in the turn's channel unless told not to, and settles with the download. */
  downloadModels(
    models: DownloadModelParam[],
    options?: { skipConfirmation?: boolean; signal?: AbortSignal },
  ): Promise<void>
  canAskChannelQuestion(): boolean
  askDownloadQuestion(models: DownloadModelParam[], context: DownloadQuestionContext): DownloadChannelQuestion
}

/** Of agent mode; each member takes a session's id. */
export interface SessionPromptPort {
  /** Settles when the session is on screen; rejects as a cancellation when its turn ends before. */
  whenInView(sessionId: string): Promise<void>
  /** A turn of the session runs. */
  isAgentTurn(key: string): boolean
  whenTurnEnds(sessionId: string): Promise<void>
  answerOrigin(sessionId: string): AgentAnswerOrigin | undefined
}

const idlePort: RemoteTurnPort = {
  isActive: () => false,
  downloadModels: () => Promise.reject(new Error('No remote turn is active for an in-channel download')),
  canAskChannelQuestion: () => false,
  askDownloadQuestion: () => ({ answer: never(), follow: () => {}, retire: () => {} }),
}

let remotePort: RemoteTurnPort | undefined
let sessionPort: SessionPromptPort | undefined
let labeler: ((key: string) => string) | undefined

export function registerRemoteTurnPort(port: RemoteTurnPort | undefined): void {
  remotePort = port
}

export function remoteTurnPort(): RemoteTurnPort {
  return remotePort ?? idlePort
}

export function registerSessionPromptPort(port: SessionPromptPort | undefined): void {
  sessionPort = port
}

/** How notifications name a session or the run of a saved agent. */
export function registerSessionLabeler(nameOf: ((key: string) => string) | undefined): void {
  labeler = nameOf
}

export function sessionLabel(key: string): string {
  return labeler?.(key) ?? ''
}

export async function whenSessionInView(key: string | undefined): Promise<void> {
  if (key) await sessionPort?.whenInView(key)
}

export function whenSessionTurnEnds(sessionId: string): Promise<void> {
  return sessionPort?.whenTurnEnds(sessionId) ?? never()
}

export function isAgentSessionTurn(key: string | undefined): key is string {
  return Boolean(key && sessionPort?.isAgentTurn(key))
}

export function sessionAnswerOrigin(sessionId: string): AgentAnswerOrigin | undefined {
  return sessionPort?.answerOrigin(sessionId)
}

/* A spoken answer to a session whose turn doesn't run may need a speech model: it asks under a key of its own. */

const ANSWER_DOWNLOAD_PREFIX = 'voice-answer:'

export function answerDownloadKey(sessionId: string): string {
  return ANSWER_DOWNLOAD_PREFIX + sessionId
}

/** The session's id; absent for any other key. */
export function answerDownloadSession(key: string | undefined): string | undefined {
  return key?.startsWith(ANSWER_DOWNLOAD_PREFIX) ? key.slice(ANSWER_DOWNLOAD_PREFIX.length) : undefined
}

function never<Value>(): Promise<Value> {
  return new Promise(() => {})
}
