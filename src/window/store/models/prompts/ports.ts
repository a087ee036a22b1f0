/** What the permission prompts need to know of agent sessions and of the Home Agent, whose parts come later. */
import type { AgentAnswerOrigin } from '../../../../common/types/agent.ts'
import type { DownloadModelParam } from '../../../../common/types/media.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { whenThere } from '../../../parts/loadParts.ts'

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
  /** Asks in the turn's channel unless told not to, and settles with the download. The key is of who needs the models. */
  downloadModels(
    models: DownloadModelParam[],
    options?: { conversationKey?: string; skipConfirmation?: boolean; signal?: AbortSignal },
  ): Promise<void>
  canAskChannelQuestion(): boolean
  askDownloadQuestion(models: DownloadModelParam[], context: DownloadQuestionContext): DownloadChannelQuestion
}

/** Of agent mode; each member takes a session's id. */
export interface SessionPrompts {
  /** Settles when the session is on screen; rejects as a cancellation when its turn ends before. */
  whenInView(sessionId: string): Promise<void>
  /** A turn of the session runs. */
  isAgentTurn(key: string): boolean
  whenTurnEnds(sessionId: string): Promise<void>
  answerOrigin(sessionId: string): AgentAnswerOrigin | undefined
}

/** To be called first: what isn't there yet would say no. Without them every question is shown here, at once. */
export async function whenPortsAreThere(): Promise<void> {
  await Promise.allSettled([whenThere('sessionPrompts'), whenThere('homeAgent')])
}

export function remoteTurnPort(): RemoteTurnPort | undefined {
  return laterStores.homeAgent?.remoteTurnPort
}

export function sessionLabel(key: string): string {
  return laterStores.agentTasks?.sessionLabel(key) ?? ''
}

export async function whenSessionInView(key: string | undefined): Promise<void> {
  if (key) await laterStores.sessionPrompts?.whenInView(key)
}

export function isAgentSessionTurn(key: string | undefined): key is string {
  return Boolean(key && laterStores.sessionPrompts?.isAgentTurn(key))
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
