/** The agent sessions as the channels reach them. */
import type { AgentAnswerOrigin } from '../../../common/types/agent.ts'
import type { ChannelKind, ChannelMessageOwner } from '../../../common/types/homeAgent.ts'

export type AnswerSendResult =
  /** The turn's place in the queue, from 1; null once it runs. */
  { ok: true; queuePosition: number | null } | { ok: false; reason: string; message: string }

/** How the turn ended that an Answer waits for, or what the desktop did instead. */
export type SessionTurnEnd = 'completed' | 'failed' | 'stopped' | 'deleted' | 'discarded'

/** What a paused turn waits for: a download, or anything else, which only the computer can give. */
type SessionPause = 'download' | 'desktop'

interface HeldAnswerView {
  text: string
  channel: ChannelKind
}

export interface AnswerSessions {
  /** Whose message it is that somebody replied to. */
  lookup(kind: ChannelKind, reference: string): Promise<ChannelMessageOwner | null>
  /** As notifications name the session. */
  label(sessionId: string): string
  usesRealShell(sessionId: string): boolean
  /** Starts a turn on the session's own settings; its result goes to the origin. */
  send(sessionId: string, text: string, origin: AgentAnswerOrigin): Promise<AnswerSendResult>
  pause(sessionId: string): SessionPause | null
  /** For the desktop to show. */
  held(sessionId: string, answer: HeldAnswerView | null): void
  /** Answers what ends the listening. */
  onTurnEnd(listener: (sessionId: string, end: SessionTurnEnd) => void): () => void
}
