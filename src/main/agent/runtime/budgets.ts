/** How many tokens a model may write, and how much of a conversation is kept when its context is compacted. */
import type { ModelLimits } from '../../../common/types/chat.ts'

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

/** What is kept has to fit beside the reserve, or compacting a small window would never make room. */
export function compactionSettings(window: number) {
  return {
    enabled: true,
    reserveTokens: Math.min(16_384, Math.floor(window / 4)),
    keepRecentTokens: Math.min(20_000, Math.floor(window / 3)),
  }
}
