/** How many tokens a model may write, and how much of a conversation is kept when its context is compacted. */
import type { AgentSession } from '@mariozechner/pi-coding-agent'
import type { ModelLimits } from '../../../common/types/chat.ts'
import type { TokenMeasure } from './tokenMeasure.ts'

const CLOUD_WINDOW = 128_000
const LOCAL_WINDOW = 8192
const LONGEST_OUTPUT = { local: 32_768, cloud: 16_384 }

interface StatedModel {
  source: 'local' | 'cloud'
  contextWindow?: number
}

/** What the model's server has told since counts for more than what was said of it beforehand. */
export function contextWindowOf({ source, contextWindow }: StatedModel, learned: ModelLimits = {}): number {
  const stated = contextWindow ?? learned.contextWindow ?? (source === 'cloud' ? CLOUD_WINDOW : LOCAL_WINDOW)
  return Math.min(stated, learned.contextWindow ?? Infinity)
}

/** A step carries whole files as arguments of tool calls, so a call may be as long as the window has room for. */
export function outputTokenBudget(model: StatedModel, learned: ModelLimits = {}): number {
  const half = Math.floor(contextWindowOf(model, learned) / 2)
  return Math.min(LONGEST_OUTPUT[model.source], half, learned.answer ?? Infinity)
}

type Message = AgentSession['messages'][number]

interface MeasuredConversation {
  measure: TokenMeasure
  /** All that the session's file holds, also what is no longer sent to the model. */
  messages: readonly Message[]
  /** As the runtime counts, which compares its own numbers. */
  estimateTokens(message: Message): number
}

/**
 * What is kept has to fit beside the reserve, the instructions and the tools, or compacting would never make room. It reaches
 * back to the first message that is too much, and while that one keeps the context full there is nothing to gain: the
 * conversation goes on as it is, until its server refuses it.
 */
export function compactionSettings(window: number, { measure, messages, estimateTokens }: MeasuredConversation) {
  const reserveTokens = Math.min(16_384, Math.floor(window / 4))
  const most = window - reserveTokens
  const room = Math.min(20_000, window / 3, most - measure.fixed())
  let kept = 0
  let keepRecentTokens = 0
  /** Without its call a result isn't kept, and the model would only ask for it again. */
  let hasStep = false
  for (const message of messages.toReversed()) {
    keepRecentTokens += estimateTokens(message)
    const isSent = message.role !== 'assistant' || message.stopReason !== 'error'
    if (isSent) kept += measure.of(message)
    hasStep ||= isSent && message.role !== 'toolResult'
    if (kept >= room && hasStep) break
  }
  // After a restart only the next answer tells how much the instructions and the tools take.
  const makesRoom = measure.fixed() > 0 && measure.fixed() + kept < most - reserveTokens / 4
  // Without a reserve, only a refusal starts it.
  return { enabled: true, reserveTokens: makesRoom || measure.isFull() ? reserveTokens : 0, keepRecentTokens }
}
