/** How many tokens a model may write, and how much of a conversation is kept when its context is compacted. */

const CLOUD_WINDOW = 128_000
const LOCAL_WINDOW = 8192
const LONGEST_OUTPUT = { local: 32_768, cloud: 16_384 }

export function contextWindowOf({ source, contextWindow }: { source: 'local' | 'cloud'; contextWindow?: number }) {
  return contextWindow ?? (source === 'cloud' ? CLOUD_WINDOW : LOCAL_WINDOW)
}

/** A step carries whole files as arguments of tool calls, so a call may be as long as the window has room for. */
export function outputTokenBudget(window: number, source: 'local' | 'cloud'): number {
  return Math.min(LONGEST_OUTPUT[source], Math.floor(window / 2))
}

/** What is kept has to fit beside the reserve, or compacting a small window would never make room. */
export function compactionSettings(window: number) {
  return {
    enabled: true,
    reserveTokens: Math.min(16_384, Math.floor(window / 4)),
    keepRecentTokens: Math.min(20_000, Math.floor(window / 3)),
  }
}
