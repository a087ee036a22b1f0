/** What a trace tells beside its times: which model on which device, with what settings, and how fast. */
import type { ChatTraceContext } from '../../../common/types/chat.ts'
import type { LlamaCppTimings } from '../../../common/types/message.ts'

export type Attributes = Record<string, string | number | boolean | undefined>

/** Which agent a run belongs to. */
export interface AgentRunIdentity {
  preset?: string
  type: 'agent' | 'game-agent' | 'quick-coder'
  /** Their ids, sorted and joined. */
  capabilities: string
  appSession: string
  /** What the agent calls the game that it builds, at this moment. */
  game?: string
  gameId?: string
}

/** The names of efforts are the provider's own for an agent's model. */
export type TraceContext = Omit<ChatTraceContext, 'reasoningEffort'> & { reasoningEffort?: string }

/** What the local server says of itself. */
export interface ServerFacts {
  backendVersion?: string
  device?: string
  deviceName?: string
  serverArgs?: string
}

/** Figures of one model call. */
export interface InferenceCallStats {
  prefillTokensPerSecond?: number
  generationTokensPerSecond?: number
  promptMs?: number
  predictedMs?: number
  cacheTokens?: number
}

/** As the model client has measured them, whatever the server. */
export interface MeasuredCall {
  inputTokensPerSecond?: number
  outputTokensPerSecond?: number
  effectiveOutputTokensPerSecond?: number
  timeToFirstOutputMs?: number
  responseTimeMs?: number
}

/** The tracing service shows and filters traces by what their first span has under these names. */
export function metadata(facts: Attributes): Attributes {
  return Object.fromEntries(
    Object.entries(facts).map(([name, value]) => [`lmnr.association.properties.metadata.${name}`, value]),
  )
}

export function identityFacts(identity?: AgentRunIdentity): Attributes {
  if (!identity) return {}
  const { type: agentType, ...others } = identity
  return metadata({ agentType, ...others })
}

export function rootFacts(context: TraceContext = {}, server: ServerFacts = {}): Attributes {
  return metadata({
    ...(context.preset !== undefined && { preset: context.preset }),
    backend: context.backend,
    device: context.device ?? server.device,
    deviceName: context.deviceName ?? server.deviceName,
    cloudProvider: context.cloudProvider,
    backendVersion: server.backendVersion,
    serverArgs: server.serverArgs,
  })
}

export function callFacts({ thinking, reasoningEffort, sampling }: TraceContext = {}, stats: InferenceCallStats) {
  return {
    'zmbx.thinking': thinking,
    'zmbx.reasoning_effort': reasoningEffort,
    'gen_ai.request.temperature': sampling?.temperature,
    'gen_ai.request.top_p': sampling?.topP,
    'gen_ai.request.max_tokens': sampling?.maxTokens,
    'zmbx.prefill_tokens_per_second': stats.prefillTokensPerSecond,
    'zmbx.generation_tokens_per_second': stats.generationTokensPerSecond,
    'zmbx.prompt_ms': stats.promptMs,
    'zmbx.predicted_ms': stats.predictedMs,
    'zmbx.cache_n': stats.cacheTokens,
  }
}

/** The server's own figures tell reading from writing; others are measured from outside. */
export function callStats(
  timings: Partial<LlamaCppTimings> | undefined,
  measured: MeasuredCall = {},
): InferenceCallStats {
  if (timings?.predicted_per_second !== undefined) {
    return {
      prefillTokensPerSecond: timings.prompt_per_second,
      generationTokensPerSecond: timings.predicted_per_second,
      promptMs: timings.prompt_ms,
      predictedMs: timings.predicted_ms,
      cacheTokens: timings.cache_n,
    }
  }
  const { timeToFirstOutputMs: first, responseTimeMs: whole } = measured
  return {
    prefillTokensPerSecond: measured.inputTokensPerSecond,
    generationTokensPerSecond: measured.outputTokensPerSecond ?? measured.effectiveOutputTokensPerSecond,
    promptMs: first,
    predictedMs: first !== undefined && whole !== undefined ? whole - first : undefined,
  }
}

/** Tokens over time for a whole run: a short reply weighs less than a long one. */
export function createRunSpeeds() {
  const written = { tokens: 0, ms: 0 }
  const read = { tokens: 0, ms: 0 }
  let calls = 0

  const add = (sum: typeof written, perSecond: number | undefined, ms: number | undefined) => {
    if (!perSecond || !ms) return
    sum.ms += ms
    sum.tokens += (perSecond * ms) / 1000
  }
  const rate = ({ tokens, ms }: typeof written) => (ms > 0 ? Math.round((tokens / ms) * 10_000) / 10 : undefined)

  return {
    add(stats: InferenceCallStats) {
      calls += 1
      add(written, stats.generationTokensPerSecond, stats.predictedMs)
      add(read, stats.prefillTokensPerSecond, stats.promptMs)
    },
    /** Nothing for a run without a model call. */
    facts: (): Attributes =>
      calls === 0 ? {} : metadata({ llmCalls: calls, genTps: rate(written), prefillTps: rate(read) }),
  }
}

export type RunSpeeds = ReturnType<typeof createRunSpeeds>
