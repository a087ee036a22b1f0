/** What agent mode holds open: the turns that run, and the runtime session that the next one can go on with. */
import type { AgentSession } from '@mariozechner/pi-coding-agent'
import type { CodedText } from '../../common/lib/codedTexts.ts'
import type { TurnTrace } from '../observability/tracing/agentRun.ts'
import type { CapabilityHost, PlanningEnd } from './capabilities/capability.ts'
import type { SendModelRequest } from './runtime/modelCalls.ts'
import type { RunToEnd } from './runtime/runToEnd.ts'
import type { TokenMeasure } from './runtime/tokenMeasure.ts'
import type { SamplingBag } from './sessions/agentModel.ts'
import type { TranslatedEvent } from './turns/translator.ts'

export interface UsageTotals {
  inputTokens: number
  outputTokens: number
  cacheReadTokens: number
  cacheWriteTokens: number
  costUsd: number
}

/** Where a session's model requests go. */
export interface ModelLine {
  send: SendModelRequest
  /** Whether asking again may help: not after a long wait in vain, nor with the user's quota used up. */
  isWorthRetry: boolean
  /** Why the newest request got no answer, or only half of one; what a server refuses stands in its answer. */
  failure?: unknown
}

export interface ActiveSession {
  /** A turn whose configuration has another key gets another session. */
  configKey: string
  sessionId: string
  /** The real path, without symbolic links. */
  workspaceDir: string
  session: AgentSession
  measure: TokenMeasure
  runToEnd: RunToEnd
  /** A server that had none to offer when the session was built runs by now. */
  lacksTools(): boolean
  host: CapabilityHost
  line: ModelLine
  /** Asked for every request, so that a change counts from the next one on. */
  sampling?: SamplingBag
  /** Tokens and costs of all the conversation's model calls, also of those that were compacted away. */
  usage: UsageTotals
  /** What ends the thinking, for users who want it only for the plan. */
  planningEnd?: PlanningEnd
  planHandoff?: string
  /** The plan is still to be made. */
  planPending: boolean
  /** Awaits what extensions still write. */
  dispose(): Promise<void>
}

/** A turn of an agent, from its start until all of it has ended. */
export interface AgentTurn {
  sessionId: string
  turnId: string
  abort: AbortController
  /** Settles when the turn has ended. */
  ended: PromiseWithResolvers<void>
  /** The session was reset or deleted: nothing of it may be kept any more. */
  retired?: boolean
  /** The application ends, and whoever reads the answer later must see that there was more to come. */
  isCutOff?: boolean
  live?: ActiveSession
  onEvent?(event: TranslatedEvent): void
  trace?: TurnTrace
  /** Puts a text of the application itself into the transcript. */
  notice?(text: string, coded?: CodedText): void
  /** Takes back the place that the turn gave away for a question to the user. */
  reclaim?(): Promise<void>
}

export interface AgentState {
  /** By session id, in the order in which they were opened. */
  turns: Map<string, AgentTurn>
  active?: ActiveSession
  lastSessionId?: string
}
